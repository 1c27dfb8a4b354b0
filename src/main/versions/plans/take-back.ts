// Takes back what a run has written of a plan that was not carried out. It touches the run's own files and no others: one
// that somebody has changed since, or had put there before, stays as it is, and so does the last copy. Can be run again.

import { tidying } from '../../kit/plan-trace.ts';
import { isArchived } from '../lineage/read-lineage.ts';
import { isElsewhere, isOwn, removeSeen, type Store } from '../store.ts';
import { removeEmptyFolders } from './carry-out.ts';
import { formerFields, type RewritePlan } from './rewrite-plan.ts';
import { isPlaced, moves, type PlacedRewrite } from './where.ts';

async function undo(run: Store, rewrite: PlacedRewrite): Promise<void> {
  const first = run.written?.find(({ file }) => file === rewrite.to);
  if (!first || !(await isOwn(run, rewrite.to))) return;
  const seen = await run.packages.seePackage(rewrite.to);
  // Two files of one instant and one size look alike from outside.
  const isTheirs = moves(rewrite) && !isArchived(run, seen.file) && seen.manifest.placed_by !== rewrite.set.placed_by;
  if (isTheirs) return;
  if (!moves(rewrite)) await run.packages.stampInto(seen.file, seen, formerFields(rewrite), seen.signature);
  else if (first.isNew && (await isElsewhere(run, seen))) await removeSeen(run, seen);
}

export async function takeBack(run: Store, plan: RewritePlan): Promise<void> {
  for (const rewrite of plan.rewrites.filter(isPlaced).toReversed())
    await tidying('undo', () => undo(run, rewrite), rewrite.id);
  await removeEmptyFolders(run, plan);
}
