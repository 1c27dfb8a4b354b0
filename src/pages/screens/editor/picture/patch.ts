// Between the picture editor and its step: what the editor has to tell, and what it takes from a step that changed.

import { userCrop } from '../../../../shared/framing.ts';
import type { Mark } from '../../../../shared/marks.ts';
import { cropsDiffer } from '../../../sheet/reframing.ts';
import { type EditorStep, pictureOf } from '../../../state/open-sop/steps.ts';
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

/** A save turns a picture that was sent into a file, and a copy moves its file: neither makes it another picture. */
export function isSamePicture(was: EditorStep, now: EditorStep): boolean {
  if (now.image_data) return now.image_data === was.image_data;
  const fileNameOf = (step: EditorStep) => pictureOf(step).split(/[\\/]/).at(-1);
  return Boolean(was.image_data) || fileNameOf(was) === fileNameOf(now);
}
