// The page on which the user picks a window, an area or the whole display, over a picture of that display.

import { clamp } from '../../../shared/numbers.ts';
import '../../ui/fonts.css';
import '../../ui/tokens.css';
import './overlay.css';
import type { Box, CaptureMode } from '../../../shared/capture.ts';
import type { OverlayAnswer, OverlayQuestion } from '../../../shared/capture-overlay.ts';
import { frameImageUrl } from '../../sheet/picture.ts';

/**
 * In the units of the question's `width` and `height`, not page pixels. A drag whose shorter side
 * is below this counts as no area.
 */
const SMALLEST_AREA = 5;
const HINTS: Record<CaptureMode, string> = {
  fullscreen: 'Click anywhere to capture full screen · Esc to cancel',
  window: 'Click a window to capture it · Esc to cancel',
  selection: 'Click and drag to select an area · Esc to cancel',
};

/**
 * The question travels in the address as encoded JSON after the `#`, and is read once, as the page
 * loads.
 */
const { mode, backdrop, width, height, windows }: OverlayQuestion = JSON.parse(
  decodeURIComponent(location.hash.slice(1)),
);
const picture = Object.assign(new Image(), { src: frameImageUrl(backdrop), alt: '', draggable: false });
const frame = Object.assign(document.createElement('div'), { className: `frame frame-${mode}`, hidden: true });
const hint = Object.assign(document.createElement('p'), { textContent: HINTS[mode] });
document.body.append(picture, frame, hint);

let dragStart: Box | null = null;

function answer(given: OverlayAnswer): void {
  // The page's title carries the answer out, as JSON.
  document.title = JSON.stringify(given);
}

/** On the picture, which is stretched over the page: so a pick holds also where the window does not fill the screen. */
function pointOf({ clientX, clientY }: PointerEvent): Box {
  // Halfway along a page 960 wide, on a display 1920 wide, gives 960. The clamp keeps a drag that
  // runs past the page's edge on the picture.
  const along = (at: number, shown: number, real: number) => Math.round(clamp(at / shown, 0, 1) * real);
  return { x: along(clientX, innerWidth, width), y: along(clientY, innerHeight, height), width: 0, height: 0 };
}

/**
 * Edges count as inside. Where windows overlap the first in the list wins, so their order matters;
 * no match gives -1.
 */
const windowAt = ({ x, y }: Box) =>
  windows.findIndex((box) => x >= box.x && x <= box.x + box.width && y >= box.y && y <= box.y + box.height);

const spanning = (a: Box, b: Box): Box => ({
  x: Math.min(a.x, b.x),
  y: Math.min(a.y, b.y),
  width: Math.abs(a.x - b.x),
  height: Math.abs(a.y - b.y),
});

function outline(box: Box | undefined): void {
  frame.hidden = !box;
  if (!box) return;
  // Shares of the page, not pixels, so the frame stays on its spot whatever size the picture is
  // shown at.
  const share = (part: number, whole: number) => `${(part / whole) * 100}%`;
  Object.assign(frame.style, {
    left: share(box.x, width),
    top: share(box.y, height),
    width: share(box.width, width),
    height: share(box.height, height),
  });
}

addEventListener('pointermove', (event) => {
  // No window under the pointer means index -1, which reads as undefined and hides the frame.
  if (mode === 'window') outline(windows[windowAt(pointOf(event))]);
  if (dragStart) outline(spanning(dragStart, pointOf(event)));
});

addEventListener('pointerdown', (event) => {
  if (event.button !== 0) return;
  const point = pointOf(event);
  if (mode === 'selection') dragStart = point;
  else if (mode === 'fullscreen') answer(point);
  else if (windowAt(point) >= 0) answer({ ...point, window: windowAt(point) });
});

addEventListener('pointerup', (event) => {
  if (!dragStart || event.button !== 0) return;
  const area = spanning(dragStart, pointOf(event));
  // Cleared whatever the area's size, so that moves after the release draw nothing and a drag that
  // was too small can be followed by another.
  dragStart = null;
  if (Math.min(area.width, area.height) >= SMALLEST_AREA) answer(area);
  else outline(undefined);
});

addEventListener('keydown', (event) => event.key === 'Escape' && answer('cancel'));
addEventListener('contextmenu', (event) => event.preventDefault());
