// The small decisions around every save: what counts as unsaved, when to try again, how a leave waits and asks.

import { isFiled, isUntitled } from '../../shared/manifest.ts';
import type { CancelRefusal } from '../../shared/requests/documents.ts';
import { FORK_NOTICE } from '../../shared/save.ts';
import type { DocumentView, StepView } from '../../shared/sop-view.ts';
import { STEP_TEXTS } from '../../shared/step-texts.ts';

export type DocStatus = 'draft' | 'saved' | 'edited' | 'save-error';

/**
 * Milliseconds, indexed by the retry number from 0. The five waits add up to 77 seconds.
 */
export const SAVE_RETRY_DELAYS_MS: readonly number[] = [1000, 3000, 8000, 20_000, 45_000];

const MAX_LEAVE_ATTEMPTS = 20;
const MAX_SETTLE_ROUNDS = 10;

interface SaveState {
  activeId: string | null;
  isViewOnly: boolean;
  docStatus: DocStatus;
}

/**
 * An open document that may be edited is needed first. A failed save counts as unsaved just like
 * an edit, while the status "draft" does not.
 */
export function hasUnsavedChanges({ activeId, isViewOnly, docStatus }: SaveState): boolean {
  return activeId !== null && !isViewOnly && (docStatus === 'edited' || docStatus === 'save-error');
}

/** The wait before retry number `attempt` (from 0), or null when the retries are spent. */
export function saveRetryDelay(attempt: number): number | null {
  // Attempt 0 waits 1000 ms and attempt 4 waits 45,000; attempt 5 reads past the end, and the
  // undefined becomes null.
  return SAVE_RETRY_DELAYS_MS[attempt] ?? null;
}

/**
 * A notice that is empty or only spaces falls back to the shared text.
 */
export function forkNoticeText(reply: { forkNotice: string }): string {
  return reply.forkNotice.trim() || FORK_NOTICE;
}

interface Settling {
  isDirty(): boolean;
  /**
   * Null when no save is running.
   */
  inFlight(): Promise<unknown> | null;
  /**
   * Resolves to false when the save failed; the loops here treat a rejection the same way.
   */
  save(): Promise<boolean>;
}

/** Saves until nothing runs and nothing is unsaved. False as soon as a save of its own fails. */
export async function settleSaves({ isDirty, inFlight, save }: Settling): Promise<boolean> {
  // Each round does one thing, then looks again, because the SOP may be edited while a save runs.
  // The limit keeps constant editing from holding the caller forever.
  for (let round = 0; round < MAX_SETTLE_ROUNDS; round++) {
    const running = inFlight();
    // This save was started elsewhere, so its failure is swallowed here; the next round learns
    // from isDirty whether work is still unsaved.
    if (running) await running.catch(() => {});
    else if (!isDirty()) return true;
    else if (!(await save().catch(() => false))) return false;
  }
  // The last round may just have finished the job, so the state is read once more before giving
  // up.
  return !inFlight() && !isDirty();
}

export type LeaveAnswer = 'leave' | 'discard' | 'stay';

interface Leaving {
  save(): Promise<boolean>;
  ask(): Promise<'discard' | 'retry' | 'stay'>;
}

/** Saves, and asks after every failure. A question that breaks counts as staying, so it never loses work. */
export async function saveBeforeLeave({ save, ask }: Leaving): Promise<LeaveAnswer> {
  for (let attempt = 0; attempt < MAX_LEAVE_ATTEMPTS; attempt++) {
    // Only a save that resolves to true lets the leave go ahead as "leave".
    if (await save().catch(() => false)) return 'leave';
    const answer = await ask().catch(() => 'stay' as const);
    // "discard" and "stay" end the loop at once; only "retry" goes round to another save.
    if (answer !== 'retry') return answer;
  }
  return 'stay';
}

type Words = Pick<DocumentView, 'title' | 'overview' | 'warnings' | 'steps' | 'category' | 'tags'>;

export function isBlankSop(doc: Words): boolean {
  // Title, overview and filing are judged by content: " Untitled SOP " with a blank overview still
  // has no text, and neither does filing under "General" alone.
  const hasText = !isUntitled(doc.title) || doc.overview.trim() !== '' || isFiled(doc);
  // Steps and warnings are judged by their number, so a single empty warning already makes the SOP
  // not blank.
  return !hasText && doc.steps.length === 0 && doc.warnings.length === 0;
}

export function stepHasContent(step: StepView): boolean {
  // Missing fields and fields with only spaces do not count as written; one picture of any of the
  // three kinds is enough without text.
  const isWritten = STEP_TEXTS.some((field) => step[field]?.trim());
  return isWritten || Boolean(step.image_data || step.edited_path || step.frame_path);
}

export function newVersionAvailability(established: boolean, steps: StepView[]): { enabled: boolean; reason: string } {
  // Comes before the check of `established`, so an empty SOP is told to add content whichever
  // state it is in.
  if (!steps.some(stepHasContent)) return { enabled: false, reason: 'Add content before creating a version.' };
  if (established) return { enabled: true, reason: '' };
  return { enabled: false, reason: 'Finish this version first — leave and reopen it to start a new version.' };
}

export function editCancelReasonText(reason?: CancelRefusal): string {
  switch (reason) {
    case 'kept-copy':
      return 'Your changes were saved as a separate copy because this SOP changed on another computer, so Cancel can’t undo them here.';
    case 'changed-elsewhere':
      return 'This SOP changed somewhere else since you pressed Edit, so Cancel can’t put it back.';
    case 'gone':
      return 'This SOP is no longer in the library.';
    // Also covers a call without a reason.
    default:
      return 'Ostrel couldn’t put this SOP back.';
  }
}
