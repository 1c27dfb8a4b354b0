// What the capture overlay's page is told, in the fragment of its address, and what it answers, in its title.
// Rectangles and points are in logical units from the display's corner. No window's title gets there.

import type { Box, CaptureMode } from './capture.ts';

export interface OverlayQuestion {
  mode: CaptureMode;
  /** The picture of the display, which the page shows in place of the screen that it covers. */
  backdrop: string;
  width: number;
  height: number;
  /** From front to back. */
  windows: Box[];
}

/** A click has no size. `window` is the place in the question's list of the one that was picked. */
export type OverlayAnswer = 'cancel' | (Box & { window?: number });
