// A small picture of an SOP for the queue: the first that its manifest holds inline. Pictures in files give none.

import { stepsOf } from '../../shared/manifest.ts';
import type { Packages } from '../packages/packages.ts';
import { inlineImageB64 } from '../packages/step-image.ts';
import type { Pictures } from '../pictures/frame-cache.ts';
import { loadSharp } from '../pictures/load-sharp.ts';
import type { Catalogued } from './fingerprints/sop-reader.ts';

const SIZE = Object.freeze({ width: 96, height: 64 });

export function createPairThumbnails(
  packages: Pick<Packages, 'readManifest'>,
  pictures: Pick<Pictures, 'sanitizeImage'>,
) {
  const made = new WeakMap<Catalogued, Promise<string | null>>();

  async function make({ path }: Catalogued): Promise<string | null> {
    const inline = stepsOf((await packages.readManifest(path)) ?? {})
      .map(inlineImageB64)
      .find(Boolean);
    if (!inline) return null;
    const [sharp, clean] = [await loadSharp(), await pictures.sanitizeImage(Buffer.from(inline, 'base64'))];
    return `data:image/webp;base64,${(await sharp(clean).resize(SIZE).webp().toBuffer()).toString('base64')}`;
  }

  /** By the SOPs' ids. One that fails is left out. */
  return async function thumbnailsOf(sops: Iterable<Catalogued>): Promise<Record<string, string>> {
    const thumbs = new Map<string, string>();
    for (const sop of sops) {
      if (sop.hasInlinePicture && !made.has(sop)) {
        made.set(
          sop,
          make(sop).catch(() => null),
        );
      }
      const thumb = await made.get(sop);
      if (thumb) thumbs.set(sop.card.id, thumb);
    }
    return Object.fromEntries(thumbs);
  };
}
