// Between the picture editor and its step: what the editor has to tell, and what it takes from a step that changed.

import { framingOf, userCrop } from '../../../../shared/framing.ts';
import type { Mark } from '../../../../shared/marks.ts';
import { cropsDiffer } from '../../../sheet/reframing.ts';
import { type EditorStep, pictureOf } from '../../../state/open-sop/steps.ts';
import { addMark } from '../marks/edit.ts';
import { markHistoryStart } from '../marks/history.ts';
import { finishLabel, type PictureEdit, type PictureFacts } from './picture-edit.ts';

const textOf = (mark: Mark | undefined) => JSON.stringify(mark);

function sameMarks(a: Mark[], b: Mark[]): boolean {
  return a.length === b.length && a.every((mark, index) => mark === b[index] || textOf(mark) === textOf(b[index]));
}

/** A half-typed label counts. One that has just been emptied is not yet removed. */
export function pendingFacts(edit: PictureEdit): PictureFacts {
  const { history, framing, turns } = edit.label?.text.trim() ? finishLabel(edit) : edit;
  return { marks: history.present, framing, turns };
}

/** Only what the user changed; null when that is nothing. `turnedImage` gives a turned picture as a data URL. */
export function pictureEditPatch(
  edit: PictureEdit,
  turnedImage: (turns: number) => string | undefined,
): Partial<EditorStep> | null {
  const { marks, framing, turns } = pendingFacts(edit);
  const image_data = turns === edit.base.turns ? undefined : turnedImage(turns);
  const patch = {
    ...(cropsDiffer(edit.base.framing, framing) && { crop_hint: userCrop(framing) }),
    ...(!sameMarks(edit.base.marks, marks) && { annotations: marks }),
    ...(image_data && { image_data, has_screenshot: true, photo_removed: false, replaces_photo: true }),
  };
  return Object.keys(patch).length > 0 ? patch : null;
}

/** Their marks, without those that I changed or removed, and with those that I changed or added. */
function mergedMarks(base: Mark[], mine: Mark[], theirs: Mark[]): Mark[] {
  const [inBase, inMine] = [new Set(base.map(textOf)), new Set(mine.map(textOf))];
  const kept = theirs.filter((mark) => !inBase.has(textOf(mark)) || inMine.has(textOf(mark)));
  const added = mine.filter((mark) => !inBase.has(textOf(mark)));
  return added.reduce((marks, { id, ...mark }) => addMark(marks, mark).marks, kept);
}

/** Takes in the marks and framing of a colleague's version. Nothing from before it can be undone into. */
export function followStep(edit: PictureEdit, step: Pick<EditorStep, 'annotations' | 'crop_hint'>): PictureEdit {
  const { base } = edit;
  const theirs = { ...base, marks: step.annotations, framing: framingOf(step.crop_hint) };
  const isNews = !sameMarks(base.marks, theirs.marks) || cropsDiffer(base.framing, theirs.framing);
  // A turn brings a picture of its own, on which their marks have no place.
  if (!isNews || edit.turns !== base.turns) return edit;

  const framing = cropsDiffer(base.framing, edit.framing) ? edit.framing : theirs.framing;
  return {
    ...edit,
    base: theirs,
    history: markHistoryStart(mergedMarks(base.marks, pendingFacts(edit).marks, theirs.marks)),
    framing,
    snapshot: framing,
    undo: [],
    redo: [],
    selection: -1,
    label: null,
  };
}

/** A step's picture, with the stamp of the version that it came in. */
export interface StampedStep {
  step: EditorStep;
  stamp: string;
}

/** A save turns a picture that was sent into a file, and a copy moves its file: neither makes it another picture. */
export function isSamePicture(was: StampedStep, now: StampedStep): boolean {
  if (now.step.image_data) return now.step.image_data === was.step.image_data;
  if (was.step.image_data) return was.stamp === now.stamp;
  const fileNameOf = ({ step }: StampedStep) => pictureOf(step).split(/[\\/]/).at(-1);
  return fileNameOf(was) === fileNameOf(now);
}
