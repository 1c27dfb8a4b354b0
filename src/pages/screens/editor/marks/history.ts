// Undo and redo for the marks of one picture.

import type { Mark } from '../../../../shared/marks.ts';

/**
 * Keeps the states before and after the present one as whole lists of marks and moves between
 * them. The functions return a new history and leave the old one as it was, or return the same one
 * if there is nothing to do.
 */
export const MARK_HISTORY_LIMIT = 100;

export interface MarkHistory {
  /** Oldest first. */
  readonly past: readonly Mark[][];
  readonly present: Mark[];
  /** The next to be redone first. */
  readonly future: readonly Mark[][];
}

export function markHistoryStart(marks: Mark[]): MarkHistory {
  return { past: [], present: marks, future: [] };
}

export function markHistoryPush(history: MarkHistory, marks: Mark[]): MarkHistory {
  // Compared by identity, so a change that did nothing must return its input array, or it would
  // become an undo step.
  if (marks === history.present) return history;
  return { past: [...history.past, history.present].slice(-MARK_HISTORY_LIMIT), present: marks, future: [] };
}

export function markHistoryUndo(history: MarkHistory): MarkHistory {
  const present = history.past.at(-1);
  // An empty list of marks is truthy and counts as a state; only a missing one stops here.
  if (!present) return history;
  return { past: history.past.slice(0, -1), present, future: [history.present, ...history.future] };
}

export function markHistoryRedo(history: MarkHistory): MarkHistory {
  const [present, ...future] = history.future;
  return present ? { past: [...history.past, history.present], present, future } : history;
}
