// A lineage should have one visible package. Sync conflicts, a commit that was cut off and copies made by hand
// leave several. This says what each of them is, and what would bring the lineage back to one. It only reads.

import { endedAs, note, traced } from '../../kit/plan-trace.ts';
import type { ReconcilePlan } from '../../library/reconcile-gate.ts';
import { detectPackageState } from '../../storage/cloud/sync-state.ts';
import { compareFiles } from '../lineage/archive.ts';
import { type LineageNode, newestVersion } from '../lineage/nodes.ts';
import {
  archivedFileOf,
  isSameFile,
  readLineageVersions,
  readSibling,
  type Siblings,
  slotOf,
} from '../lineage/read-lineage.ts';
import { manifestOrNull, type Outcome, refuse, type Store, type Tip } from '../store.ts';

/**
 * Which file goes depends on the kind: `archivePath` for a stale snapshot, `path` for a duplicate,
 * whose `sameAs` survives, and `from` for a version that moves into the archive.
 */
export type ReconcileAction = { id: string } & (
  | { kind: 'keep'; path: string }
  | { kind: 'drop-stale-prearchive'; path: string; archivePath: string }
  | { kind: 'drop-duplicate'; path: string; sameAs: string }
  | { kind: 'archive'; from: string; to: string }
);

/**
 * Nothing is done about a conflict; it is only reported. `archivePath` is set when a file in the
 * archive is part of it, and absent for a divergent branch.
 */
export interface ReconcileConflict {
  kind: 'archive-slot-foreign' | 'duplicate-id-content-differs' | 'divergent-branch';
  id: string;
  path: string;
  archivePath?: string;
}

export interface LineagePlan extends ReconcilePlan {
  lineageId: string;
  current: { id: string; path: string };
  actions: ReconcileAction[];
  conflicts: ReconcileConflict[];
}

/**
 * Follows the parent ids from the current version. If c came from b and b from a, the result for c
 * is b and a. A parent that is not among the nodes ends the walk, so whatever lies beyond that gap
 * does not count as an ancestor.
 */
function ancestorsOf(current: LineageNode, nodes: readonly LineageNode[]): Set<string> {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const ancestors = new Set<string>();
  let node = byId.get(current.parent_version_id ?? '');
  // The check against the set also ends the walk when parent ids form a loop.
  for (; node && !ancestors.has(node.id); node = byId.get(node.parent_version_id ?? '')) ancestors.add(node.id);
  return ancestors;
}

/** What the archive holds under a visible package's id. A placeholder is not read, and so cannot be compared. */
async function snapshotOf(store: Store, lineage_id: string, { id, path }: LineageNode) {
  const archivePath = archivedFileOf(store, { lineage_id }, id);
  if (archivePath === null) return null;
  if (!(await detectPackageState(archivePath)).materialized) return { archivePath, is: 'unknown' } as const;
  const manifest = await manifestOrNull(store, archivePath);
  // An archived file whose manifest cannot be read counts as no snapshot.
  if (!manifest) return null;
  // Contents are compared only when the ids agree. A slot that holds some other version is
  // `foreign`, whatever its bytes.
  return { archivePath, is: manifest.id === id ? await compareFiles(path, archivePath) : ('foreign' as const) };
}

/**
 * Adds what it finds for one visible file to the plan. The order of the cases matters: the current
 * version is dealt with first, then whatever lies in the slot, and only a file with no snapshot is
 * judged by its ancestry.
 */
async function classify(store: Store, plan: LineagePlan, node: LineageNode, ancestors: Set<string>): Promise<void> {
  const { lineageId, current, actions, conflicts } = plan;
  const { id, path } = node;
  const snapshot = await snapshotOf(store, lineageId, node);
  note('visible', { snapshot: snapshot?.is ?? null, isAncestor: ancestors.has(id) }, id);
  // The current file is kept in any case. Its slot is cleared only when the snapshot there is
  // known to differ; a foreign or unread one is left without a conflict.
  if (isSameFile(path, current.path)) {
    if (snapshot?.is === 'differ')
      actions.push({ kind: 'drop-stale-prearchive', id, path, archivePath: snapshot.archivePath });
    actions.push({ kind: 'keep', id, path });
  } else if (snapshot?.is === 'same') {
    actions.push({ kind: 'drop-duplicate', id, path, sameAs: snapshot.archivePath });
  } else if (snapshot) {
    // A snapshot that could not be read because it is a placeholder lands in the second kind too,
    // so its visible file is not dropped on a guess.
    const kind = snapshot.is === 'foreign' ? 'archive-slot-foreign' : 'duplicate-id-content-differs';
    conflicts.push({ kind, id, path, archivePath: snapshot.archivePath });
  } else if (ancestors.has(id)) {
    // An older step on the way to the current version, with nothing in its slot, can move into the
    // archive without losing its place in the history.
    actions.push({ kind: 'archive', id, from: path, to: slotOf(store, lineageId, id) });
  } else {
    // The current version does not descend from this file, so archiving it could hide work that
    // exists nowhere else. It is left for a person to decide.
    conflicts.push({ kind: 'divergent-branch', id, path });
  }
}

/**
 * Refuses unless the newest version is a visible file, because each later step is judged against
 * that one.
 */
async function planFor(store: Store, tip: Tip, siblings: Siblings): Promise<Outcome<LineagePlan>> {
  const { nodes, lineageId, unlisted } = await readLineageVersions(store, tip, siblings);
  if (unlisted) return refuse('unreadable', 'The lineage could not be read: its archive cannot be listed.');
  if (lineageId === null) return refuse('no-lineage', 'This SOP has no lineage yet.');
  const current = newestVersion(nodes);
  if (!current) return refuse('no-current', 'The lineage has no readable current version.');
  if (current.archived) {
    return refuse(
      'archived-current',
      'The newest version in this lineage is an archived snapshot — there is no visible current version to converge on.',
    );
  }

  const visible: LineageNode[] = [];
  // Siblings are read again here, and those that give no node drop out. They neither count towards
  // `drifted` nor get an action.
  for (const { path } of siblings) {
    const node = await readSibling(store, path, lineageId);
    if (node) visible.push(node);
  }
  const plan: LineagePlan = {
    lineageId,
    current: { id: current.id, path: current.path },
    actions: [],
    conflicts: [],
    drifted: visible.length > 1,
  };
  // Versions still syncing are left out, which can break the chain of parents. A file beyond the
  // break is then reported as a branch instead of being archived.
  const ancestors = ancestorsOf(
    current,
    nodes.filter((node) => !node.syncing),
  );
  // One after another, so actions and conflicts keep the order of the siblings.
  for (const node of visible) await classify(store, plan, node, ancestors);
  return { ok: true, ...plan };
}

/**
 * Leaves out paths and messages, so that a trace names steps by kind and id alone.
 */
export const namedSteps = (steps: { kind: string; id: string }[]) => steps.map(({ kind, id }) => ({ kind, id }));

export const planLineageReconcile: typeof planFor = (store, tip, siblings) =>
  traced(
    'reconcilePlanReplay',
    () => ({ tipId: tip.tipManifest.id, siblings: siblings.length }),
    () => planFor(store, tip, siblings),
    endedAs<Outcome<LineagePlan>>('planned', ({ current, actions, conflicts, drifted }) => ({
      current: current.id,
      actions: namedSteps(actions),
      conflicts: namedSteps(conflicts),
      drifted,
    })),
  );
