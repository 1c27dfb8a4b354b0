// Records what the packages of one lineage show, and stores their content. It says nothing that the log says already,
// so a lineage can be gone through any number of times.

import fs from 'node:fs/promises';
import type { StoredManifest } from '../../../shared/manifest.ts';
import type { PlainRecord } from '../../../shared/plain.ts';
import { inTurns } from '../../kit/in-turns.ts';
import { confinedRealFile } from '../../kit/path-confine.ts';
import { docIdOrNull, isValidDocId } from '../../packages/ids.ts';
import type { Packages } from '../../packages/packages.ts';
import { detectPackageState } from '../../storage/cloud/sync-state.ts';
import { placementOf } from '../../versions/events.ts';
import { listArchived } from '../archived.ts';
import { ingestPackage } from '../content/content-store.ts';
import type { PackageHashes } from '../content/package-hashes.ts';
import type { LibraryLog } from '../log/library-log.ts';
import { standingMerges } from '../log/merges.ts';
import type { ParsedRecord } from '../log/record.ts';
import { mergeTranslation } from './merge-translation.ts';

/**
 * Takes one lineage's files, visible ones first and archived ones after, and adds to the log and
 * the content store what they lack. `backfillLineage` first reads what the log states, then
 * records folders, then versions and placements file by file, and merges last, because those need
 * the manifests of all files. `takePackage` decides whether a file can be ingested; if not, its
 * answer only raises a counter. The caller reads from the tally whether the lineage needs another
 * pass.
 */
export interface BackfillDeps {
  log: LibraryLog;
  hashes: PackageHashes;
  readManifest: Packages['readManifest'];
  freeBytes?(folder: string): Promise<number>;
}

export type Tally = ReturnType<typeof emptyTally>;

/**
 * The three words are also names of counters in the tally, and `backfillPackage` raises the
 * counter by that name.
 */
type Taken = 'failed' | 'pending' | 'skipped' | { manifest: StoredManifest; packageSha: string; blobsWritten: number };

/** The copy must never be what makes a save fail. */
const KEEP_FREE_BYTES = 2 ** 30;

/**
 * `pending`, `failed` and `unwritten` keep `runPass` from marking the lineage as covered.
 * `skipped` does not, so a file without valid ids holds nothing up.
 */
const emptyTally = () => ({
  visible: 0,
  archived: 0,
  pending: 0,
  skipped: 0,
  failed: 0,
  records: 0,
  blobsWritten: 0,
  folderRecords: 0,
  unwritten: 0,
});

async function freeOnDisk(folder: string): Promise<number> {
  // `bavail` leaves out blocks reserved for the superuser. 1,000 available blocks of 4,096 bytes
  // give 4,096,000 bytes.
  const { bavail, bsize } = await fs.statfs(folder);
  return bavail * bsize;
}

async function takePackage(
  { log: { root }, hashes, readManifest, freeBytes = freeOnDisk }: BackfillDeps,
  file: string,
): Promise<Taken> {
  if (!confinedRealFile(file, root).ok) return 'failed';
  // Asked before the manifest is read, so that a file still syncing counts as pending, not as
  // skipped.
  if ((await detectPackageState(file)).syncing) return 'pending';
  const manifest = await readManifest(file).catch(() => null);
  if (!manifest || !isValidDocId(manifest.id) || !isValidDocId(manifest.lineage_id)) return 'skipped';
  // The package's size stands in for what its copy may take. With 1,100 MiB free, a package of 200
  // MiB would leave 900, less than the 1,024 to be kept, so it waits.
  if ((await freeBytes(root)) - (await fs.stat(file)).size < KEEP_FREE_BYTES) return 'pending';
  const ingested = await ingestPackage(root, file);
  hashes.remember(file, ingested.signature, ingested.packageSha);
  return { manifest, ...ingested };
}

/** What the log says of a lineage, so that it is not said again. */
async function statedOf({ read }: LibraryLog, lineageId: string) {
  return inTurns(statedIn((await read()).records, lineageId));
}

function* statedIn(records: readonly ParsedRecord[], lineageId: string) {
  // Folders and versions are gathered from the whole log. A merged version is recorded under the
  // lineage it was made in, so looking only at this lineage would miss it and record it again.
  const stated = { folders: new Set<unknown>(), versions: new Set<unknown>() };
  const [ofMerges, placements]: [ParsedRecord[], PlainRecord[]] = [[], []];
  for (const record of records) {
    yield;
    const { type, subject } = record;
    if (type === 'folder.create') stated.folders.add(subject.folder);
    else if (type === 'version') stated.versions.add(subject.version_id);
    else if (type === 'placement' && subject.lineage_id === lineageId) placements.push(subject);
    else if (type === 'merge' || type === 'unmerge') ofMerges.push(record);
  }
  return {
    ...stated,
    merges: standingMerges(ofMerges),
    isPlaced: (place: { folder: string; stem: string }) =>
      placements.some(({ folder, stem }) => folder === place.folder && stem === place.stem),
  };
}

export async function backfillLineage(deps: BackfillDeps, lineageId: string, visible: string[]): Promise<Tally> {
  const { root } = deps.log;
  const [tally, stated] = [emptyTally(), await statedOf(deps.log, lineageId)];
  const manifests: StoredManifest[] = [];
  async function emit(counter: 'records' | 'folderRecords', ...event: Parameters<LibraryLog['emit']>): Promise<void> {
    // The counter is chosen by the outcome of the write, so an event that was not written still
    // shows in the tally.
    tally[(await deps.log.emit(...event)) ? counter : 'unwritten']++;
  }

  async function backfillPackage(file: string, kind: 'visible' | 'archived'): Promise<void> {
    // Whatever is thrown for one file counts as failed, and the remaining files still get their
    // turn.
    const taken = await takePackage(deps, file).catch(() => 'failed' as const);
    if (typeof taken === 'string') return void tally[taken]++;
    const { id, lineage_id, prior_lineage_id, parent_version_id, version_seq: versionSeq } = taken.manifest;
    tally[kind]++;
    tally.blobsWritten += taken.blobsWritten;
    manifests.push(taken.manifest);
    const version = { id, parentId: docIdOrNull(parent_version_id), versionSeq, contentSha: taken.packageSha };
    // A merge is a record of its own, and ends with it. So each version is told where it came from.
    const madeIn = docIdOrNull(prior_lineage_id) ?? lineage_id;
    if (!stated.versions.has(id)) await emit('records', 'version-created', { lineageId: madeIn, ...version });
    // A second file of the same version, such as an archived copy of a visible one, then adds no
    // second record.
    stated.versions.add(id);
    const place = placementOf(root, file);
    // An archived file proves that a version exists, but not that the document has a place in the
    // library.
    if (kind === 'visible' && !stated.isPlaced(place))
      await emit('records', 'doc-placed', { lineageId: lineage_id, ...place });
  }

  // Sorting puts a folder ahead of those inside it: A, then A/B.
  for (const folder of [...new Set(visible.map((file) => placementOf(root, file).folder))].sort()) {
    if (folder !== '' && !stated.folders.has(folder)) await emit('folderRecords', 'folder-created', { folder });
  }
  for (const file of visible) await backfillPackage(file, 'visible');
  for (const file of await listArchived(root, lineageId)) await backfillPackage(file, 'archived');
  // As long as a file is pending or failed, the manifests are incomplete, and a merge recorded now
  // could lack some of its edges. Skipped files do not hold it back.
  for (const merge of tally.pending + tally.failed === 0 ? mergeTranslation(lineageId, manifests) : []) {
    const isStated = stated.merges.some(
      ({ subject }) => subject.keeper_lineage === lineageId && subject.consumed_lineage === merge.consumedLineageId,
    );
    if (!isStated) await emit('records', 'lineage-merged', { lineageId, ...merge });
  }
  return tally;
}
