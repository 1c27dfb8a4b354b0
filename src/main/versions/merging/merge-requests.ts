// The requests to merge two SOPs and to part them again. Each is planned whole and then carried out.

import { errorMessage } from '../../../shared/errors.ts';
import { fieldsOf, textOr, textOrNull } from '../../../shared/plain.ts';
import { failure } from '../../../shared/reply.ts';
import type { ReplyOf } from '../../../shared/requests/declared.ts';
import { INVALID_ID } from '../../documents/sentences.ts';
import { endedAs, traced } from '../../kit/plan-trace.ts';
import { isValidSlug } from '../../kit/safe-names.ts';
import { isValidDocId } from '../../packages/ids.ts';
import type { Access } from '../access.ts';
import type { LateSync } from '../late-sync/late-sync.ts';
import type { PlanRunner, Progress } from '../plans/plan-runner.ts';
import type { VersionsSurroundings } from '../surroundings.ts';
import { type Merging, type PlannedMerge, planMerge } from './merge.ts';
import { planUnmerge } from './unmerge.ts';

type MergeReply = ReplyOf<'lineage-merge'>;
type UnmergeReply = ReplyOf<'lineage-unmerge'>;

/**
 * Sent as the warning when the finished plan reports `visibleStays`. The merge still counts as
 * done, so this goes with an ok reply.
 */
const BOTH_STAY =
  'Merged, but the older of the two files changed or is in use, so it is still in the library with its history.';

/**
 * The trace of a merge ends with ids, counts and new labels picked from the reply. The titles and
 * the name of the person are not among them.
 */
const endOfMerge = endedAs<MergeReply>('merged', ({ tipId, mergedCount, archivedOther, renumbered }) => ({
  tip: tipId,
  count: mergedCount,
  archived: archivedOther,
  renumbered,
}));
const endOfUnmerge = endedAs<UnmergeReply>('unmerged', ({ poppedLineageId, poppedTipId, remainingLayers }) => ({
  popped: poppedLineageId,
  poppedTip: poppedTipId,
  remaining: remainingLayers,
}));

interface Deps {
  access: Access;
  runner: PlanRunner;
  lateSync: LateSync;
}

export function createMerging(around: VersionsSurroundings, { access, runner, lateSync }: Deps) {
  const { documents, library, store, log, mintMergeRecord, onMerged } = around;

  // Turns a plan that was carried out into the reply. The planned result lacks `archivedOther`,
  // which is known only once the runner has counted what it copied.
  async function merged(
    { keeper, other }: Pick<Merging, 'keeper' | 'other'>,
    { plan, result }: PlannedMerge,
    by: unknown,
    done: Extract<Progress, { ok: true }>,
  ): Promise<MergeReply> {
    // The plan lists the keeper's lineage first and the consumed one second, so A goes with the
    // keeper's title and B with the other's.
    const [lineageA = '', lineageB = ''] = plan.lineageIds;
    const verdict = {
      lineageA,
      lineageB,
      by: textOrNull(by),
      titleA: textOrNull(keeper.manifest.title),
      titleB: textOrNull(other.manifest.title),
    };
    // `Promise.try` turns a hook that throws at once into a rejection, so both kinds of failure
    // end in the log. The files are merged by now, and a failed entry must not make the reply a
    // failure.
    await Promise.try(() => onMerged?.(verdict)).catch((error: unknown) =>
      log(`[lineage-merge] activity-log write skipped: ${errorMessage(error)}`),
    );
    return {
      ok: true,
      ...result,
      archivedOther: done.copied,
      ...(done.visibleStays && { removedVisible: null, warning: BOTH_STAY }),
    };
  }

  // See both, refuse what can't be merged, settle late files, plan, carry out, release, reply. A
  // refusal at one step is returned as it is, and the later steps don't run.
  async function mergeLineages(keeperId: string, otherId: string, by: unknown): Promise<MergeReply> {
    const [keeper, other] = [await access.see(keeperId), await access.see(otherId)];
    // Only the not-found case is reworded, so that the person learns which of the two is gone.
    // Other refusals pass through.
    if (!keeper.ok) return keeper.code === 'not-found' ? failure('Keeper document not found.') : keeper;
    if (!other.ok) return other.code === 'not-found' ? failure('The other document not found.') : other;
    const tips = { keeper: keeper.tip, other: other.tip, mintMergeRecord };
    if (library.index.duplicates().some(({ id }) => id === tips.keeper.manifest.id || id === tips.other.manifest.id)) {
      return failure('One of these SOPs has a conflicting id — resolve that first.');
    }
    // Awaited before the planning, because the plan is built from what the store holds at that
    // moment.
    await lateSync.beforeMerge([tips.keeper, tips.other].map(({ manifest }) => textOr(manifest.lineage_id)));
    // Only the other's siblings are asked for. The merged lineage keeps the keeper's id, so the
    // copies that must change lineage are the other's.
    const planned = await planMerge(store(), { ...tips, siblings: access.siblingsOf(other.tip.manifest) });
    if (!planned.ok) return planned;
    const done = await runner.begin(planned.plan);
    if (!done.ok) return done;
    // Reached only after the plan went through; after a refusal or a failed run neither token is
    // released.
    await access.release(keeperId, otherId);
    return merged(tips, planned, by, done);
  }

  async function mergeLineagesOp(request: unknown): Promise<MergeReply> {
    const { keeperId, otherId, by } = fieldsOf(request);
    if (!isValidSlug(keeperId) || !isValidSlug(otherId)) return failure(INVALID_ID);
    // Compares the tokens only. Two different tokens of one lineage get past this and are refused
    // by `planMerge`.
    if (keeperId === otherId) return failure('Pick two different SOPs to merge.');
    const tokens = [keeperId, otherId];
    const refused = await access.admit(tokens, 'A view-only SOP can’t be merged.');
    // Only defined here. It runs inside `stampMetadata`, and not at all when `admit` has returned
    // a refusal.
    const merge = () =>
      traced(
        'mergeReplay',
        () => ({ keeperId, otherId }),
        () => mergeLineages(keeperId, otherId, by),
        endOfMerge,
      );
    return refused ?? documents.stampMetadata({ tokens }, merge);
  }

  async function unmergeLineage(token: string, target: string | null): Promise<UnmergeReply> {
    const found = await access.see(token);
    if (!found.ok) return found;
    const planned = await planUnmerge(store(), found.tip, { target, siblings: access.siblingsOf(found.tip.manifest) });
    if (!planned.ok) return planned;
    const done = await runner.begin(planned.plan);
    if (!done.ok) return done;
    await access.release(token);
    return { ok: true, ...planned.result };
  }

  async function unmergeLineageOp(request: unknown): Promise<UnmergeReply> {
    // The default covers an absent field only, but an explicit null means the same: no particular
    // merge is named.
    const { token, consumedLineageId: target = null } = fieldsOf(request);
    if (!isValidSlug(token)) return failure(INVALID_ID);
    // Null is let through before the id is checked, so an unmerge without a target is valid while
    // an empty string or a number is tested as an id.
    if (target !== null && !isValidDocId(target)) return failure('Invalid merge target.');
    const refused = await access.admit([token], 'A view-only SOP can’t be unmerged.');
    const unmerge = () =>
      traced(
        'unmergeReplay',
        () => ({ token, target }),
        () => unmergeLineage(token, target),
        endOfUnmerge,
      );
    // The target lineage is passed along with the token when one is named; otherwise the list is
    // empty.
    return refused ?? documents.stampMetadata({ tokens: [token], lineageIds: target ? [target] : [] }, unmerge);
  }

  return { mergeLineagesOp, unmergeLineageOp };
}
