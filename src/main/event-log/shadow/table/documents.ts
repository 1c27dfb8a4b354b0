// The rules for saving an SOP, for the pictures of its steps, and for process files.

import { errorCode } from '../../../../shared/errors.ts';
import type { StoredManifest } from '../../../../shared/manifest.ts';
import { fieldsOf, isRecord, listOf } from '../../../../shared/plain.ts';
import type { Process } from '../../../../shared/process.ts';
import type * as drafts from '../../../documents/draft-state.ts';
import type * as fork from '../../../documents/saving/fork.ts';
import type * as verdict from '../../../documents/saving/verdict.ts';
import type * as ancestry from '../../../documents/working/ancestry.ts';
import type * as baseline from '../../../documents/working/baseline.ts';
import type * as keptCopy from '../../../packages/kept-copy.ts';
import type * as stepImage from '../../../packages/step-image.ts';
import type * as parse from '../../../processes/parse-process.ts';
import type * as format from '../../../processes/process-format.ts';
import {
  allOf,
  flat,
  guardRec,
  jsonOf,
  noSkip,
  ONE_VALUE,
  pickRaw,
  prim,
  primFields,
  primList,
  SIG_KEYS,
  tzOffsetAt,
} from '../projections.ts';
import { NO_ADOPT, type Rows, SKIP } from '../row.ts';

/**
 * Shared by the ANCESTRY rows and by the disk side of overwrittenSave, which adds the id.
 */
const ANCESTRY_KEYS = ['edit_sessions', 'updated_at', 'edit_sessions_at'];
/**
 * Here the values themselves are handed over, not a flag as in the rules for changes, which is why
 * itemOf has to limit their size.
 */
const IMG_FIELDS = ['image_data', 'screenshot_b64', 'image_b64', 'edited_path', 'annotated_path'];
/**
 * Counted in UTF-16 units of one field, not in bytes or for the whole step: 262,144 units still
 * pass, one more does not.
 */
const MAX_IMG_UNITS = 256 * 1024;

/**
 * Read afresh at each call of writtenAs, so lendSerializer has to run before the first
 * parseProcess call is compared. Until then each process is written as the same text.
 */
let serializeProcess: (process: Process) => string = () => '';

/** The table may not import it. */
export function lendSerializer(serialize: typeof serializeProcess): void {
  serializeProcess = serialize;
}

/**
 * A failure to serialize becomes part of the expected answer instead of escaping into the
 * comparison. An error without a code of its own is recorded as 'error'.
 */
function writtenAs(process: Process): unknown {
  try {
    return serializeProcess(process);
  } catch (error) {
    return { code: errorCode(error) ?? 'error' };
  }
}

/**
 * NaN and the infinities fail because JSON writes them as null, and the engine would then see
 * another value. Objects, booleans and null pass without a look inside.
 */
const survivesJson = (value: unknown) =>
  typeof value === 'string' ? value.length <= MAX_IMG_UNITS : typeof value !== 'number' || Number.isFinite(value);

/**
 * One field that fails survivesJson turns the whole item into SKIP, rather than sending a step
 * with a hole in it. An empty item gives null: it has no values to check, so the test passes.
 */
function itemOf(item: unknown, keys: readonly string[]): unknown {
  const picked = item ? fieldsOf(pickRaw(item, keys)) : null;
  return Object.values(picked ?? {}).every(survivesJson) ? picked : SKIP;
}

const stepImageJson = (step: unknown) => jsonOf(itemOf(step, IMG_FIELDS));

/**
 * Only whether frames_dir is set is handed over, not the folder itself. Steps and original frames
 * keep their order, and each goes through itemOf with its own keys.
 */
function frameDocJson({ steps, original_frames, frames_dir }: StoredManifest) {
  const items = (list: unknown, keys: string[]) => noSkip(listOf(list).map((item) => itemOf(item, keys)));
  return jsonOf(
    allOf({
      steps: items(steps, ['frame_path', 'id', 'step_number', 'frame_index', 'is_section_header']),
      original_frames: items(original_frames, ['step_number', 'step_id', 'original_path']),
      frames_dir: Boolean(frames_dir),
    }),
  );
}

/**
 * The changelog is added only when the document has one and its named fields came through as a
 * record. A changelog that is set but is not a list cannot be projected entry by entry, so it
 * counts as SKIP.
 */
function forkedDoc(doc: StoredManifest): unknown {
  const named = guardRec(doc, ['id', 'lineage_id', 'version']);
  if (!isRecord(named) || !doc.changelog) return named;
  return allOf({ ...named, changelog: Array.isArray(doc.changelog) ? noSkip(doc.changelog.map(flat)) : SKIP });
}

/**
 * The same projection serves the four rules that take a step alone; stepImageSources adds the
 * frame path to it.
 */
const ONE_STEP = { args: ([step]: [unknown]) => noSkip([stepImageJson(step)]) };
const ANCESTRY = { args: ([manifest]: [unknown]) => noSkip([guardRec(manifest, ANCESTRY_KEYS)]) };

export const DOCUMENTS = {
  'main/documents/working/baseline.ts': {
    signatureMatches: {
      // Both sides are cut to the same SIG_KEYS, so a field outside them cannot explain a
      // difference between the two answers.
      args: ([seen, signature]) => noSkip([guardRec(seen, SIG_KEYS), guardRec(signature, SIG_KEYS)]),
      // A yes would let a save go over a package that has changed.
      adopt: (answer) => (answer === false ? answer : NO_ADOPT),
    },
  } satisfies Rows<typeof baseline>,

  'main/documents/saving/fork.ts': {
    buildForkFields: {
      // The baseline and the document are replaced by their projections and the other facts pass
      // unchanged. The offset at nowIso goes along as a second argument.
      args([facts]) {
        const seen = guardRec(facts.baseline, ['docId', 'lineageId', 'versionSeq', 'manifestRev', 'updatedAt']);
        return noSkip([allOf({ ...facts, baseline: seen, doc: forkedDoc(facts.doc) }), tzOffsetAt(facts.nowIso)]);
      },
    },
  } satisfies Rows<typeof fork>,

  'main/documents/saving/verdict.ts': {
    sealDecision: {
      args: ([found, options]) =>
        noSkip([guardRec(found, ['verdict', 'reason']), guardRec(options, ['materialized', 'canFork'])]),
    },
  } satisfies Rows<typeof verdict>,

  'main/documents/working/ancestry.ts': {
    ancestryCurrent: ANCESTRY,
    chainFromOpened: ANCESTRY,
    nextEditSessions: { args: ([chain, opened]) => noSkip([primList(chain), opened]) },
    overwrittenSave: {
      // The second parameter is the rule's own answer; its reason helps decide whether the call
      // can be compared at all.
      args([{ baseline: seen, working, disk }], { reason }) {
        // These turn on the wording, and on the chain that was opened. The engine is handed neither.
        const reachesBack = listOf(disk.edit_sessions).includes('?') && seen.openedChain.length > 0;
        // With '?' among the sessions on disk and an opened chain of one or more entries, the call
        // is skipped. With the same disk but an empty opened chain it goes on, unless the reason
        // rules it out.
        if (reason === 'replaced-in-the-same-instant' || reachesBack) return SKIP;
        const facts = {
          baseline: guardRec(seen, ['origin', 'updatedAt', 'docId', 'sessionOpened']),
          working: guardRec(working, ['id', 'updated_at']),
          disk: guardRec(disk, [...ANCESTRY_KEYS, 'id']),
        };
        return noSkip([allOf(facts)]);
      },
    },
  } satisfies Rows<typeof ancestry>,

  'main/documents/draft-state.ts': {
    canFoldFinalizeIntoSave: { args: ([doc]) => [primFields(doc, ['version_pending', 'parent_version_id'])] },
  } satisfies Rows<typeof drafts>,

  'main/packages/kept-copy.ts': {
    computerLabel: ONE_VALUE,
    keptCopyLabel: ONE_VALUE,
    keptCopyMarker: { args: ([facts]) => [primFields(facts, ['of', 'from', 'nowIso'])], fields: ['of', 'from', 'at'] },
  } satisfies Rows<typeof keptCopy>,

  'main/packages/step-image.ts': {
    inlineImageB64: ONE_STEP,
    inlineImageDataUri: ONE_STEP,
    hasInlineImage: ONE_STEP,
    hasEditedImage: ONE_STEP,
    resolveStepFramePaths: { args: ([document]) => noSkip([frameDocJson(document)]) },
    stepImageSources: { args: ([step, framePath]) => noSkip([stepImageJson(step), prim(framePath)]) },
    imageMimeForPath: ONE_VALUE,
    extForImageMime: ONE_VALUE,
  } satisfies Rows<typeof stepImage>,

  'main/processes/process-format.ts': {
    processSchemaVersion: ONE_VALUE,
    isNewerProcessSchema: ONE_VALUE,
    isProcessFile: ONE_VALUE,
  } satisfies Rows<typeof format>,

  'main/processes/parse-process.ts': {
    parseProcess: {
      ...ONE_VALUE,
      compareThrow: true,
      // The round trip through JSON drops undefined fields, giving the plain shape that an answer
      // carried as JSON would have. The written form is made from the process itself, not from
      // that copy.
      expect: (process) => ({ threw: false, value: JSON.parse(JSON.stringify(process)), written: writtenAs(process) }),
      fields: ['threw', 'value', 'written'],
    },
  } satisfies Rows<typeof parse>,
};
