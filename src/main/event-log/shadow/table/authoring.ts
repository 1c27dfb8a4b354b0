// The rules that put new steps into an SOP. Those that mint ids hand the engine the ids that they minted.

import { framesOf, type StoredManifest, stepsOf } from '../../../../shared/manifest.ts';
import { listOf } from '../../../../shared/plain.ts';
import type * as anchors from '../../../authoring/assembly/anchors.ts';
import type * as combine from '../../../authoring/assembly/combine-fragments.ts';
import type * as merge from '../../../authoring/assembly/merge-steps.ts';
import type * as warnings from '../../../authoring/readers/import-warnings.ts';
import type * as sources from '../../../authoring/sources/read-sources.ts';
import { isPrim, ONE_VALUE, pickRaw } from '../projections.ts';
import { type Rows, SKIP } from '../row.ts';

/**
 * A name that plain objects inherit is turned away, since a lookup by it would find something that
 * was never stored: "toString" fails, "a.png" passes.
 */
const isPlainKey = (key: unknown) => isPrim(key) && !(String(key) in Object.prototype);

/** Pictures are looked up by their paths, and warnings compared as values. */
const docSafe = (doc: StoredManifest) =>
  framesOf(doc).every(({ original_path }) => isPlainKey(original_path)) &&
  stepsOf(doc).every(({ frame_path }) => isPlainKey(frame_path)) &&
  listOf(doc.warnings).every(isPrim);

/**
 * Read from the finished document, so the list holds the kept ids as well as the new ones, in
 * their final order.
 */
const stepIds = ({ doc }: { doc: StoredManifest }) => stepsOf(doc).map(({ id }) => id);

/**
 * Each row turns a call into the engine's arguments, or into SKIP when the call cannot be
 * compared. The second parameter of args is the program's own result, so a row that uses it can be
 * asked only after the program has run. The satisfies clauses tie the names to the functions that
 * the modules export.
 */
export const AUTHORING = {
  'main/authoring/assembly/merge-steps.ts': {
    mergeSteps: {
      // Both documents must pass docSafe. The ids go along because the engine could not arrive at
      // the same ones by itself, and the documents would then differ in each new step.
      args: ([target, fragment, options], merged) =>
        [target, fragment].every(docSafe) ? [target, fragment, options, stepIds(merged)] : SKIP,
      fields: ['doc', 'addedCount', 'afterStepNumber', 'replaced'],
    },
    normalizeFragmentStep: { args: ([step], { id }) => [step, id] },
  } satisfies Rows<typeof merge>,

  'main/authoring/assembly/anchors.ts': {
    partitionFragmentByAnchor: { args: ([from]) => (docSafe(from.fragment) ? [from] : SKIP) },
    orderGroupsForSplice: { args: ([groups, deleted]) => [groups, deleted] },
    keptIndexFor: { args: ([anchor, deleted]) => [anchor, deleted] },
    resolveAnchorsByKey: { args: ([keys, byKey]) => (Array.isArray(byKey) ? SKIP : [keys, byKey]) },
    spliceGroups: {
      // A group carries steps and frames as a document does, so a copy of each is put through the
      // same check. One group that fails is enough to skip the whole call.
      args: ([target, groups, fragment], spliced) =>
        [target, fragment, ...groups.map((group) => ({ ...group }))].every(docSafe)
          ? [target, groups, fragment, stepIds(spliced)]
          : SKIP,
      fields: ['doc', 'addedCount', 'placements'],
    },
  } satisfies Rows<typeof anchors>,

  'main/authoring/assembly/combine-fragments.ts': {
    placeIndexInGroup: { args: (call) => call },
  } satisfies Rows<typeof combine>,

  'main/authoring/sources/read-sources.ts': {
    // The rest of a source may be whole uploaded files.
    beforeFramesOf: { args: ([source]) => [pickRaw(source, ['beforeFrames'])] },
  } satisfies Rows<typeof sources>,

  'main/authoring/readers/import-warnings.ts': { isImportWarning: ONE_VALUE } satisfies Rows<typeof warnings>,
};
