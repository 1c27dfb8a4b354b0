// The one way by which a screen of the recording leaves the import: to the model, into a draft, or onto the page.

import { readFile } from 'node:fs/promises';
import { loadSharp } from '../../../pictures/load-sharp.ts';
import type { KeptImport } from './kept.ts';

export const MODEL_IMAGE_EDGE = 1280;

/** As PNG, without the camera strip, and hatched where the user wanted it. */
export async function stillOf({ stills, review }: KeptImport, t: number): Promise<Buffer> {
  const png = await readFile(await stills.outPath(t));
  return review ? review.cover(t, png) : png;
}

/** As base64 JPEG. The page is shown what is being sent. */
export async function modelImageOf(kept: KeptImport, t: number): Promise<string> {
  const [sharp, png] = await Promise.all([loadSharp(), stillOf(kept, t)]);
  const jpeg = await sharp(png)
    .resize(MODEL_IMAGE_EDGE, MODEL_IMAGE_EDGE, { fit: 'inside', withoutEnlargement: true })
    .jpeg({ quality: 80 })
    .toBuffer();
  const thumb = await sharp(jpeg).resize(480, 270, { fit: 'inside' }).jpeg({ quality: 72 }).toBuffer();
  kept.link.onProgress({ stage: 'frame', t, thumb: thumb.toString('base64') });
  return jpeg.toString('base64');
}
