// Is the work in a rescued folder lost? It is when neither the library nor Review holds it or has gone on from it.

import path from 'node:path';
import type { StoredManifest, VersionHistoryEntry } from '../../../shared/manifest.ts';
import { fieldsOf, listOf, textOr, textOrNull, type Untested } from '../../../shared/plain.ts';
import { pathExists } from '../../kit/files.ts';
import { confinedRealFile, isLexicallyUnder } from '../../kit/path-confine.ts';
import { isValidDocId } from '../../packages/ids.ts';
import { detectPackageState } from '../../storage/cloud/sync-state.ts';
import { OSTREL_EXT } from '../../storage/library-names.ts';
import { versionsLineageSourceDirs } from '../../storage/library-store.ts';
import type { DocumentsSurroundings } from '../surroundings.ts';
import { isSameSave, overwrittenSave, wasDeleted } from '../working/ancestry.ts';
import { type Baseline, textsOfManifest } from '../working/baseline.ts';
import { riskOf } from './at-risk.ts';
import { isKeptElsewhere } from './kept-elsewhere.ts';

export interface KeptWork {
  working: StoredManifest;
  baseline: Baseline;
}

interface Package {
  pkg: string;
  disk: StoredManifest;
}

/** "waiting": a file that would tell is away or still syncing. */
type Verdict = 'safe' | 'waiting' | 'lost';

/** The package is this very state, or somebody has gone on from it. */
function reachedLibrary(working: StoredManifest, disk: StoredManifest): boolean {
  const builtOn = textsOfManifest(disk.edit_sessions).includes(textOr(working.updated_at));
  return disk.id === working.id && (builtOn || isSameSave(working, disk));
}

/** The file, or a version in its history. */
const withHistory = (disk: StoredManifest): Untested<VersionHistoryEntry>[] => [
  { version_id: disk.id, parent_version_id: disk.parent_version_id },
  ...listOf(disk.version_history).map(fieldsOf<VersionHistoryEntry>),
];

export function createLossTest(around: DocumentsSurroundings) {
  const { library, packages, review, root, files } = around;

  /** Null while the package is away, still syncing or in another library. */
  async function readable(pkg: string): Promise<Package | null> {
    if (pkg === '' || !isLexicallyUnder(pkg, root()) || !(await detectPackageState(pkg)).materialized) return null;
    const disk = await packages.readManifest(pkg).catch(() => null);
    return disk && { pkg, disk };
  }

  /** The file that was opened comes first: the index knows no SOP without an id, and one file of several with one. */
  async function packageOf({ working, baseline }: KeptWork): Promise<Package | null> {
    const opened = await readable(baseline.pkgPath);
    if (opened && textOrNull(opened.disk.id) === baseline.docId) return opened;
    // After a new version and a move, only the lineage still leads from the one to the other.
    const successor = opened ? undefined : library.index.currents().get(textOr(working.lineage_id))?.path;
    const listed = library.index.pathOf(textOr(working.id)) ?? successor ?? null;
    const found = listed === null ? opened : await readable(listed);
    return found && library.index.pathOf(textOr(found.disk.id)) === path.resolve(found.pkg) ? found : null;
  }

  /** What a colleague's new version made of this one, perhaps after a merge with another SOP. */
  async function archivedVersion(id: unknown, lineageIds: unknown[]): Promise<StoredManifest | 'waiting' | null> {
    if (!isValidDocId(id)) return null;
    const known = [...new Set(lineageIds.filter(isValidDocId))];
    for (const folder of known.flatMap((lineageId) => versionsLineageSourceDirs(root(), lineageId))) {
      const slot = confinedRealFile(path.join(folder, id + OSTREL_EXT), root());
      if (slot.ok) return (await readable(path.join(folder, id + OSTREL_EXT)))?.disk ?? 'waiting';
    }
    return null;
  }

  /** `disk` is the file that stands for the SOP now: this version, or one that came after it. */
  async function judge(work: KeptWork, disk: StoredManifest): Promise<Verdict> {
    const { working, baseline } = work;
    const ours =
      disk.id === working.id ? disk : await archivedVersion(working.id, [working.lineage_id, disk.lineage_id]);
    if (ours === 'waiting') return 'waiting';
    if (ours && reachedLibrary(working, ours)) return 'safe';

    const risk = riskOf(working, baseline);
    if (risk === null) return 'safe';
    if (risk !== 'own-save') return (await isKeptElsewhere(around, working, baseline, disk)) ? 'safe' : 'lost';
    // Where nothing lies in its place, ours was deleted, or is away for a while. A copy elsewhere tells nothing of it.
    if (!(await pathExists(baseline.pkgPath, files))) return 'waiting';
    // The version is known, so its file is on its way.
    if (!ours && withHistory(disk).some((one) => one.version_id === working.id)) return 'waiting';
    // A version that is nowhere in the SOP was lost by a sync client, unless somebody took it out. A copy has a file to
    // itself, which only a person removes.
    const wasReplaced = ours
      ? overwrittenSave({ ...work, disk: ours }).lost
      : !working.kept_copy && isValidDocId(working.id) && !wasDeleted(working, disk);
    return wasReplaced && !(await isKeptElsewhere(around, working, baseline, disk)) ? 'lost' : 'safe';
  }

  /** A draft in Review is looked for wherever it has gone since. `hasMoved`: its library has, or is not this one. */
  async function isDraftLost(work: KeptWork, hasMoved: boolean): Promise<Verdict> {
    const { working, baseline } = work;
    const id = textOr(working.id);
    const draft = (await readable(baseline.pkgPath)) ?? (await readable((await review().find(id))?.file ?? ''));
    const disk = (draft ?? (await readable(library.index.pathOf(id) ?? '')))?.disk;
    if (disk && reachedLibrary(working, disk)) return 'safe';
    const isUnsealed = riskOf(working, baseline) === 'unsealed-edits';
    // Without a word from a reviewer, the file may only be away for a while.
    const mayBeAway = !disk && (await review().whyGone(id, null)) === null;
    if (mayBeAway && (hasMoved || !isUnsealed)) return 'waiting';
    if (isUnsealed) return 'lost';
    if (!disk) return 'safe';
    const wasReplaced = overwrittenSave({ ...work, disk }).lost;
    return wasReplaced && !(await isKeptElsewhere(around, working, baseline, disk)) ? 'lost' : 'safe';
  }

  /** Of lost work, the package beside which it belongs. */
  async function isEditLost(work: KeptWork): Promise<Exclude<Verdict, 'lost'> | Package> {
    const found = await packageOf(work);
    if (!found) return 'waiting';
    const verdict = await judge(work, found.disk);
    return verdict === 'lost' ? found : verdict;
  }

  return { isEditLost, isDraftLost };
}
