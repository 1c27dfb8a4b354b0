// The room of an SOP's versions. Each SOP is one lineage: one visible package, the current version,
// and every earlier one in the library's archive.
//
// What must stay true in here:
// - Of the two locks on an SOP, the lineage's is taken first and the working folder's second.
// - A version is replaced or removed only as the very file that was seen (`seePackage`, `stampInto`, `removeSeen`), and
//   goes to the Trash unless the run has itself just copied it (`startRun`).
// - What changes several versions is first written down as a plan (`plans/`), and so is each file that the run writes:
//   cut off before its last step, it is taken back, and only its own files are touched.
// - Whatever takes the current version's place has the SOP's lists and its next number from it, never from the day it was
//   made (`placeAfter`).
// - An operation is `traced`, and each step of it that changes a file `noted`, or `tidying` when it must run even after a
//   refusal (`kit/plan-trace.ts`). So it is in Review.

import { type Clock, systemClock } from '../../shared/clock.ts';
import { errorMessage } from '../../shared/errors.ts';
import type { StoredManifest } from '../../shared/manifest.ts';
import { type Failure, failure } from '../../shared/reply.ts';
import { sentenceFor } from '../documents/sentences.ts';
import type { GuardedHandle } from '../gate/handle.ts';
import { diskFiles, type Files } from '../kit/files.ts';
import { createAccess } from './access.ts';
import { createChangeRequests } from './changes/change-requests.ts';
import { type Restatement, readParent, restateVersion } from './commit/commit.ts';
import { createCommits } from './commit/commit-requests.ts';
import { createEvents } from './events.ts';
import { createHistory } from './history/history-requests.ts';
import { createLateSync } from './late-sync/late-sync.ts';
import { backfillTipHistoryIfComplete } from './lineage/cached-history.ts';
import { newestVersion } from './lineage/nodes.ts';
import { readLineageVersions, type Siblings } from './lineage/read-lineage.ts';
import { createMerging } from './merging/merge-requests.ts';
import { createPlanRunner } from './plans/plan-runner.ts';
import { createDriftWatch } from './reconcile/drift.ts';
import { createRemovals } from './removing/removal-requests.ts';
import { createRestorer } from './removing/restore.ts';
import { beforeSopGoes } from './removing/whole-sop.ts';
import { sentenceOf, type Tip } from './store.ts';
import type { VersionsSurroundings } from './surroundings.ts';

export type Versions = ReturnType<typeof createVersions>;

export interface VersionsOptions extends Omit<VersionsSurroundings, 'store'> {
  guardedHandle: GuardedHandle;
  root(): string;
  files?: Files;
  clock?: Clock;
}

export function createVersions({
  guardedHandle,
  root,
  files = diskFiles,
  clock = systemClock,
  ...rest
}: VersionsOptions) {
  const store = () => ({ root: root(), packages: rest.packages, files, clock, trash: rest.trash });
  const around: VersionsSurroundings = { ...rest, store };

  const events = createEvents(around);
  const lateSync = createLateSync(around);
  const plans = createPlanRunner(around, { ...events, beforeHistoryGoes: lateSync.beforeHistoryGoes });
  const access = createAccess(around, plans);
  const commits = createCommits(around, access, events);
  const changes = createChangeRequests(around, access);
  const history = createHistory(around, access);
  const removals = createRemovals(around, { access, events, plans });
  const restorer = createRestorer(around, { access, commits, plans });
  const merging = createMerging(around, { access, runner: plans, lateSync });

  /** What is thrown goes to the log; the page gets a sentence. */
  function answering<Answer>(tag: string, work: (request: unknown) => Promise<Answer>, sentence = sentenceOf) {
    return (_message: unknown, request: unknown): Promise<Answer | Failure> =>
      work(request).catch((error: unknown) => {
        around.log(`[${tag}] failed: ${errorMessage(error)}`);
        return failure(sentence(error));
      });
  }

  guardedHandle('document-commit-version', answering('commit-version', commits.commitVersionOp));
  guardedHandle(
    'document-finalize-version',
    answering('finalize', changes.finalize, (error) => sentenceFor(error, 'finalize')),
  );
  guardedHandle('document-update-changelog', answering('update-changelog', changes.updateChangelog));
  guardedHandle(
    'lineage-history',
    answering('lineage-history', history.lineageHistoryOp, (error) => sentenceFor(error, 'history')),
  );
  guardedHandle(
    'document-load-version',
    answering('load-version', history.loadVersion, (error) => sentenceFor(error, 'open')),
  );
  guardedHandle('document-revert-to-version', answering('document-revert-to-version', restorer.revertToVersionOp));
  guardedHandle('version-delete', answering('version-delete', removals.deletePriorVersionOp));
  guardedHandle('version-delete-current', answering('version-delete', removals.deleteCurrentVersionOp));
  guardedHandle('lineage-split', answering('lineage-split', removals.splitVersionOp));
  guardedHandle('lineage-merge', answering('lineage-merge', merging.mergeLineagesOp));
  guardedHandle('lineage-unmerge', answering('lineage-unmerge', merging.unmergeLineageOp));

  return {
    finishLeftPlans: plans.finishAll,
    drift: createDriftWatch(around),
    /** Part of the background sweep. Never fails. */
    async settleLateSync(): Promise<void> {
      // A file must not change under the editor.
      if (!around.documents.isAnyEditOpen()) await plans.finishAll();
      await lateSync.sweep(plans);
    },
    finishVersionWork: plans.finishFor,
    beforeSopGoes: (pkg: string) => beforeSopGoes(store(), plans, pkg),
    beforeHistoryGoes: lateSync.beforeHistoryGoes,
    backfillHistory: (tipManifest: StoredManifest, tipPath: string) =>
      backfillTipHistoryIfComplete(store(), { tipManifest, tipPath }),
    currentVersion: async (opened: Tip, siblings: Siblings) =>
      newestVersion((await readLineageVersions(store(), opened, siblings)).nodes),

    // For the rooms that write content as a new version, or read an earlier one.
    store,
    admit: access.admit,
    ensureAdvancedToNewVersion: commits.ensureAdvancedToNewVersion,
    readParent: async (tipManifest: StoredManifest) => (await readParent(store(), tipManifest))?.manifest ?? null,
    restateVersion: (restatement: Restatement) => restateVersion(store(), restatement),
    locateVersion: history.locateVersion,
    recordNewSop: events.recordNewSop,
    recordMove: events.recordMove,

    // For Review, whose approved versions end as direct ones do.
    download: access.download,
    versionCreated: events.versionCreated,
    changeTextFor: changes.changeTextFor,
    findPrior: restorer.findPrior,
    consumeRestored: restorer.consume,
  };
}
