// The rules that compare the steps of two versions, and those that keep the change log.

import type { Step } from '../../../../shared/manifest.ts';
import { fieldsOf, listOf } from '../../../../shared/plain.ts';
import type * as log from '../../../versions/changes/change-log.ts';
import type * as text from '../../../versions/changes/change-text.ts';
import type * as diff from '../../../versions/changes/step-diff.ts';
import type * as version from '../../../versions/commit/version-fields.ts';
import { same } from '../difference.ts';
import { pickRaw, prim, primFields, tzOffsetAt } from '../projections.ts';
import { OTHER_INPUTS, type Rows, SKIP } from '../row.ts';

/**
 * projectStep folds these six fields into one yes-or-no flag, so neither the picture nor its path
 * enters the projection. Two steps that differ only in which picture they hold project alike.
 */
const PICTURE_FIELDS = ['image_data', 'image_path', 'frame_path', 'screenshot_b64', 'image_b64', 'edited_path'];
/**
 * What buildVersionedManifestFields picks from the tip. If the rule comes to read another field of
 * tipManifest, its name has to be added here, or the projected input will not show it.
 */
const TIP_FIELDS = [
  'id',
  'version_seq',
  'changelog',
  'manifest_rev',
  'updated_at',
  'version',
  'created_at',
  'author',
  'title',
  'parent_version_id',
  'version_kind',
  'version_history',
  'version_pending',
];

/** The two lists of steps from which a diff, or a change set, was made. */
const madeFrom = new WeakMap<object, unknown[]>();

/**
 * The undefined given for a value that is not text is dropped by JSON.stringify in stepLists, so
 * an id of 7 and an absent id look the same there.
 */
const onlyText = (value: unknown) => (typeof value === 'string' ? value : undefined);

/**
 * The raw text and the coerced text travel side by side, because a rule may test either.
 * Instruction 5 gives no ins but insC '5', while null, 0 and false all give an empty insC. A
 * number that is not finite goes as text, such as 'NaN', since JSON would turn it into null.
 * Anything that is not an object is marked o: false.
 */
function projectStep(step: unknown) {
  if (typeof step !== 'object' || step === null) return { o: false, insC: '', notC: '' };
  const { id, instruction, notes, image_caption, step_number: number } = fieldsOf<Step>(step);
  return {
    o: true,
    id: onlyText(id),
    ins: onlyText(instruction),
    not: onlyText(notes),
    cap: onlyText(image_caption),
    insC: String(instruction || ''),
    notC: String(notes || ''),
    num: typeof number !== 'number' ? undefined : Number.isFinite(number) ? number : String(number),
    img: PICTURE_FIELDS.some((field) => fieldsOf(step)[field]),
  };
}

/**
 * Each list becomes one string at the moment of the call. A step changed afterwards cannot alter
 * what madeFrom remembers, and two lists can be compared by their text.
 */
const stepLists = (...lists: unknown[]) => lists.map((steps) => JSON.stringify(listOf(steps).map(projectStep)));

const projectOpts = (headings: text.Headings = {}) =>
  Object.fromEntries(Object.entries(headings).filter(([, heading]) => typeof heading === 'string'));

/**
 * Absent content gives null, which keeps it apart from content with empty texts. Pictures and
 * other details of a step are left out, so equal keys do not prove equal manifests;
 * isUnconsumedNewVersion allows for that.
 */
function contentKey(content: { manifest: unknown } | null) {
  if (!content) return null;
  const { title, overview, steps } = fieldsOf(content.manifest);
  const stepKey = (step: unknown) => primFields(step, ['instruction', 'notes', 'image_caption']);
  return {
    title: prim(title),
    overview: prim(overview),
    steps: Array.isArray(steps) ? steps.map(stepKey) : prim(steps),
  };
}

const ONE_ENTRY = {
  args: ([job]: [{ tipManifest: unknown }]) => [
    { ...job, tipManifest: pickRaw(job.tipManifest, ['changelog', 'version_history']) },
  ],
};

/**
 * Outer keys are module paths and inner keys are their exports. The rows of the first two modules
 * depend on each other through madeFrom: diffSteps records its lists, buildChangeSet passes them
 * on, and the rules that describe a change look them up.
 */
export const CHANGES = {
  'main/versions/changes/step-diff.ts': {
    stepHasRealContent: { args: ([step]) => [JSON.stringify(projectStep(step))] },
    hasDivergedFromParent: { args: ([parent, tip]) => stepLists(parent, tip) },
    diffSteps: { remember: ([before, after], made) => void madeFrom.set(made, stepLists(before, after)) },
    buildChangeSet: {
      // The change set inherits the lists of the diff it was built from, keyed by object identity.
      // A copied diff is not found, so nothing is recorded for its change set.
      remember([from], made) {
        const lists = madeFrom.get(from);
        if (lists) madeFrom.set(made, lists);
      },
    },
  } satisfies Rows<typeof diff>,

  'main/versions/changes/change-text.ts': {
    generateStructuralChangelog: {
      args: ([before, after, headings]) => [...stepLists(before, after), projectOpts(headings)],
      fields: ['change', 'stats'],
    },
    describeStructuralChange: { args: ([from, headings]) => madeFrom.get(from)?.concat(projectOpts(headings)) ?? SKIP },
    renderChangeAnchorText: {
      // The change set is stood for by the lists it was made from, so the call can be projected
      // only if this very object was remembered.
      args([changes, before, after]) {
        const lists = madeFrom.get(changes);
        if (!lists) return SKIP;
        // A change set made from lists A and B but rendered with A and C gives OTHER_INPUTS,
        // because the lists remembered for it would no longer describe the whole call.
        return same(lists, stepLists(before, after)) ? lists : OTHER_INPUTS;
      },
    },
  } satisfies Rows<typeof text>,

  'main/versions/changes/change-log.ts': {
    updateChangelogText: ONE_ENTRY,
    attachGeneratedBeside: ONE_ENTRY,
    isUserNote: { args: ([entry]) => [primFields(entry, ['edited_by_user', 'change'])] },
    finalizeVersion: { args: ([{ tipManifest }]) => [{ tipManifest: primFields(tipManifest, ['version_pending']) }] },
    finalizedEntryText: { args: ([entry, generated]) => [primFields(entry, ['change', 'version_kind']), generated] },
  } satisfies Rows<typeof log>,

  'main/versions/commit/version-fields.ts': {
    buildVersionedManifestFields: {
      args: ([next]) => [
        { ...next, tipManifest: pickRaw(next.tipManifest, TIP_FIELDS) },
        { now: tzOffsetAt(next.nowIso), created: tzOffsetAt(next.tipManifest.created_at) },
      ],
    },
    buildVersionCommitChangeText: { args: ([origin, label]) => [prim(origin), prim(label)] },
    buildRevertChangeText: { args: ([restored]) => [primFields(restored, ['version'])] },
    isUnconsumedNewVersion: {
      // The second parameter is the rule's own answer. The call is skipped when there is current
      // content, the answer is no, and both keys agree. With equal keys and a yes, or with current
      // content absent, the keys are still handed over.
      args([current, parent], isUnconsumed) {
        const [own, parents] = [contentKey(current), contentKey(parent)];
        // Then a picture or a detail made the difference, and the engine sees only the texts.
        return own && !isUnconsumed && same(own, parents) ? SKIP : [own, parents];
      },
    },
  } satisfies Rows<typeof version>,
};
