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

/** What people call that which they put away. */
const PUT_AWAY =
  /(?<!\p{L})(?:archiv\p{L}*|alt|backup|bak|cop(?:ie|ies|ia|y)|kopien?|old|sicherung|(?:19|20)\d\d)(?!\p{L})/iu;

/**
 * The original lies where the files say that the program has put it. Where that is true of several, or of none, as for
 * files from earlier releases, copies have other names than their title's, older texts, or mostly longer paths.
 */
export function originalsFirst<T extends Twin>(twins: readonly T[]): T[] {
  const signs = new Set(twins.map(({ facts }) => facts.place));
  const known = twins.map((twin) => {
    const { stem, facts } = twin;
    const where = joinRel(twin.folder, stem).normalize();
    const doubts = [!signs.has(signOfPlace(where)), stem !== deriveStem(facts.title), PUT_AWAY.test(where)];
    const savedAt = Date.parse(facts.manifest_updated_at ?? '') || 0;
    return { twin, where, ranks: [...doubts.map(Number), -savedAt, where.length] };
  });
  return known
    .sort((a, b) => a.ranks.map((rank, at) => rank - (b.ranks[at] ?? 0)).find(Boolean) || (a.where < b.where ? -1 : 1))
    .map(({ twin }) => twin);
}
