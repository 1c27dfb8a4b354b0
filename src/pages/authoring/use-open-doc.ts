// Each part of the editor follows only its own part of the record, so that a key redraws one field and not the sheet.

import { useApp } from '../app/context.ts';
import { useStore } from '../state/store.ts';
import type { EditorDoc } from './steps.ts';

/** `pick` must give a stored or plain value. Undefined for the moment between the record's end and the editor's. */
export function useOpenDoc<Picked>(pick: (doc: EditorDoc) => Picked): Picked | undefined {
  return useStore(useApp().stores.openSop, ({ activeDoc }) => (activeDoc ? pick(activeDoc) : undefined));
}
