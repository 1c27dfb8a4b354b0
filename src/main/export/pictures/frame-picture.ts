// Burns a step's crop and marks into its picture: what lies outside the crop is in no byte of the result.

import type { Sharp } from 'sharp';
import { loadSharp } from '../../pictures/load-sharp.ts';
import { annotationOverlay } from './annotation-svg.ts';
import { type Letterbox, letterboxOf } from './letterbox.ts';

const sharp = await loadSharp();

const CLEAR = Object.freeze({ r: 0, g: 0, b: 0, alpha: 0 });

/** One chain, so that neither an intermediate file nor a canvas of the full size is ever made. */
function onCanvas(picture: Sharp, { canvas, shown }: Letterbox): Sharp {
  if (!shown) return sharp({ create: { ...canvas, channels: 4, background: CLEAR } });
  const { left, top, width, height } = shown.to;
  const margins = { left, top, right: canvas.width - left - width, bottom: canvas.height - top - height };
  const cut = picture.extract(shown.from).resize(width, height, { fit: 'fill' });
  return Object.values(margins).some(Boolean) ? cut.extend({ ...margins, background: CLEAR }) : cut;
}

/** A photo takes a fraction of the room as a JPEG. A screenshot doesn't, and stays as sharp as it is. */
async function packed(framed: Sharp): Promise<Uint8Array> {
  const { data, info } = await framed.raw().toBuffer({ resolveWithObject: true });
  const pixels = () => sharp(data, { raw: info });
  const jpeg = { quality: 92, chromaSubsampling: '4:4:4' };
  const [photo, screenshot] = await Promise.all([
    pixels().flatten({ background: 'white' }).jpeg(jpeg).toBuffer(),
    pixels().png().toBuffer(),
  ]);
  return photo.length < screenshot.length / 2 ? photo : screenshot;
}

/** `clean` has been through the sandboxed decoder. The result is of 16:9. */
export async function framePicture(
  clean: Uint8Array,
  cropHint: unknown,
  marks: unknown[],
  lang: string,
): Promise<Uint8Array> {
  const picture = sharp(clean, { autoOrient: true });
  const letterbox = letterboxOf((await picture.metadata()).autoOrient, cropHint);
  const overlay = await annotationOverlay(marks, letterbox, lang);
  const framed = onCanvas(picture, letterbox);
  return packed(overlay ? framed.composite([overlay]) : framed);
}
