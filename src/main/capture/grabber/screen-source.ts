// What the grabbing process needs of a system. Rectangles are in logical units, as the displays are.

import type { Sharp } from 'sharp';
import type { Display, Point } from '../../../desktop/desktop.ts';
import type { Box } from '../../../shared/capture.ts';

export interface VisibleWindow extends Box {
  id: number;
  app: string;
  title: string;
}

export interface Survey {
  /** Other programs' windows, from front to back. */
  windows: VisibleWindow[];
  /** How many of our own are on the screen. */
  ownShown: number;
  /** The other program's window that has the keys. */
  activeId: number | null;
}

/** What every command carries. */
export interface Scene {
  /** The primary one first. */
  displays: Display[];
  /** Our windows belong to the browser: X11 knows them by their class, the other systems by its process. */
  own: { name: string; pid?: number };
}

export interface ScreenSource {
  survey(scene: Scene): Promise<Survey>;
  /** A picture of the whole display, in its real pixels. */
  grab(scene: Scene, display: Display, withPointer: boolean): Promise<Sharp>;
  /** Where the system has an area picker of its own. Null when the user cancelled. */
  select?(): Promise<Sharp | null>;
  /** Where displays differ in scale: the runtime counts the pointer as if all had the primary one's. */
  locate?(scene: Scene, pointer: Point): Point;
  /** Where showing our window takes the keys from the program that has them: until `giveFocusBack`, ours takes none. */
  refuseFocus?(scene: Scene): Promise<void>;
  /** Ends when our window is back, behind the one that was in front, and may take the keys again. */
  giveFocusBack?(scene: Scene, windowId: number): Promise<void>;
}

export const scaled = ({ x, y, width, height }: Box, by: number): Box => ({
  x: x * by,
  y: y * by,
  width: width * by,
  height: height * by,
});

/** Edges are rounded, not lengths, so that neighbours stay neighbours. */
export function inWholeUnits({ x, y, width, height }: Box): Box {
  const [left, top] = [Math.round(x), Math.round(y)];
  return { x: left, y: top, width: Math.round(x + width) - left, height: Math.round(y + height) - top };
}
