// Each part of the editor follows only its own part of the record, so that a change redraws that part and not the sheet.

import { useCallback, useRef, useSyncExternalStore } from 'react';
import { useApp } from '../../commands/context.ts';
import type { EditorDoc, EditorStep } from '../../state/open-sop/steps.ts';
import { useStore } from '../../state/store.ts';

/** `pick` must give a stored or plain value. Undefined for the moment between the record's end and the editor's. */
export function useOpenDoc<Picked>(pick: (doc: EditorDoc) => Picked): Picked | undefined {
  return useStore(useApp().stores.openSop, ({ activeDoc }) => (activeDoc ? pick(activeDoc) : undefined));
}

/** As `useOpenDoc`, for the step at `index`. Changes to other steps cost it nothing. */
export function useOpenStep<Picked>(index: number, pick: (step: EditorStep) => Picked): Picked | undefined {
  const { openSop } = useApp().stores;
  const subscribe = useCallback((listener: () => void) => openSop.subscribeToStep(index, listener), [openSop, index]);
  return useSyncExternalStore(subscribe, () => {
    const step = openSop.get().activeDoc?.steps[index];
    return step && pick(step);
  });
}

/** For a `pick`: gives the earlier value back for as long as the new one `looksSame`. */
export function useKeptWhile<Value>(looksSame: (known: Value, now: Value) => boolean): (now: Value) => Value {
  const known = useRef<Value>(undefined);
  return (now) => {
    if (known.current === undefined || (known.current !== now && !looksSame(known.current, now))) known.current = now;
    return known.current;
  };
}
