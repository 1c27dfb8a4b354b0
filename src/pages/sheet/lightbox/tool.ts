// What the lightbox and a tool that it hosts, the picture editor, give each other.

import type { PointerEvent, Ref } from 'react';
import type { StepView } from '../../../shared/sop-view.ts';
import type { LayerKey } from '../../ui/layer-keys.ts';
import type { FramePlace, View } from './view.ts';
import type { WheelIntent } from './wheel.ts';

/** What a drag on the picture does. While it frames, the view neither zooms nor pans. */
export type DragKind = 'pan' | 'draw' | 'frame';

export const PAN_HINTS: Readonly<Record<DragKind, string>> = {
  pan: 'Scroll, drag, or double-click',
  draw: 'Scroll to zoom · Space-drag to pan',
  frame: 'Scroll, drag, or double-click to frame',
};

export interface ToolStage {
  /** The tool is drawn inside it. */
  frameEl: HTMLElement;
  /** Above the picture, for the tool's bars. */
  barsEl: HTMLElement;
  view: View;
  setView(view: View): void;
  setDrag(drag: DragKind): void;
  startPan(press: PointerEvent): void;
}

export interface ToolHandle {
  /** Hands over what is pending, and then calls `go`, which closes the lightbox or shows another step. */
  leave(go: () => void): void;
  /** True when the key was the tool's. */
  onKey(event: LayerKey): boolean;
  onFrameWheel(intent: WheelIntent, place: FramePlace): void;
}

export interface ToolProps {
  step: StepView;
  index: number;
  src: string;
  stage: ToolStage;
  ref: Ref<ToolHandle>;
}
