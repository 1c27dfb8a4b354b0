// Burns a step's crop and marks into its picture: what lies outside the crop is in no byte of the result.

import type { Color, Sharp } from 'sharp';
import { loadSharp } from '../../pictures/load-sharp.ts';
import { annotationOverlay } from './annotation-svg.ts';
import { type Letterbox, letterboxOf, type Size } from './letterbox.ts';
import { pictureEnding } from './picture-bytes.ts';

const sharp = await loadSharp();

const CLEAR = Object.freeze({ r: 0, g: 0, b: 0, alpha: 0 });
const JPEG = Object.freeze({ quality: 92, chromaSubsampling: '4:4:4' });
/** A sixth faster than by default, for a twentieth more room. */
const PNG = Object.freeze({ compressionLevel: 4 });
/** A PNG that is no larger can stay one, whatever it shows. */
const SMALL_BYTES = 100_000;

/** One chain, so that neither an intermediate file nor a canvas of the full size is ever made. */
function onCanvas(picture: Sharp, { canvas, shown }: Letterbox, background: Color): Sharp {
  if (!shown) return sharp({ create: { ...canvas, channels: 4, background } });
  const { left, top, width, height } = shown.to;
  const margins = { left, top, right: canvas.width - left - width, bottom: canvas.height - top - height };
  const cut = picture.extract(shown.from).resize(width, height, { fit: 'fill' });
  return Object.values(margins).some(Boolean) ? cut.extend({ ...margins, background }) : cut;
}

/**
 * A photo takes a fraction of the room as a JPEG. A screenshot doesn't, and stays as sharp as it is. As a PNG the one
 * takes over a byte a pixel and the other a tenth.
 */
const isPhoto = (clean: Uint8Array, { width, height }: Size) =>
  pictureEnding(clean) === 'jpg' || clean.length > Math.max(SMALL_BYTES, (width * height) / 2);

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
  return (asPhoto ? marked.flatten({ background: 'white' }).jpeg(JPEG) : marked.png(PNG)).toBuffer();
}
