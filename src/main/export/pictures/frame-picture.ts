// Burns a step's crop and marks into its picture: what lies outside the crop is in no byte of the result.

import type { Color, Sharp } from 'sharp';
import { loadSharp } from '../../pictures/load-sharp.ts';
import { isPhoto, PHOTO_JPEG } from '../../pictures/picture-type.ts';
import { annotationOverlay } from './annotation-svg.ts';
import { type Letterbox, letterboxOf } from './letterbox.ts';

const sharp = await loadSharp();

const CLEAR = Object.freeze({ r: 0, g: 0, b: 0, alpha: 0 });
/** A sixth faster than by default, for a twentieth more room. */
const PNG = Object.freeze({ compressionLevel: 4 });

/** One chain, so that neither an intermediate file nor a canvas of the full size is ever made. */
function onCanvas(picture: Sharp, { canvas, shown }: Letterbox, background: Color): Sharp {
  if (!shown) return sharp({ create: { ...canvas, channels: 4, background } });
  const { left, top, width, height } = shown.to;
  const margins = { left, top, right: canvas.width - left - width, bottom: canvas.height - top - height };
  const cut = picture.extract(shown.from).resize(width, height, { fit: 'fill' });
  return Object.values(margins).some(Boolean) ? cut.extend({ ...margins, background }) : cut;
}

/** `clean` has been through the sandboxed decoder. The result is of 16:9. */
export async function framePicture(
  clean: Uint8Array,
  cropHint: unknown,
  marks: unknown[],
  lang: string,
): Promise<Uint8Array> {
  const picture = sharp(clean, { autoOrient: true });
  const { autoOrient: size } = await picture.metadata();
  const letterbox = letterboxOf(size, cropHint);
  const overlay = await annotationOverlay(marks, letterbox, lang);
  const asPhoto = isPhoto(clean, size);
  const framed = onCanvas(picture, letterbox, asPhoto ? 'white' : CLEAR);
  const marked = overlay ? framed.composite([overlay]) : framed;
  return (asPhoto ? marked.flatten({ background: 'white' }).jpeg(PHOTO_JPEG) : marked.png(PNG)).toBuffer();
}
