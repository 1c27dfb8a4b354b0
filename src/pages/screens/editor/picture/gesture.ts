// A drag on the picture, from its press to its release. Points are percent of the whole picture.

import type { Mark } from '../../../../shared/marks.ts';
import { isOneOf } from '../../../../shared/plain.ts';
import {
  dragMarkHandle,
  type Handle,
  hitTestMarks,
  makeDragMark,
  makePenMark,
  moveMark,
  replaceMarkAt,
} from '../marks/edit.ts';
import type { Point } from '../marks/pen.ts';
import { DRAG_MARKS } from '../marks/tools.ts';
import { chosenLook, finishLabel, type PictureEdit, withMarkAdded, withMarks } from './picture-edit.ts';

/** In percent of the picture at zoom 1. */
const REACH = 1.5;
const PEN_STEP = 0.25;

/** Moves and resizes are computed from the list as it was `before`, so that clamping does not pile up. */
export type MarkGesture = { start: Point; at: Point; before: Mark[] } & (
  | { kind: 'draw'; type: (typeof DRAG_MARKS)[number] }
  | { kind: 'pen'; points: number[] }
  | { kind: 'move'; index: number }
  | { kind: 'resize'; index: number; handle: Handle }
);

export interface Lens {
  /** The picture's width by its height. */
  aspect: number;
  zoom: number;
}

/** What lay under the pointer. Handles and labels are page elements; the other marks are found by their shape. */
export type Pressed = { handle?: Handle; labelIndex?: number };

export const markAt = (marks: Mark[], point: Point, { aspect, zoom }: Lens) =>
  hitTestMarks(marks, point, { aspect, tol: REACH / zoom });

/** `pans`: the press met the bare picture in the Select tool. */
export function press(
  start: PictureEdit,
  point: Point,
  { handle, labelIndex }: Pressed,
  lens: Lens,
): { edit: PictureEdit; gesture?: MarkGesture; pans?: boolean } {
  const edit = finishLabel(start);
  const { tool, selection, history } = edit;
  if (start.label && start.tool === 'text') return { edit };

  const drag = { start: point, at: point, before: history.present };
  if (tool === 'text')
    return { edit: { ...edit, label: { anchor: point, index: null, text: '', ...chosenLook(edit) } } };
  if (tool === 'pen') return { edit, gesture: { ...drag, kind: 'pen', points: [point.x, point.y] } };
  if (isOneOf(DRAG_MARKS, tool)) return { edit, gesture: { ...drag, kind: 'draw', type: tool } };
  if (handle) return { edit, gesture: { ...drag, kind: 'resize', index: selection, handle } };

  // Finishing may have removed an emptied label that stood before the pressed one.
  const label = start.history.present[labelIndex ?? -1];
  const index = label ? history.present.indexOf(label) : markAt(history.present, point, lens);
  const selected = { ...edit, selection: index };
  return index === -1 ? { edit: selected, pans: true } : { edit: selected, gesture: { ...drag, kind: 'move', index } };
}

export function dragTo(gesture: MarkGesture, at: Point, { zoom }: Lens): MarkGesture {
  if (gesture.kind !== 'pen') return { ...gesture, at };
  const isFarEnough = Math.hypot(at.x - gesture.at.x, at.y - gesture.at.y) >= PEN_STEP / zoom;
  return isFarEnough ? { ...gesture, at, points: [...gesture.points, at.x, at.y] } : gesture;
}

/** The marks as they show during the drag. A key may have changed the list meanwhile: then the drag counts for nothing. */
export function liveMarks({ history: { present } }: PictureEdit, gesture: MarkGesture | null): Mark[] {
  if (gesture?.before !== present || gesture.kind === 'draw' || gesture.kind === 'pen') return present;
  const { start, at } = gesture;
  if (at.x === start.x && at.y === start.y) return present;
  return replaceMarkAt(present, gesture.index, (mark) =>
    gesture.kind === 'move' ? moveMark(mark, at.x - start.x, at.y - start.y) : dragMarkHandle(mark, gesture.handle, at),
  );
}

/** The mark that is being drawn. */
export function draftMark(edit: PictureEdit, gesture: MarkGesture | null): Mark | null {
  if (gesture?.kind === 'pen') return { type: 'pen', points: gesture.points, ...chosenLook(edit) };
  return gesture?.kind === 'draw' ? makeDragMark(gesture.type, gesture.start, gesture.at, chosenLook(edit)) : null;
}

export function release(edit: PictureEdit, gesture: MarkGesture): PictureEdit {
  if (gesture.kind === 'pen') return withMarkAdded(edit, makePenMark(gesture.points, chosenLook(edit)));
  if (gesture.kind === 'draw') return withMarkAdded(edit, draftMark(edit, gesture));
  return withMarks(edit, liveMarks(edit, gesture));
}

export function editLabel(edit: PictureEdit, index: number): PictureEdit {
  const mark = edit.history.present[index];
  if (mark?.type !== 'text') return edit;
  const { x, y, text = '', color, size } = mark;
  return { ...edit, label: { anchor: { x, y }, index, text, color, size } };
}
