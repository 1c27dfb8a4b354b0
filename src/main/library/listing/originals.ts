// Whoever copies a file copies its id. Which of several files with one id is the original goes by nothing but the files,
// so that people never hold different ones for it, and delete each other's.

import { deriveStem } from '../../packages/ids.ts';
import { signOfPlace } from '../../packages/place.ts';
import { joinRel } from './library-walk.ts';

interface Twin {
  folder: string;
  stem: string;
  /** With the sign that it bears. */
  facts: { title: string; manifest_updated_at: string | null; place: string };
}

/**
 * The original lies where the files say that the program has put it. Where that is true of several, or of none, as after a
 * move in the file manager, copies have other names than their title's, older texts, and mostly longer paths.
 */
export function originalsFirst<T extends Twin>(twins: readonly T[]): T[] {
  const signs = new Set(twins.map(({ facts }) => facts.place));
  const known = twins.map((twin) => {
    const where = joinRel(twin.folder, twin.stem).normalize();
    const doubts = 2 * Number(!signs.has(signOfPlace(where))) + Number(twin.stem !== deriveStem(twin.facts.title));
    return { twin, where, doubts, savedAt: twin.facts.manifest_updated_at ?? '' };
  });
  const byPath = (a: string, b: string) => a.length - b.length || (a < b ? -1 : 1);
  return known
    .sort((a, b) => a.doubts - b.doubts || b.savedAt.localeCompare(a.savedAt) || byPath(a.where, b.where))
    .map(({ twin }) => twin);
}
