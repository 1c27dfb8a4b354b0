// What a save sends, and what the page takes from the record in its answer.

import { adoptSaved } from '../../../shared/save.ts';
import type { EditPayload, StepEdit } from '../../../shared/sop-view.ts';
import { type EditorDoc, type EditorStep, pictureOf } from './steps.ts';

const FACTS = ['author', 'department', 'category', 'tags'] as const;

/**
 * Facts as they were loaded and not touched since. An SOP without an author shows the reader's own name
 * there; sent back, it would make whoever mends a typo the author.
 */
export type UntouchedFacts = Partial<Pick<EditorDoc, (typeof FACTS)[number]>>;

export function factsOf({ author, department, category, tags }: EditorDoc): UntouchedFacts {
  return { author, department, category, tags };
}

/** A fact that was changed once is sent from then on, for changing it back is a change too. */
export function stillUntouched(untouched: UntouchedFacts, doc: EditorDoc): UntouchedFacts {
  const left = { ...untouched };
  for (const fact of FACTS) if (!sameData(left[fact], doc[fact])) delete left[fact];
  return left;
}

/** `stored` is a record whose pictures the working copy is known to hold: those are not sent again. */
export function toSavePayload(doc: EditorDoc, untouched: UntouchedFacts, stored: EditorDoc | null): EditPayload {
  const storedPictures = new Map(stored?.steps.map((step) => [step.id, step.image_data]));
  const touched = <K extends keyof UntouchedFacts>(fact: K) => (fact in untouched ? undefined : doc[fact]);
  return {
    title: doc.title,
    overview: doc.overview,
    warnings: doc.warnings,
    tags: touched('tags'),
    steps: doc.steps.map((step) => toStepEdit(step, storedPictures.get(step.id))),
    meta: {
      author: touched('author'),
      department: touched('department'),
      category: touched('category'),
      date: doc.created_at.split('T')[0] || undefined,
    },
  };
}

function toStepEdit(step: EditorStep, storedPicture: string | null | undefined): StepEdit {
  const image_data = step.image_data && step.image_data === storedPicture ? undefined : step.image_data;
  return { ...step, image_data, orig_step_num: step.step_number ?? 0 };
}

export function leavesPicturesOut(payload: EditPayload): boolean {
  return payload.steps.some((step) => step.image_data === undefined);
}

/**
 * The record to show after a save during which nobody typed. Steps and pictures that came back as they
 * went stay the same objects: no row is drawn again, and the undo history holds no second copy.
 */
export function adoptOwnSave(sent: EditorDoc, fresh: EditorDoc, tagsWereDropped: boolean): EditorDoc {
  const mine = new Map(sent.steps.map((step) => [step.id, step]));
  const adopted = adoptSaved(sent, fresh, tagsWereDropped);
  const steps = adopted.steps.map((step) => {
    const own = mine.get(step.id);
    const image_data = (!step.edited_path && own?.image_data) || null;
    return own && own.image_data === image_data && sameData({ ...own, image_data: null, turns: undefined }, step)
      ? own
      : { ...step, image_data, ...(own?.turns && { turns: own.turns }) };
  });
  return { ...adopted, steps };
}

/** After a fork the pictures lie in the copy's working folder, and the old folder may be gone. */
export function withMovedFrames(live: EditorDoc, sent: EditorDoc, fresh: EditorDoc): EditorDoc {
  const before = new Map(sent.steps.map((step) => [step.id, pictureOf(step)]));
  const inCopy = new Map(fresh.steps.map((step) => [step.id, step]));
  const steps = live.steps.map((step) => {
    const moved = inCopy.get(step.id);
    if (!moved || before.get(step.id) !== pictureOf(step)) return step;
    const { frame_path, edited_path } = moved;
    return { ...step, ...(frame_path && { frame_path }), ...(step.edited_path && edited_path && { edited_path }) };
  });
  return { ...live, steps };
}

function sameData(a: unknown, b: unknown): boolean {
  return JSON.stringify(a) === JSON.stringify(b);
}
