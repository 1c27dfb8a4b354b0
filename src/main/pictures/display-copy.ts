// The small copy of a picture that lists and cards show.

import type { Sharp } from 'sharp';

const COPY = Object.freeze({ longestSide: 1280, quality: 85 });

export function displayCopyOf(picture: Sharp): Promise<Buffer> {
  return picture
    .flatten({ background: 'white' })
    .resize(COPY.longestSide, COPY.longestSide, { fit: 'inside', withoutEnlargement: true })
    .jpeg({ quality: COPY.quality })
    .toBuffer();
}
