// Packages from before there were ids get one, and then become the first version of a lineage of their own.

import path from 'node:path';
import { errorMessage } from '../../../shared/errors.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { textOrNull } from '../../../shared/plain.ts';
import { sideBySide } from '../../kit/side-by-side.ts';
import { FILES_AT_ONCE, filesIn, walkFolders } from '../../library/listing/library-walk.ts';
import { isoTime } from '../../library/listing/sop-rows.ts';
import { isValidDocId, mintDocId } from '../../packages/ids.ts';
import { type CloudOptions, detectPackageState } from '../../storage/cloud/sync-state.ts';
import { OSTREL_EXT } from '../../storage/library-names.ts';
import { nowIso } from '../store.ts';
import { backUp, isDone, type Migration, markDone } from './migration.ts';

/**
 * What differs between giving ids and giving lineages; assign and assignTo do the rest for both.
 */
interface Assignment {
  name: string;
  field: 'id' | 'lineage_id';
  /** What the result calls the packages that had it. */
  hadIt: string;
  /** Fails when the package cannot get it. */
  fieldsFor(manifest: StoredManifest, fileTime: string): StoredManifest;
}

/**
 * Compares whole folder names at any depth: 'a/library-backup-x' matches, 'my-library-backup' does
 * not. Stamping a backup would change the very copy it is meant to keep.
 */
const isInBackup = (rel: string) => rel.split('/').some((name) => name.startsWith('library-backup-'));

async function assignTo(job: Migration, { field, fieldsFor }: Assignment, file: { abs: string } & CloudOptions) {
  const { store, log } = job;
  const state = await detectPackageState(file.abs, file);
  if (!state.materialized) return 'skippedSyncing';
  const fileTime = isoTime(state.mtimeMs) || nowIso(store);
  // Null means there is nothing to stamp. A value that is present but not a valid id counts as
  // lacking and is replaced.
  const lacking = (manifest: StoredManifest) => (isValidDocId(manifest[field]) ? null : fieldsFor(manifest, fileTime));
  try {
    // Looks before backing up, so a package that needs nothing gets no backup. An unreadable
    // manifest counts as an empty one.
    if (!lacking((await store.packages.readManifest(file.abs)) ?? {})) return 'hadIt';
    // Has to come before the stamp: if the backup throws, the package stays untouched and counts
    // as failed.
    await backUp(job, file.abs);
    if (!(await store.packages.stampManifest(file.abs, lacking))) return 'hadIt';
    log(`stamped ${field} → ${path.basename(file.abs)}`);
    return 'stamped';
  } catch (error) {
    log(`failed stamping ${field === 'id' ? '' : 'lineage on '}${path.basename(file.abs)}: ${errorMessage(error)}`);
    return 'failed';
  }
}

/** A package that is still in the cloud is left there, and the marker waits for it. */
async function assign(job: Migration, assignment: Assignment) {
  const { name, hadIt } = assignment;
  const none = { stamped: 0, [hadIt]: 0, skippedSyncing: 0, failed: 0 };
  if (await isDone(job)) return { ...none, skipped: 'marker' };
  const packages = (await walkFolders(job.store.root))
    .filter(({ rel }) => !isInBackup(rel))
    .flatMap((folder) => filesIn(folder, OSTREL_EXT));
  // An empty library is marked as done too, so packages that arrive later are not looked at by
  // this conversion.
  if (packages.length === 0) return markDone(job).then(() => ({ ...none, skipped: 'no-packages' }));

  const outcomes = await sideBySide(packages, FILES_AT_ONCE, (file) => assignTo(job, assignment, file));
  const count = (outcome: (typeof outcomes)[number]) => outcomes.filter((one) => one === outcome).length;
  const counts = {
    stamped: count('stamped'),
    [hadIt]: count('hadIt'),
    skippedSyncing: count('skippedSyncing'),
    failed: count('failed'),
  };
  // With stamped 3 and skippedSyncing 1 the sum is 1 and no marker is written; the next run goes
  // over all four and counts the three under hadIt.
  if (counts.failed + counts.skippedSyncing === 0) await markDone(job, name);
  job.log(
    `${name}: ${Object.entries(counts)
      .map((pair) => pair.join('='))
      .join(' ')}`,
  );
  return counts;
}

export const migrateLibraryAssignIds = (job: Migration) =>
  assign(job, {
    name: 'id-migration',
    field: 'id',
    hadIt: 'alreadyHadId',
    // Keeps the document's own date where it has one: without updated_at, a created_at of
    // 2020-01-01 is taken, and the file's time only when both are missing.
    fieldsFor: ({ updated_at, created_at }, fileTime) => ({
      id: mintDocId(),
      updated_at: textOrNull(updated_at) ?? textOrNull(created_at) ?? fileTime,
    }),
  });

export const migrateLibraryAssignLineage = (job: Migration) =>
  assign(job, {
    name: 'lineage-migration',
    field: 'lineage_id',
    hadIt: 'alreadyHadLineage',
    fieldsFor({ id, parent_version_id = null, version_seq = 1 }) {
      // Thrown while assignTo is still looking, so before any backup; it counts as failed, and the
      // package is tried again at a later run.
      if (!isValidDocId(id)) throw new Error('no valid id, run id-migration first');
      // Its own id becomes the lineage id, which makes it the first of its line; a parent or
      // number already in the manifest is kept.
      return { lineage_id: id, parent_version_id, version_seq };
    },
  });
