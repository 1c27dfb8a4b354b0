// A step's marks as one SVG of the canvas's size, from the same shapes that the reader draws.

import { type Label, markPrimitives, type Shape } from '../../../shared/mark-primitives.ts';
import { MAX_TEXT } from '../../../shared/marks.ts';
import { printable } from '../export-sop.ts';
import { textOutline } from '../fonts/text-outline.ts';
import type { Letterbox } from './letterbox.ts';

/** In font sizes. */
const LABEL = Object.freeze({ side: 0.35, above: 0.15, lift: 0.15, radius: 0.2 });

export const svgDocument = (width: number, height: number, content: string): Buffer =>
  Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">${content}</svg>`);

function drawShape({ kind, ...attributes }: Shape): string {
  const written = Object.entries(attributes).map(
    ([name, value]) =>
      `${name.replace(/[A-Z]/, '-$&').toLowerCase()}="${Array.isArray(value) ? value.join(' ') : value}"`,
  );
  return `<${kind} ${written.join(' ')}/>`;
}

async function drawLabel({ x, y, text, fontSize, fill, color }: Label, lang: string): Promise<string> {
  const line = [...printable(text).replace(/[\t\n]/g, ' ')].slice(0, MAX_TEXT).join('');
  const { svg, width } = await textOutline(line, lang, fontSize);
  const height = fontSize * (1 + 2 * LABEL.above);
  const box = `x="${x}" y="${y - height}" width="${width + 2 * LABEL.side * fontSize}" height="${height}"`;
  const origin = `${x + LABEL.side * fontSize} ${y - (LABEL.above + LABEL.lift) * fontSize}`;
  return `<rect ${box} rx="${LABEL.radius * fontSize}" fill="${fill}"/><g transform="translate(${origin})" fill="${color}">${svg}</g>`;
}

/** Null when there is nothing to draw. */
export async function annotationSvg(
  marks: unknown[],
  { canvas, plane }: Letterbox,
  lang: string,
): Promise<Buffer | null> {
  const base = {
    stroke: Math.max(3, Math.floor(canvas.width / 300)),
    head: Math.max(14, Math.floor(canvas.width / 50)),
    font: Math.max(16, Math.floor(canvas.height / 28)),
  };
  const primitives = marks.flatMap((mark) => markPrimitives(mark, { w: plane.width, h: plane.height, base }));
  if (primitives.length === 0) return null;

  const shapes = primitives.filter((primitive) => primitive.kind !== 'label').map(drawShape);
  const labels = primitives.filter((primitive) => primitive.kind === 'label').map((one) => drawLabel(one, lang));
  const look = 'fill="none" stroke-linecap="round" stroke-linejoin="round"';
  const drawn = [...shapes, ...(await Promise.all(labels))].join('');
  return svgDocument(
    canvas.width,
    canvas.height,
    `<g transform="translate(${plane.left} ${plane.top})" ${look}>${drawn}</g>`,
  );
}
