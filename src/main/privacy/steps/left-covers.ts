// The pictures of an edit that the program's end cut off, as its blurs showed them. No page has them open, so they get
// a session of their own for a moment, which begins with the blurs that were kept.

import { isSearching, savedBlurs } from '../../../shared/blurs.ts';
import type { LeftCover } from '../../documents/surroundings.ts';
import { nothingButHatch } from '../hatch.ts';
import type { StepBlur } from '../session/session.ts';
import type { PhotoItem } from '../session/state.ts';

/** By key; without the pictures on which nothing is hidden. */
export async function leftCovers(
  blurs: unknown,
  photos: PhotoItem[],
  withSession: <T>(restore: unknown, work: (session: StepBlur) => Promise<T>) => Promise<T>,
): Promise<Map<string, LeftCover>> {
  const active = savedBlurs(blurs).blurs.filter(({ on }) => on);
  const covers = new Map<string, LeftCover>();
  if (active.length === 0) return covers;
  await withSession(blurs, async (session) => {
    await session.setPhotos(photos);
    await session.untilRead();
    const unread = session.unread();
    for (const { key } of photos) {
      const isUnknown = unread.includes(key) && (active.some(isSearching) || !session.photo(key));
      const png = isUnknown ? await nothingButHatch() : (await session.bake(key))?.picture;
      if (png) covers.set(key, { png, hidesAll: isUnknown });
    }
  });
  return covers;
}
