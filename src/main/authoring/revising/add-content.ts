// New steps go into an SOP at the places that the user chose, and chosen steps go out. The model writes while no lock
// is held; an SOP that has changed by then is left alone.

import { type StoredManifest, stepsOf } from '../../../shared/manifest.ts';
import { listOf, textOr } from '../../../shared/plain.ts';
import { failure } from '../../../shared/reply.ts';
import type { MergeReply, Placement } from '../../../shared/requests/authoring.ts';
import type { BuildContext } from '../../capture/builds/fragments.ts';
import { MAX_STEPS } from '../../documents/content/validation.ts';
import type { ActionTarget } from '../../documents/draft-state.ts';
import { CHANGED_MEANWHILE } from '../../documents/saving/change-content.ts';
import { draftBindingHolds } from '../../gate/write-marks.ts';
import { generateStructuralChangelog } from '../../versions/changes/change-text.ts';
import { orderGroupsForSplice, partitionFragmentByAnchor, spliceGroups } from '../assembly/anchors.ts';
import { type Combined, combineFragments } from '../assembly/combine-fragments.ts';
import { mergeSteps } from '../assembly/merge-steps.ts';
import { withWordsBeside } from '../assembly/words-beside.ts';
import type { Workbench } from '../sources/builders.ts';
import type { AuthoringSurroundings } from '../surroundings.ts';
import { type Merge, type Report, replyFor } from './merge-request.ts';
import { withJoinedFramePaths } from './reprocess-assemble.ts';

/**
 * What both roads of splice hand back; everything except doc ends up in the report. An
 * afterStepNumber of 0 means the start, and placements is set only on the road that goes by
 * anchors.
 */
interface Spliced {
  doc: StoredManifest;
  addedCount: number;
  afterStepNumber: number;
  placements?: Placement[];
}

/**
 * A null source has the kind undefined, so that is allowed as a key. It finds no label, and the
 * sentence then says "new content".
 */
const SOURCE_LABELS = new Map<string | undefined, string>([
  ['capture', 'screen capture'],
  ['images', 'image upload'],
  ['files', 'document upload'],
  ['text', 'pasted text'],
]);

function splice(sop: StoredManifest, { document: fragment, stepAnchors }: Combined, merge: Merge): Spliced {
  const { anchored, deleted, mode, index } = merge;
  const beside = { overview: textOr(fragment.overview), warnings: listOf(fragment.warnings) };
  // The positions in deleted count the steps as they were before this change, so the filter must
  // run on the complete list. Frame paths are joined first, while each step still has its old
  // place.
  const kept = {
    ...withWordsBeside(sop, beside),
    steps: withJoinedFramePaths(sop).filter((_, at) => !deleted.includes(at)),
  };
  if (!anchored || stepAnchors.length === 0) {
    const { replaced: _, ...merged } = mergeSteps(kept, fragment, { mode, index });
    return merged;
  }
  // Anchors also count the steps from before the deletions, while kept has already lost some, so
  // the ordering needs deleted as well. With One, Part, Two, Three and position 2 deleted, groups
  // anchored at 2 and at 3 both land between Part and Three, in that order.
  const groups = orderGroupsForSplice(partitionFragmentByAnchor({ fragment, stepAnchors }), deleted);
  const spliced = spliceGroups(kept, groups, fragment);
  return { ...spliced, afterStepNumber: spliced.placements.at(-1)?.afterStepNumber ?? 0 };
}

function changeTextOf({ specs, mode }: Merge, { addedCount, afterStepNumber, placements = [] }: Spliced): string {
  // A single kind leaves others empty and gets its label. Capture together with text leaves a
  // second kind over, and the general words are used.
  const [kind, ...others] = new Set(specs.map(({ source }) => source?.kind));
  const added = `Added ${addedCount} step(s) from a ${(others.length === 0 && SOURCE_LABELS.get(kind)) || 'new content'}`;
  if (placements.length > 1) return `${added} at ${placements.length} places.`;
  if (mode === 'append') return `${added} at the end.`;
  return afterStepNumber === 0 ? `${added} at the start.` : `${added} after step ${afterStepNumber}.`;
}

/** Restates the visible version as its parent's pending successor, with one entry that tells what was added. */
async function asNewVersion(
  { versions }: AuthoringSurroundings,
  tip: { tipPath: string; tipManifest: StoredManifest },
  change: string,
  author: string,
) {
  const parent = await versions.readParent(tip.tipManifest);
  // Without a parent the content is still saved: the empty fields change nothing in the document,
  // and the report tells that the log entry was skipped.
  if (!parent) return { fields: {}, report: { versionChangelogSkipped: true } as const };
  const version_kind = 'incremental';
  const fields = await versions.restateVersion({
    ...tip,
    parent,
    versionKind: version_kind,
    changeText: change,
    author,
  });
  // The comparison starts from the parent, so the stats cover the whole difference of the pending
  // version and not just this addition.
  const { stats } = generateStructuralChangelog(parent.steps, tip.tipManifest.steps);
  const names = { parentId: textOr(parent.id), lineageId: textOr(tip.tipManifest.lineage_id) };
  return { fields, report: { ...names, version: textOr(fields.version), version_kind, change, stats } };
}

export async function addContent(
  around: AuthoringSurroundings,
  merge: Merge,
  { tipManifest: seen, tipPath }: ActionTarget,
  { build, author, signal }: Pick<Workbench, 'build'> & Pick<BuildContext, 'author' | 'signal'>,
): Promise<MergeReply> {
  const { token, binding } = merge;
  // Tested before anything is built, so that a binding that no longer fits costs no model call.
  if (!binding || !draftBindingHolds(binding, tipPath)) return CHANGED_MEANWHILE;
  const combined = await combineFragments(merge.specs, build);
  if (!combined.ok) return combined;
  // A request that only deletes steps is valid, so both counts must be zero for a refusal.
  if (combined.stepAnchors.length + merge.deleted.length === 0) {
    return failure('No steps were produced from the new content.');
  }

  // The editor could never save such an SOP again.
  if (stepsOf(seen).length - merge.deleted.length + combined.stepAnchors.length > MAX_STEPS) {
    return failure(`An SOP can have ${MAX_STEPS} steps at most. Nothing was changed.`);
  }

  // The last look at the signal in this function: a cancellation that comes later no longer stops
  // the save from here.
  signal?.throwIfAborted();
  // Begins with the id alone. The change callback adds the counts and version while changeContent
  // runs, so the report is complete only after that call.
  const report: Report = { id: textOr(seen.id) };
  const change = async (sop: StoredManifest, pkg: string): Promise<StoredManifest> => {
    const spliced = splice(sop, combined, merge);
    const { doc, ...counts } = spliced;
    const version = merge.asNewVersion
      ? await asNewVersion(around, { tipPath: pkg, tipManifest: doc }, changeTextOf(merge, spliced), author)
      : null;
    Object.assign(report, counts, version?.report);
    // The version fields come last so that they win over the same fields in doc and over
    // updated_at.
    return { ...doc, updated_at: new Date(around.clock.now()).toISOString(), ...version?.fields };
  };
  return replyFor(await around.documents.changeContent({ token, seen, binding, context: 'merge', change }), report);
}
