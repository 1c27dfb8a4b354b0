// Puts a step diff into words: one plain sentence for the change log, and the list from which the AI model writes its own.

import { counted } from '../../../shared/counted.ts';
import type { Step } from '../../../shared/manifest.ts';
import { fieldsOf, listOf, textOr } from '../../../shared/plain.ts';
import { buildChangeSet, type ChangeSet, diffSteps, oneLine, type StepDiff, type StepKey } from './step-diff.ts';

/**
 * A heading that is left out is never told as changed, so callers that know only the steps can
 * pass none.
 */
export interface Headings {
  oldTitle?: unknown;
  newTitle?: unknown;
  oldOverview?: unknown;
  newOverview?: unknown;
}

/**
 * The first two are characters per step in the list for the model; the last is how many edited
 * steps the plain sentence still names one by one.
 */
const LONGEST = Object.freeze({ instruction: 600, notes: 400, namedEdits: 4 });

/**
 * The key's i is the index into the list the diff was made from, while num is the number shown to
 * readers. The steps passed must therefore be the very list of that side, old or new.
 */
function textOfStep(steps: unknown, { i }: StepKey): string {
  const step = fieldsOf<Step>(listOf(steps)[i]);
  // Put on one line before the cut, so that a line break in a step cannot pass for a new entry of
  // the list.
  const instruction = oneLine(step.instruction).slice(0, LONGEST.instruction);
  const notes = oneLine(step.notes).slice(0, LONGEST.notes);
  return notes ? `${instruction} (note: ${notes})` : instruction;
}

export function renderChangeAnchorText(changes: ChangeSet, oldSteps: unknown, newSteps: unknown): string {
  // Both texts stand under the new number, even when the old step had another one.
  const both = (verb: string, pair: ChangeSet['replaced'][number]) =>
    `${verb} step ${pair.new.num}:\n  OLD: ${textOfStep(oldSteps, pair.old)}\n  NEW: ${textOfStep(newSteps, pair.new)}`;
  const lines = [
    ...changes.replaced.map((pair) => both('REPLACED', pair)),
    ...changes.edited.map((pair) => both('EDITED', pair)),
    ...changes.added.map((key) => `ADDED step ${key.num}: ${textOfStep(newSteps, key)}`),
    ...changes.removed.map((key) => `REMOVED step ${key.num}: ${textOfStep(oldSteps, key)}`),
  ];
  // A new order is told only when nothing else is listed; beside other changes it is left out. The
  // result is empty when there is neither, and the caller has to fill in for that.
  return lines.length === 0 && changes.reordered ? 'REORDERED the steps (no text changes).' : lines.join('\n');
}

function replacedClause({ replaced: [only, ...more], newCount }: ChangeSet): string | false {
  if (!only) return false;
  if (more.length > 0) return `replaced ${counted(more.length + 1, 'step')}`;
  // With a b c d turned into a b c x, the new step is number 4 of 4 and reads "the last step".
  return only.new.num === newCount ? 'replaced the last step' : `replaced step ${only.new.num}`;
}

function editedClause({ edited }: ChangeSet): string | false {
  if (edited.length > LONGEST.namedEdits) return `edited ${counted(edited.length, 'step')}`;
  // Sorted as numbers, since the default sort compares text and would put 10 before 2.
  const numbers = [...new Set(edited.map((pair) => pair.new.num))].sort((a, b) => a - b);
  // The pattern matches only the last comma: "1, 2, 5" becomes "1, 2 and 5". Without edits the
  // result is false, which the sentence drops.
  return numbers.length > 0 && `edited step ${numbers.join(', ').replace(/, ([^,]+)$/, ' and $1')}`;
}

function addedClause({ added: [only, ...more] }: ChangeSet): string | false {
  if (!only) return false;
  return more.length > 0 ? `added ${counted(more.length + 1, 'step')}` : `added a step (step ${only.num})`;
}

/** A text that was emptied does not count. */
const isRewritten = (old: unknown, now: unknown) =>
  textOr(now).trim() !== '' && textOr(now).trim() !== textOr(old).trim();

/**
 * Clauses that do not apply are false and fall out before the join, so the order of this list is
 * the order of the sentence. Should none remain, as when only letter case changed, the general
 * sentence is used.
 */
export function describeStructuralChange(diff: StepDiff, headings: Headings = {}): string {
  const changes = buildChangeSet(diff);
  const sentence = [
    isRewritten(headings.oldTitle, headings.newTitle) && 'renamed the document',
    replacedClause(changes),
    editedClause(changes),
    addedClause(changes),
    changes.removed.length > 0 && `removed ${counted(changes.removed.length, 'step')}`,
    changes.reordered && 'reordered the steps',
    isRewritten(headings.oldOverview, headings.newOverview) && 'updated the overview',
  ]
    .filter(Boolean)
    .join('; ');
  // The clauses are written in lower case because any of them may come first; only the first
  // letter of the whole is raised.
  return sentence ? `${sentence.charAt(0).toUpperCase()}${sentence.slice(1)}.` : 'Updated the document.';
}

/**
 * The sentence and the figures come from one diff. The figures use its own lists rather than the
 * change set, so they need not match the sentence's counts of replaced steps.
 */
export function generateStructuralChangelog(oldSteps: unknown, newSteps: unknown, headings: Headings = {}) {
  const diff = diffSteps(oldSteps, newSteps);
  const { added, edited, deleted, reordered, pairs, oldCount, newCount } = diff;
  return {
    change: describeStructuralChange(diff, headings),
    stats: {
      added: added.length,
      edited: edited.length,
      deleted: deleted.length,
      reordered,
      unchanged: pairs.length - edited.length,
      oldCount,
      newCount,
      titleChanged: isRewritten(headings.oldTitle, headings.newTitle),
      overviewChanged: isRewritten(headings.oldOverview, headings.newOverview),
    },
  };
}
