// What the parts of the process page read from its store.

import { useMemo } from 'react';
import { rowsByLineage } from '../../../shared/listing.ts';
import { useApp, useLibraryRights } from '../../commands/context.ts';
import { clampSelection } from '../../rules/process/process-edit.ts';
import { editStepRow, type ProcessStepRow, readStepRow } from '../../rules/process/step-rows.ts';
import { processEditRight } from '../../rules/rights.ts';
import type { ProcessState } from '../../state/process.ts';
import { useStore } from '../../state/store.ts';

export function useProcess<Picked>(pick: (state: ProcessState) => Picked): Picked {
  return useStore(useApp().stores.process, pick);
}

/**
 * An empty root name falls back too, hence || and not ??.
 */
export const useRootLabel = () => useStore(useApp().stores.library, ({ listing }) => listing?.rootName || 'All SOPs');

/**
 * During an edit the form's steps count, so unsaved additions and removals are included. With
 * neither form nor loaded process it is 0.
 */
export const stepCountOf = ({ edit, loaded }: ProcessState) => (edit?.form.steps ?? loaded?.steps ?? []).length;

/** -1 without steps. */
export const selectionOf = (state: ProcessState) => clampSelection((state.edit ?? state).selection, stepCountOf(state));

export function useMayEditProcess(): boolean {
  const hasRight = processEditRight(
    useLibraryRights(),
    useProcess(({ ref }) => ref),
  );
  // Before a process is loaded this is false, so until then the right alone decides.
  const isReadOnly = useProcess(({ loaded }) => Boolean(loaded?.process._readOnly));
  return hasRight && !isReadOnly;
}

/**
 * One shared Map, so the rows get the same object while there is no listing. Nothing may be
 * written to it.
 */
const NO_ROWS = new Map();
/** One for each listing, however many rows ask. */
const lineageRows = new WeakMap<object, ReturnType<typeof rowsByLineage>>();

/** Draws again only when this very step changes, so a key typed into a note costs the other rows nothing. */
export function useStepRow(index: number): ProcessStepRow | null {
  const tree = useStore(useApp().stores.library, ({ listing }) => listing?.tree);
  const rootLabel = useRootLabel();
  const step = useProcess(({ edit, loaded }) => (edit?.form.steps ?? loaded?.steps)?.[index]);
  // The steps as loaded, handed to editStepRow beside the edited step.
  const opened = useProcess(({ loaded }) => loaded?.steps);
  return useMemo(() => {
    // An index beyond the last step gives null, as when a step has just been removed.
    if (!step) return null;
    // The 'key' property tells a form step from a loaded one. Loaded steps need no lookup in the
    // library.
    if (!('key' in step)) return readStepRow(step, index, rootLabel);
    // The first row to ask builds the map and the others reuse it. A new tree object gets its own
    // map, and the old one can be collected along with its tree.
    if (tree && !lineageRows.has(tree)) lineageRows.set(tree, rowsByLineage(tree));
    return editStepRow(step, (tree && lineageRows.get(tree)) ?? NO_ROWS, rootLabel, opened);
  }, [step, index, tree, rootLabel, opened]);
}
