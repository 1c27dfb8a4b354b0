// Files of an SOP that a sync client has put where nobody would have put them: under the name of a conflict, or back
// where they lay before a move. What adds nothing goes, and what does takes the place that was meant for the SOP.

import path from 'node:path';
import { pathExists } from '../../kit/files.ts';
import { nextFreeStem, stemOfPackage } from '../../packages/ids.ts';
import { isMarked } from '../../packages/kept-copy.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import { ordinaryNameFor } from '../../storage/cloud/ordinary-names.ts';
import { OSTREL_EXT } from '../../storage/library-names.ts';
import { entriesOf } from '../changes/change-log.ts';
import { archivedFileOf, type Siblings, seeOthers } from '../lineage/read-lineage.ts';
import { removeSeen, type Store, startRun } from '../store.ts';
import { addsNothing, isHeldBy, withNotesOfBoth } from './same-text.ts';

const isMadeFrom = ({ manifest }: SeenPackage, { manifest: { id } }: SeenPackage): boolean =>
  manifest.parent_version_id === id || entriesOf(manifest.version_history).some((entry) => entry.version_id === id);

/** Where else all that this file holds can be found: in the other file of the SOP, or in the history of that. */
async function holderOf(store: Store, seen: SeenPackage, other: SeenPackage): Promise<SeenPackage | null> {
  if (other.manifest.id === seen.manifest.id) return isHeldBy(seen, other) ? other : null;
  // A copy does not stand for the SOP, whatever it was made from.
  const slot =
    isMadeFrom(other, seen) && !isMarked(other.manifest)
      ? archivedFileOf(store, other.manifest, seen.manifest.id)
      : null;
  const archived = slot === null ? null : await store.packages.seePackage(slot).catch(() => null);
  return archived && archived.manifest.id === seen.manifest.id && addsNothing(seen, archived) ? archived : null;
}

async function moveTo(store: Store, seen: SeenPackage, place: string, over?: SeenPackage): Promise<void> {
  const run = startRun(store);
  await run.packages.replacePackage(place, seen, { expect: over?.signature ?? 'absent' });
  await removeSeen(run, seen);
}

/** Two people had only noted something on a version. Answers whether the one file has both notes now. */
async function joinNotes(store: Store, seen: SeenPackage, other: SeenPackage): Promise<boolean> {
  const joined = seen.manifest.id === other.manifest.id ? withNotesOfBoth(seen, other) : null;
  if (!joined) return false;
  await store.packages.stampInto(other.file, joined.from, joined.lists, other.signature);
  await removeSeen(store, seen);
  return true;
}

async function freeName({ files }: Store, folder: string, wanted: string): Promise<string> {
  const fileOf = (stem: string) => path.join(folder, stem + OSTREL_EXT);
  return fileOf(await nextFreeStem(wanted, (stem) => pathExists(fileOf(stem), files)));
}

/** Of two files that hold the same, every computer keeps the same one. */
const staysBefore = (a: string, b: string): boolean =>
  ordinaryNameFor(a) === null || (ordinaryNameFor(b) !== null && a < b);

/** Answers whether the file had the name of a conflict, and has it no more. The caller holds the lineage's lock. */
export async function settleConflictName(store: Store, file: string, siblings: Siblings): Promise<boolean> {
  const ordinary = ordinaryNameFor(file);
  if (ordinary === null || !(await pathExists(file, store.files))) return false;
  const seen = await store.packages.seePackage(file);
  for (const other of await seeOthers(store, seen, siblings)) {
    const holder = await holderOf(store, seen, other);
    const isSpare = holder && (staysBefore(other.file, file) || !(await holderOf(store, other, seen)));
    if (isSpare) {
      await removeSeen(store, seen);
      return true;
    }
    // A colleague had gone on in the file that another computer has renamed meanwhile.
    if (other.file === ordinary && (await holderOf(store, other, seen))) {
      await moveTo(store, seen, ordinary, other);
      return true;
    }
    if (ordinaryNameFor(other.file) === null && (await joinNotes(store, seen, other))) return true;
  }
  await moveTo(store, seen, await freeName(store, path.dirname(file), stemOfPackage(ordinary)));
  return true;
}

/**
 * `returned` lies where the SOP was moved away from, `moved` where it belongs. The caller holds the lineage's lock. Where
 * both hold the same, the one that stays is written anew: a colleague who moved it the other way may be removing it now,
 * and a sync client lets a change win over a removal.
 */
export async function followMove(store: Store, returned: SeenPackage, moved: SeenPackage): Promise<void> {
  if (await holderOf(store, moved, returned)) return moveTo(store, returned, moved.file, moved);
  const holder = await holderOf(store, returned, moved);
  if (holder) return removeSeen(store, returned);
  if (await joinNotes(store, returned, moved)) return;
  return moveTo(store, returned, await freeName(store, path.dirname(moved.file), stemOfPackage(returned.file)));
}
