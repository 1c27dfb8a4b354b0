// What the picture editor holds of one picture, and every change to it. An operation that changes nothing
// gives its input back. Marks, framing and turns share one undo history.

import { type Framing, framingOf } from '../../../../shared/framing.ts';
import {
  checkMarks,
  isMarkColor,
  isMarkSize,
  type Mark,
  type MarkColor,
  SIZE_DEFAULT,
} from '../../../../shared/marks.ts';
import type { StepView } from '../../../../shared/sop-view.ts';
import type { BlurOpPair } from '../../../rules/blur/view.ts';
import { cropsDiffer } from '../../../sheet/reframing.ts';
import {
  addMark,
  makeTextMark,
  recolorMark,
  removeMarkAt,
  replaceMarkAt,
  setMarkSize,
  turnMarks,
} from '../marks/edit.ts';
import {
  type MarkHistory,
  markHistoryPush,
  markHistoryRedo,
  markHistoryStart,
  markHistoryUndo,
} from '../marks/history.ts';
import type { Point } from '../marks/pen.ts';
import type { ToolId } from '../marks/tools.ts';
import { quarterTurns } from './turn.ts';

/** A label that is being typed. */
export interface LabelDraft {
  anchor: Point;
  /** Of the mark that is being edited; null for a new label. */
  index: number | null;
  text: string;
  color?: string;
  size?: number;
  /** The picture had the focus, and gets it back. */
  byKeys?: boolean;
}

/** One step of the user's: whether it changed the marks, and what it goes back to. */
interface PictureUndoEntry {
  marks: boolean;
  was?: Omit<PictureFacts, 'marks'>;
  blur?: BlurChange;
}

/** What happens in the blur session, at once. Null once it was refused. */
export type BlurChange = Promise<BlurOpPair | null>;

/** All that a step is told of its picture. */
export interface PictureFacts {
  marks: Mark[];
  /** Null: nobody has framed it. */
  framing: Framing | null;
  /** Quarter turns clockwise, 0 to 3. */
  turns: number;
}

export interface PictureEdit {
  /** As the step had it when the editor opened, or last committed. */
  base: PictureFacts;
  history: MarkHistory;
  framing: Framing | null;
  turns: number;
  /** In the Frame tool: the framing that the next undo step will go back to. */
  snapshot: Framing | null;
  undo: readonly PictureUndoEntry[];
  redo: readonly PictureUndoEntry[];
  tool: ToolId;
  /** The index of the selected mark, or −1. */
  selection: number;
  label: LabelDraft | null;
  color: MarkColor | undefined;
  size: number;
  note: string;
}

export type PictureChange = (edit: PictureEdit) => PictureEdit;

export function startEdit({ annotations, crop_hint }: Pick<StepView, 'annotations' | 'crop_hint'>): PictureEdit {
  const framing = framingOf(crop_hint);
  return {
    base: { marks: annotations, framing, turns: 0 },
    history: markHistoryStart(annotations),
    framing,
    turns: 0,
    snapshot: null,
    undo: [],
    redo: [],
    tool: 'select',
    selection: -1,
    label: null,
    color: undefined,
    size: SIZE_DEFAULT,
    note: '',
  };
}

export const selectedMark = ({ history, selection }: PictureEdit): Mark | undefined => history.present[selection];

/** Of a new mark. The default size is not written down. */
export const chosenLook = ({ color, size }: PictureEdit) => ({ color, size: size === SIZE_DEFAULT ? undefined : size });

/**
 * A save takes a mark that breaks our rules only while it is untouched. Changed, it loses the colour or size
 * that a newer release gave it; and when that is not enough, it stays as it was.
 */
function savable(changed: Mark, was: Mark | undefined): Mark {
  if (changed === was || checkMarks([changed]) === null) return changed;
  const { color, size, ...shape } = changed;
  const plain = { ...shape, ...(isMarkColor(color) && { color }), ...(isMarkSize(size) && { size }) };
  return was && checkMarks([plain]) !== null ? was : plain;
}

function savableMarks(marks: Mark[], before: Mark[]): Mark[] {
  // With a mark more or less, none of the others has changed.
  return marks.length === before.length && marks !== before
    ? marks.map((mark, at) => savable(mark, before[at]))
    : marks;
}

function record(edit: PictureEdit, marks: Mark[], was?: PictureUndoEntry['was']): PictureEdit {
  const history = markHistoryPush(edit.history, savableMarks(marks, edit.history.present));
  const entry = { marks: history !== edit.history, was };
  if (!entry.marks && !was) return edit;
  // What the mark history has forgotten cannot be undone, nor anything before it: a turn would leave its marks behind.
  const isFull = entry.marks && history.past.length === edit.history.past.length;
  const kept = edit.undo.slice(isFull ? edit.undo.findIndex((one) => one.marks) + 1 : 0);
  return { ...edit, history, undo: [...kept, entry], redo: [] };
}

export const withMarks = (edit: PictureEdit, marks: Mark[]): PictureEdit => record(edit, marks);

export function withMarkAdded(edit: PictureEdit, mark: Mark | null): PictureEdit {
  if (!mark) return edit;
  const { marks, reason = '' } = addMark(edit.history.present, mark);
  return { ...withMarks(edit, marks), note: reason };
}

const withSelected = (edit: PictureEdit, change: (mark: Mark) => Mark) =>
  withMarks(edit, replaceMarkAt(edit.history.present, edit.selection, change));

export function chooseColor(edit: PictureEdit, color: MarkColor): PictureEdit {
  return withSelected({ ...edit, color }, (mark) => recolorMark(mark, color));
}

export function chooseSize(edit: PictureEdit, size: number): PictureEdit {
  return withSelected({ ...edit, size }, (mark) => setMarkSize(mark, size));
}

export function removeSelected(edit: PictureEdit): PictureEdit {
  return { ...withMarks(edit, removeMarkAt(edit.history.present, edit.selection)), selection: -1 };
}

/** A new label is selected afterwards, in the Select tool. An edited one that was emptied is removed. */
export function finishLabel(edit: PictureEdit): PictureEdit {
  if (!edit.label) return edit;
  const { anchor, index, text, ...look } = edit.label;
  const [made, closed] = [makeTextMark(anchor, text, look), { ...edit, label: null }];
  if (index === null) {
    const added = withMarkAdded(closed, made);
    if (added.history === edit.history) return added;
    return { ...added, tool: 'select', selection: added.history.present.length - 1 };
  }
  if (!made) return removeSelected({ ...closed, selection: index });
  const retyped = (mark: Mark) =>
    mark.type === 'text' && mark.text !== made.text ? { ...mark, text: made.text } : mark;
  return withMarks(closed, replaceMarkAt(edit.history.present, index, retyped));
}

const hasUnrecordedFraming = ({ tool, snapshot, framing }: PictureEdit) =>
  tool === 'frame' && cropsDiffer(snapshot, framing);

/** Each stretch of framing becomes one undo step. */
function framingCheckpoint(edit: PictureEdit): PictureEdit {
  const { snapshot, framing, turns } = edit;
  if (!hasUnrecordedFraming(edit)) return edit;
  return { ...record(edit, edit.history.present, { framing: snapshot, turns }), snapshot: framing };
}

export function switchTool(edit: PictureEdit, tool: ToolId): PictureEdit {
  if (tool === edit.tool) return edit;
  const settled = framingCheckpoint(finishLabel(edit));
  const selection = tool === 'select' ? edit.selection : -1;
  return { ...settled, tool, selection, snapshot: edit.framing };
}

/** A quarter turn clockwise, after which the picture is shown whole. A tool chosen meanwhile stays chosen. */
export function withTurn(edit: PictureEdit): PictureEdit {
  const settled = switchTool(finishLabel(edit), 'select');
  const { framing, turns } = settled;
  const turned = {
    ...record(settled, turnMarks(settled.history.present), { framing, turns }),
    framing: null,
    turns: quarterTurns(turns + 1),
    selection: -1,
    note: '',
  };
  return switchTool(turned, edit.tool);
}

export function withBlurChange(edit: PictureEdit, blur: BlurChange): PictureEdit {
  return { ...edit, undo: [...edit.undo, { marks: false, blur }], redo: [] };
}

export function withoutBlurChange(edit: PictureEdit, blur: BlurChange): PictureEdit {
  const isOther = (entry: PictureUndoEntry) => entry.blur !== blur;
  return { ...edit, undo: edit.undo.filter(isOther), redo: edit.redo.filter(isOther) };
}

/** Redo brings back what was typed. */
export function dropLabel(edit: PictureEdit): PictureEdit {
  const finished = finishLabel(edit);
  const { tool, selection } = edit;
  return { ...(finished.undo === edit.undo ? edit : travel(finished, 'undo')), tool, selection, label: null };
}

export const canUndo = (edit: PictureEdit) => edit.undo.length > 0 || hasUnrecordedFraming(edit);

export function travel(start: PictureEdit, way: 'undo' | 'redo'): PictureEdit {
  if (start.label) return start;
  const edit = framingCheckpoint(start);
  const entry = edit[way].at(-1);
  if (!entry) return edit;

  const back = way === 'undo' ? 'redo' : 'undo';
  const moved = { ...entry, was: entry.was && { framing: edit.framing, turns: edit.turns } };
  const { framing, turns } = entry.was ?? edit;
  return {
    ...edit,
    framing,
    turns,
    snapshot: framing,
    selection: -1,
    history: entry.marks ? (way === 'undo' ? markHistoryUndo : markHistoryRedo)(edit.history) : edit.history,
    [way]: edit[way].slice(0, -1),
    [back]: [...edit[back], moved],
  };
}
