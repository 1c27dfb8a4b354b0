// Each part of the editor follows only its own part of the record, so that a key redraws one field and not the sheet.

import { useRef } from 'react';
import { useApp } from '../app/context.ts';
import { useStore } from '../state/store.ts';
import type { EditorDoc } from './steps.ts';

/** `pick` must give a stored or plain value. Undefined for the moment between the record's end and the editor's. */
export function useOpenDoc<Picked>(pick: (doc: EditorDoc) => Picked): Picked | undefined {
  return useStore(useApp().stores.openSop, ({ activeDoc }) => (activeDoc ? pick(activeDoc) : undefined));
}

/** As `useOpenDoc`, but the earlier value stays for as long as the new one `looksSame`. */
export function useOpenDocUnless<Picked>(
  pick: (doc: EditorDoc) => Picked | undefined,
  looksSame: (known: Picked, now: Picked) => boolean,
): Picked | undefined {
  const known = useRef<Picked>(undefined);
  return useOpenDoc((doc) => {
    const now = pick(doc);
    const stays =
      known.current === now || (known.current !== undefined && now !== undefined && looksSame(known.current, now));
    if (!stays) known.current = now;
    return known.current;
  });
}
