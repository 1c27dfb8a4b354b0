// An SOP goes to the Trash with all its versions. Until the last of them is there, a plan stands for the next start.

import { textOr } from '../../../shared/plain.ts';
import { readLineageVersions } from '../lineage/read-lineage.ts';
import type { PlanRunner } from '../plans/plan-runner.ts';
import { type Rewrite, rewriteOf } from '../plans/rewrite-plan.ts';
import { isThere } from '../plans/where.ts';
import { type Store, tipOf } from '../store.ts';

/** Answers what is to be called once the deletion has ended, however it did. The caller holds the lineage's lock. */
export async function beforeSopGoes(store: Store, plans: PlanRunner, pkg: string): Promise<() => Promise<void>> {
  const tip = await store.packages.seePackage(pkg);
  const { nodes } = await readLineageVersions(store, tipOf(tip));
  // Out of an archive a version goes to the Trash by its id alone, so none is opened for this.
  const rewrites = nodes
    .filter(({ archived, syncing }) => archived && !syncing)
    .map(({ id, path: file }): Rewrite => ({ ...rewriteOf(tip, null), id, from: { file, signature: tip.signature } }));
  if (rewrites.length === 0) return async () => {};
  const strikeOut = await plans.writeDown({
    root: store.root,
    lineageIds: [textOr(tip.manifest.lineage_id)],
    rewrites,
    deletedSop: tip.file,
  });
  return async () => {
    const left = await Promise.all(rewrites.map(({ from }) => isThere(store, from.file)));
    if (!left.includes(true) || (await isThere(store, tip.file))) await strikeOut();
  };
}
