// Looks for copies of a library beside it and for libraries nested in or around it. It only flags; it never acts.

import path from 'node:path';
import type { LocationFlag } from '../../../shared/library-identity.ts';
import { realPathOrNull } from '../../kit/path-confine.ts';
import { entriesOrNone } from '../cloud/cloud-entries.ts';
import { windowsRecallStateAsync } from '../cloud/windows-recall.ts';
import { findAncestorLibrary, findNestedLibraries, isInnerLibrary } from '../library-bounds.ts';
import { byName } from '../library-names.ts';
import { identityCopies, identityPath, readIdentity, sameLibraryId } from './identity-file.ts';
import { movedTo } from './moved-mark.ts';

/**
 * Counts the parent's entries in name order, files included, before the filter for folders: what
 * sorts after the 1000th is not looked at.
 */
const SIBLING_SCAN_LIMIT = 1000;
/**
 * Shared by both searches: identity copies inside the root use it up first, and siblings get what
 * is left.
 */
const CANDIDATE_LIMIT = 20;

export interface LocationFlags {
  duplicates: LocationFlag[];
  nesting: LocationFlag[];
  movedTo: string | null;
}

/** Libraries beside the root whose names hold the root's name or are held in it, as a copy's would. */
async function* likelyCopiesBeside(root: string): AsyncGenerator<string> {
  const { dir: parent, base: ownName } = path.parse(root);
  // At the top of a drive `path.parse` gives the root itself as `dir`. Nothing lies beside it, and
  // its empty base name would be held in every other name.
  if (parent === root) return;
  const own = ownName.toLowerCase();
  for (const entry of (await entriesOrNone(parent)).sort(byName).slice(0, SIBLING_SCAN_LIMIT)) {
    if (!entry.isDirectory() || entry.name.startsWith('.') || entry.name === ownName) continue;
    const name = entry.name.toLowerCase();
    const sibling = path.join(parent, entry.name);
    // Works in both directions: from "Plant" it finds "Plant copy", and from "Plant copy" it finds
    // "Plant".
    if (!name.includes(own) && !own.includes(name)) continue;
    // What a move has left behind is no copy to choose from.
    if ((await isInnerLibrary(sibling)) && !(await movedTo(sibling))) yield sibling;
  }
}

export async function findDuplicateLibraries({
  root: givenRoot,
  id,
  isInCloud = async (file) => (await windowsRecallStateAsync(file)) !== 'local',
}: {
  root: string;
  id: string;
  /** Such files are skipped: reading one would download it. */
  isInCloud?: (file: string) => Promise<boolean>;
}): Promise<LocationFlag[]> {
  const root = realPathOrNull(givenRoot);
  if (root === null) return [];
  const idIn = async (library: string, file: string) =>
    (await isInCloud(file)) ? null : (await readIdentity(library, file)).id;

  const flags: LocationFlag[] = [];
  const copies = (await identityCopies(root)).slice(0, CANDIDATE_LIMIT);
  for (const file of copies) {
    // Empty both for a file that is still in the cloud and for one that yields no id; neither can
    // be compared, so neither is flagged.
    const held = await idIn(root, file);
    if (!held) continue;
    flags.push({
      kind: sameLibraryId(held, id) ? 'identity-copy' : 'conflicting-identity',
      label: path.basename(file),
    });
  }
  // Skipped copies count as well: 5 copies leave 15 siblings, and 20 leave none.
  let candidatesLeft = CANDIDATE_LIMIT - copies.length;
  for await (const sibling of likelyCopiesBeside(root)) {
    // Compares before it counts down, so with 2 left two siblings are read and the third ends the
    // loop. Leaving the loop also stops the generator, and no further sibling is tested.
    if (candidatesLeft-- === 0) break;
    const held = await idIn(sibling, identityPath(sibling));
    // A sibling with another id is just another library and goes unflagged, unlike a copy inside
    // the root, where a differing id is a conflict.
    if (held && sameLibraryId(held, id)) flags.push({ kind: 'library-copy', label: path.basename(sibling) });
  }
  return flags;
}

export async function findNesting(root: string): Promise<LocationFlag[]> {
  const [around, inside] = await Promise.all([findAncestorLibrary(root), findNestedLibraries(root)]);
  const flags = inside.map((names): LocationFlag => ({ kind: 'contains-library', label: names.join(' › ') }));
  return around === null ? flags : [{ kind: 'inside-library', label: path.basename(around) }, ...flags];
}

export async function locationFlags({ root, id }: { root: string; id: string | null }): Promise<LocationFlags> {
  // The three searches don't depend on each other. Without an id there is nothing to compare, so
  // duplicates stay empty while nesting and the move are still reported.
  const [duplicates, nesting, place] = await Promise.all([
    id ? findDuplicateLibraries({ root, id }) : [],
    findNesting(root),
    movedTo(root),
  ]);
  return { duplicates, nesting, movedTo: place };
}
