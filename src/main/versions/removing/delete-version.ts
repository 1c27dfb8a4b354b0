// Takes an earlier version out of its lineage: the chain is closed over it, and its file goes to the Trash
// or becomes an SOP of its own.

import type { StoredManifest } from '../../../shared/manifest.ts';
import { textOr, textOrNull } from '../../../shared/plain.ts';
import type { Reply } from '../../../shared/reply.ts';
import type { PriorDeleted } from '../../../shared/requests/versions.ts';
import { textsOfManifest } from '../../documents/working/baseline.ts';
import { endedAs, note, traced } from '../../kit/plan-trace.ts';
import { isValidDocId } from '../../packages/ids.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import { entriesOf } from '../changes/change-log.ts';
import { deriveTip, edgesOf, type LineageNode, placeholderNode } from '../lineage/nodes.ts';
import { archivedFileOf, type Lineage, readLineageVersions, type Siblings, UNLISTED } from '../lineage/read-lineage.ts';
import type { PlanRunner } from '../plans/plan-runner.ts';
import { type RewritePlan, rewriteOf } from '../plans/rewrite-plan.ts';
import { type Outcome, type Refusal, refuse, type Store, tipOf } from '../store.ts';
import { listsWithout } from './tip-lists.ts';

/**
 * Called for one archived file at a time; a reply that is not ok stops the deletion before
 * anything is planned.
 */
export type VersionDownload = (file: string) => Promise<Reply>;

/** The library's files, and whoever carries plans out on them. */
export interface DeletionDeps {
  store: Store;
  /**
   * Narrowed to `begin`, the one call that both deletions make on the runner.
   */
  plans: Pick<PlanRunner, 'begin'>;
}

/**
 * One job covers two outcomes. Without `becomes` the version's file goes to the Trash; with it the
 * same closing of the chain runs, but the file lives on elsewhere.
 */
export interface VersionDeletion {
  tip: SeenPackage;
  versionId: string;
  siblings?: Siblings;
  /**
   * Taken as false when it is left out.
   */
  keepChangelog?: boolean;
  download: VersionDownload;
  /** The file and the fields with which it lives on; without them it goes to the Trash. */
  becomes?: { file: string; fields: StoredManifest };
  /** What is told of it. */
  newsOf?(relinked: Pick<PriorDeleted, 'relinkedEdges'>): RewritePlan['news'];
}

/**
 * Answered in two places: when the id is that of the tip passed in, and when the lineage as read
 * turns out to have this version at its top.
 */
const IS_CURRENT = refuse('current', 'The current version can’t be deleted this way.');

/** Only the cached history knows whose child a version in the cloud is. */
async function downloadWithChildren(
  store: Store,
  { tip, versionId, download }: VersionDeletion,
): Promise<Refusal | null> {
  const children = entriesOf(tip.manifest.version_history).filter((entry) => entry.parent_version_id === versionId);
  // The children are needed as well, since each of them is read and rewritten to name another
  // parent. In a chain a, b, c, d, deleting b fetches b and then c.
  for (const id of [versionId, ...children.map((entry) => entry.version_id)]) {
    const file = archivedFileOf(store, tip.manifest, id);
    // An id without a place in the archive is passed over here; whether the version can be found
    // is decided after the lineage has been read.
    const reply = file === null ? null : await download(file);
    if (reply && !reply.ok) return { ...reply, why: 'unavailable' };
  }
  return null;
}

/** A version that the tip names and whose file is in no archive, as after a deletion that met an edit. */
function missingVersion({ version_history }: StoredManifest, versionId: string): LineageNode | undefined {
  // Undefined when the tip's history doesn't name the id either, which the caller answers with
  // 'gone'.
  const entry = entriesOf(version_history).find((one) => one.version_id === versionId);
  return entry && { ...placeholderNode(versionId), parent_version_id: textOrNull(entry.parent_version_id) };
}

/** Of a version whose file is missing, those that were made from it know the states. */
const statesOfMissing = (versionId: string, others: StoredManifest[]): StoredManifest => ({
  edit_sessions: others
    .filter(({ parent_version_id }) => parent_version_id === versionId)
    .flatMap((next) => [...textsOfManifest(next.edit_sessions), next.parent_opened_updated_at]),
});

/**
 * Builds the rewrites in a fixed order: the leaving version, then its archived children, then the
 * tip. Nothing is written here; the files are only read.
 */
async function rewritesOf(
  store: Store,
  job: VersionDeletion,
  target: LineageNode,
  lineage: Lineage,
  children: LineageNode[],
) {
  const { tip, versionId, keepChangelog = false, becomes } = job;
  const newParent = target.parent_version_id;
  // An empty path marks a version without a file, as missingVersion can give. There is then
  // nothing to move, but the chain and the tip's lists still have to be closed.
  const leaving = target.path === '' ? null : await store.packages.seePackage(target.path);
  // A null destination is what sends the file to the Trash.
  const rewrites = leaving ? [rewriteOf(leaving, becomes?.file ?? null, becomes?.fields)] : [];
  const others = [tip.manifest];
  // A child that is the tip is skipped, because the tip gets a single rewrite at the end that
  // carries its new parent together with its lists. Two rewrites of one file would each be based
  // on the same earlier state.
  for (const child of children.filter(({ isTip }) => !isTip)) {
    const seen = await store.packages.seePackage(child.path);
    others.push(seen.manifest);
    rewrites.push(rewriteOf(seen, seen.file, { parent_version_id: newParent }));
  }
  // The tip's lists change even when it is not a child of the version; its parent changes only
  // when it is. In a, b, c, d, deleting b leaves the tip's parent at c, while deleting c sets it
  // to b.
  const ofTip = {
    ...listsWithout(tip.manifest, {
      versionId,
      version: leaving?.manifest ?? statesOfMissing(versionId, others),
      newParent,
      keepChangelog,
      lineage,
    }),
    ...(tip.manifest.parent_version_id === versionId && { parent_version_id: newParent }),
  };
  return [...rewrites, rewriteOf(tip, tip.file, ofTip)];
}

async function deletePrior({ store, plans }: DeletionDeps, job: VersionDeletion): Promise<Outcome<PriorDeleted>> {
  const { versionId, tip, siblings } = job;
  if (!isValidDocId(versionId)) return refuse('invalid-id', 'Invalid version id.');
  // Settled from the manifest at hand, before anything is downloaded.
  if (versionId === tip.manifest.id) return IS_CURRENT;
  const unavailable = await downloadWithChildren(store, job);
  if (unavailable) return unavailable;

  // Read after the downloads, so that the files they fetched can be seen. A lineage that could not
  // be listed is refused, for a child that went unseen would keep a parent that no longer exists.
  const lineage = await readLineageVersions(store, tipOf(tip), siblings);
  if (lineage.unlisted) return UNLISTED;
  // A file that was found goes before the tip's cached history, which is asked only when there is
  // none.
  const target = lineage.nodes.find(({ id }) => id === versionId) ?? missingVersion(tip.manifest, versionId);
  if (!target) return refuse('gone', 'That version no longer exists.');
  if (target === deriveTip(lineage.nodes).tip) return IS_CURRENT;
  // A file that is still syncing is refused, but a version that has no file at all may go on, so
  // that its entry can be removed from the tip.
  if (!target.archived || (target.syncing && target.path !== ''))
    return refuse('unsafe', 'That version could not be located safely.');

  const newParent = target.parent_version_id;
  // The target itself is excluded, in case it names itself as its parent.
  const children = lineage.nodes.filter((node) => node.parent_version_id === versionId && node !== target);
  note(
    'children',
    children.map(({ id }) => id),
  );
  // For a, b, c, d with b deleted, this says that c now has a as its parent. It is worked out
  // before the plan runs, because newsOf may need it for the plan's news.
  const relinkedEdges = edgesOf(children, ({ id, version_seq }) => ({
    version_id: id,
    parent_version_id: newParent,
    seq: version_seq,
  }));
  // A caller's own news takes the place of 'prior-deleted'; the two are never sent together.
  const news = job.newsOf?.({ relinkedEdges }) ?? [{ event: 'prior-deleted', payload: { deletedId: versionId } }];
  const rewrites = await rewritesOf(store, job, target, lineage, children);
  const lineageIds = [textOr(tip.manifest.lineage_id)];
  const done = await plans.begin({ root: store.root, lineageIds, rewrites, news });
  return done.ok
    ? { ok: true, deletedId: versionId, relinked: children.map(({ id }) => id), newParent, relinkedEdges }
    : done;
}

/**
 * `bin` in the trace tells a plain deletion from a version that becomes an SOP of its own.
 */
export const deleteVersion: typeof deletePrior = (workshop, job) =>
  traced(
    'deletePriorReplay',
    () => ({ versionId: job.versionId, tipId: job.tip.manifest.id, bin: !job.becomes }),
    () => deletePrior(workshop, job),
    endedAs('deleted', ({ deletedId, relinked }) => ({ deleted: deletedId, relinked })),
  );
