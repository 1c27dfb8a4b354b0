// The kinds of marks in groups, and the tools of the picture editor.

import type { MarkColor, MarkType } from '../../../../shared/marks.ts';

/**
 * Sorts the mark kinds by how they are drawn and lists the tools with their words and their
 * grouping. The groups build on one another, so a kind added to a basic one also reaches the drag
 * marks and the toolbar order. Declared `as const`, they also give the mark operations their
 * narrow types.
 */
export const LINE_MARKS = ['arrow', 'line'] as const;
export const BOX_MARKS = ['rect', 'ellipse', 'highlight'] as const;
/** A highlight is a filled area and has no size. */
export const SIZED_MARKS: readonly MarkType[] = ['arrow', 'line', 'rect', 'ellipse', 'pen', 'text'];
export const DRAG_MARKS = [...LINE_MARKS, ...BOX_MARKS] as const;
/** In toolbar order. */
export const MARK_TOOLS = [...DRAG_MARKS, 'pen', 'text'] as const;

/**
 * The mark kinds, plus three tools that make no mark.
 */
export type ToolId = 'select' | MarkType | 'blur' | 'frame';

/**
 * The `Record` type makes the compiler ask for a name as soon as a colour is added.
 */
export const COLOR_NAMES: Readonly<Record<MarkColor, string>> = {
  mint: 'Mint',
  red: 'Red',
  amber: 'Amber',
  blue: 'Blue',
  charcoal: 'Charcoal',
};

/**
 * Kept by hand apart from the groups: a new kind needs its own entry here for a label and a title.
 */
export const ANNOTATION_TOOLS: readonly { id: ToolId; label: string; title: string }[] = [
  { id: 'select', label: 'Select', title: 'Select, move and resize marks · drag the image to move it' },
  { id: 'arrow', label: 'Arrow', title: 'Arrow' },
  { id: 'line', label: 'Line', title: 'Line' },
  { id: 'rect', label: 'Box', title: 'Box outline' },
  { id: 'ellipse', label: 'Ellipse', title: 'Ellipse outline' },
  { id: 'highlight', label: 'Highlight', title: 'Highlight an area' },
  { id: 'pen', label: 'Pen', title: 'Freehand' },
  { id: 'text', label: 'Text', title: 'Text label' },
  {
    id: 'blur',
    label: 'Blur',
    title:
      'Drag a box to blur. Everywhere: the words under it are blurred on every step they appear on. Here: this photo only. Click a blur to remove it here; its × in Your blurs removes it on every step.',
  },
  { id: 'frame', label: 'Frame', title: 'Frame the screenshot (zoom / pan)' },
];

/**
 * The mark tools form one group in the middle, and the others stand alone.
 */
export const TOOL_GROUPS: readonly (readonly ToolId[])[] = [['select'], MARK_TOOLS, ['blur'], ['frame']];
