import { useMemo } from 'react';
import { useApp, useLibraryRights } from '../../commands/context.ts';
import type { ArrivalCaps } from '../../rules/review/cards.ts';
import { useStore } from '../../state/store.ts';

/** What the user may do with held items; nothing until the scope is known. */
export function useArrivalCaps(): ArrivalCaps {
  const { review } = useApp().stores;
  const sees = useStore(review, ({ scope }) => scope !== null && scope.see !== 'none');
  const land = useStore(review, ({ scope }) => scope?.land === true);
  const createSop = useLibraryRights().create && sees;
  return useMemo(() => ({ createSop, land }), [createSop, land]);
}
