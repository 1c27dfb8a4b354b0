// Drawing without a pointer, while the picture itself has the focus: Enter puts a mark in its middle, or picks the
// next one in the Select tool; the arrows move it, and with Shift they size it.

import type { Mark } from '../../../../shared/marks.ts';
import { isOneOf } from '../../../../shared/plain.ts';
import { arrowOf } from '../../../ui/keys.ts';
import { dragMarkHandle, isBox, isLine, makeDragMark, moveMark, replaceMarkAt } from '../marks/edit.ts';
import type { Point } from '../marks/pen.ts';
import { DRAG_MARKS } from '../marks/tools.ts';
import { chosenLook, type PictureEdit, selectedMark, withMarkAdded, withMarks } from './picture-edit.ts';

export const PICTURE_KEYS_HINT =
  'Enter adds a mark or picks the next one. The arrows move it, and with Shift they size it.';

const [NEAR, MIDDLE, FAR] = [40, 50, 60];

function place(edit: PictureEdit): PictureEdit | null {
  const { tool, history, selection } = edit;
  const { length } = history.present;
  if (tool === 'select') return length > 0 ? { ...edit, selection: (selection + 1) % length } : null;
  if (tool === 'text')
    return {
      ...edit,
      label: { anchor: { x: NEAR, y: MIDDLE }, index: null, text: '', byKeys: true, ...chosenLook(edit) },
    };
  if (!isOneOf(DRAG_MARKS, tool)) return null;
  const added = withMarkAdded(edit, makeDragMark(tool, { x: NEAR, y: NEAR }, { x: FAR, y: FAR }, chosenLook(edit)));
  return added.history === history ? added : { ...added, tool: 'select', selection: length };
}

/** By the corner or the end that a hand would pull. Labels and strokes have none. */
function sized(mark: Mark, { x, y }: Point): Mark {
  if (isLine(mark)) return dragMarkHandle(mark, 'end', { x: mark.x2 + x, y: mark.y2 + y });
  if (!isBox(mark)) return mark;
  return dragMarkHandle(mark, 'se', { x: mark.x + Math.max(0, mark.w + x), y: mark.y + Math.max(0, mark.h + y) });
}

/** Null for a key that is not the picture's. A key that is held down makes one undo step. */
export function pressKey(
  edit: PictureEdit,
  { key, shiftKey, repeat }: Pick<KeyboardEvent, 'key' | 'shiftKey' | 'repeat'>,
): PictureEdit | null {
  if (key === 'Enter') return repeat ? edit : place(edit);
  const by = arrowOf(key);
  if (!by || !selectedMark(edit)) return null;
  const change = (mark: Mark) => (shiftKey ? sized(mark, by) : moveMark(mark, by.x, by.y));
  const changed = withMarks(edit, replaceMarkAt(edit.history.present, edit.selection, change));
  if (!repeat || changed === edit) return changed;
  return { ...changed, undo: edit.undo, history: { ...changed.history, past: edit.history.past } };
}
