// A step's marks as one SVG to lay over its canvas, from the same shapes that the reader draws.

import { type Label, markPrimitives, type Shape } from '../../../shared/mark-primitives.ts';
import { MAX_TEXT } from '../../../shared/marks.ts';
import { printable } from '../export-sop.ts';
import { textOutline } from '../fonts/text-outline.ts';
import type { Letterbox } from './letterbox.ts';

/** In font sizes. */
const LABEL = Object.freeze({ side: 0.35, above: 0.15, lift: 0.15, radius: 0.2 });

export const svgDocument = (width: number, height: number, content: string): Buffer =>
  Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">${content}</svg>`);

type Point = [x: number, y: number];

/** `reach` holds points around all that `svg` paints. */
interface Drawing {
  svg: string;
  reach: Point[];
}

/**
 * Two opposite corners are enough for a line, a rectangle or an ellipse, because `span` uses just
 * the smallest and largest coordinates.
 */
function pointsOf(shape: Shape): Point[] {
  if ('points' in shape) return shape.points;
  const between = (x1: number, y1: number, x2: number, y2: number): Point[] => [
    [x1, y1],
    [x2, y2],
  ];
  if (shape.kind === 'line') return between(shape.x1, shape.y1, shape.x2, shape.y2);
  if (shape.kind === 'rect') return between(shape.x, shape.y, shape.x + shape.width, shape.y + shape.height);
  return between(shape.cx - shape.rx, shape.cy - shape.ry, shape.cx + shape.rx, shape.cy + shape.ry);
}

const widened = (points: Point[], by: number) =>
  points.flatMap(([x, y]): Point[] => [
    [x - by, y - by],
    [x + by, y + by],
  ]);

function drawShape(shape: Shape): Drawing {
  const { kind, ...attributes } = shape;
  // Field names become SVG attributes, `strokeWidth` turning into `stroke-width`; one capital per
  // name is handled. Points [[1, 2], [3, 4]] are written "1,2 3,4".
  const written = Object.entries(attributes).map(
    ([name, value]) =>
      `${name.replace(/[A-Z]/, '-$&').toLowerCase()}="${Array.isArray(value) ? value.join(' ') : value}"`,
  );
  // Half of a stroke lies outside its outline, so widening by the full width leaves room to spare.
  return {
    svg: `<${kind} ${written.join(' ')}/>`,
    reach: widened(pointsOf(shape), 'stroke' in shape ? shape.strokeWidth : 0),
  };
}

/**
 * `y` is the bottom of the box, which grows upwards. At font size 20 the box is 26 high, the text
 * starts 7 from the left, and its origin lies 6 above the bottom.
 */
async function drawLabel({ x, y, text, fontSize, fill, color }: Label, lang: string): Promise<Drawing> {
  // Spreading splits by code point, so the cut at `MAX_TEXT` cannot halve a surrogate pair.
  const line = [...printable(text).replace(/[\t\n]/g, ' ')].slice(0, MAX_TEXT).join('');
  const outline = await textOutline(line, lang, fontSize);
  const [width, height] = [outline.width + 2 * LABEL.side * fontSize, fontSize * (1 + 2 * LABEL.above)];
  const box = `x="${x}" y="${y - height}" width="${width}" height="${height}" rx="${LABEL.radius * fontSize}"`;
  const origin = `${x + LABEL.side * fontSize} ${y - (LABEL.above + LABEL.lift) * fontSize}`;
  return {
    svg: `<rect ${box} fill="${fill}"/><g transform="translate(${origin})" fill="${color}">${outline.svg}</g>`,
    // A system font may run past the box.
    reach: widened(
      [
        [x, y - height],
        [x + 2 * width, y],
      ],
      fontSize,
    ),
  };
}

/** Where along one axis the places lie on the canvas, in whole pixels. */
function span(places: number[], length: number): [start: number, length: number] {
  // The starting values clamp to the canvas and cover the empty case: without places, a length of
  // 1200 gives start 1200 and end 0, so a negative length. `reduce` also avoids the argument limit
  // that `Math.min(...places)` could hit on long pen strokes.
  const start = Math.max(0, Math.floor(places.reduce((a, b) => Math.min(a, b), length)));
  const end = Math.min(length, Math.ceil(places.reduce((a, b) => Math.max(a, b), 0)));
  return [start, end - start];
}

/** No larger than the marks, since blending costs by the pixel. Null when none of them shows. */
export async function annotationOverlay(marks: unknown[], { canvas, plane }: Letterbox, lang: string) {
  // Default sizes follow the canvas, not the picture: 1200 × 675 gives stroke 4, head 24 and font
  // 24. The minimums hold on small canvases.
  const base = {
    stroke: Math.max(3, Math.floor(canvas.width / 300)),
    head: Math.max(14, Math.floor(canvas.width / 50)),
    font: Math.max(16, Math.floor(canvas.height / 28)),
  };
  // Marks are placed on the whole picture, so they are laid out on `plane` and moved to the canvas
  // later.
  const primitives = marks.flatMap((mark) => markPrimitives(mark, { w: plane.width, h: plane.height, base }));
  const shapes = primitives.filter((primitive) => primitive.kind !== 'label').map(drawShape);
  const labels = primitives.filter((primitive) => primitive.kind === 'label').map((one) => drawLabel(one, lang));
  // Labels come after all shapes and so are painted over them, whatever the order of the marks.
  const drawings = [...shapes, ...(await Promise.all(labels))];

  const reach = drawings.flatMap((drawing) => drawing.reach);
  const [left, width] = span(
    reach.map(([x]) => x + plane.left),
    canvas.width,
  );
  const [top, height] = span(
    reach.map(([, y]) => y + plane.top),
    canvas.height,
  );
  // Marks wholly outside the canvas end here too, with a width or height of zero or less.
  if (width <= 0 || height <= 0) return null;

  const look = 'fill="none" stroke-linecap="round" stroke-linejoin="round"';
  // From plane to overlay: with `plane.left` -100 and `left` 40, x 150 is drawn at 10, which is 50
  // on the canvas.
  const place = `translate(${plane.left - left} ${plane.top - top})`;
  const drawn = drawings.map(({ svg }) => svg).join('');
  // `left` and `top` tell sharp where to lay the overlay. `span` keeps it within the canvas, as
  // sharp refuses a larger one.
  return { input: svgDocument(width, height, `<g transform="${place}" ${look}>${drawn}</g>`), left, top };
}
