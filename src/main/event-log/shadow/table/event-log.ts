// The rules of the event log itself.

import { fieldsOf, textOr } from '../../../../shared/plain.ts';
import type * as canonical from '../../../kit/canonical-json.ts';
import type * as backfill from '../../backfill/backfill.ts';
import type * as reports from '../../check/report-file.ts';
import type * as content from '../../content/content-store.ts';
import type * as clock from '../../log/device-clock.ts';
import type * as folding from '../../log/fold.ts';
import type * as record from '../../log/record.ts';
import { isPrim, jsonOf, noSkip, pathContext } from '../projections.ts';
import { CONTENT_HASH_RULE, NO_ADOPT, type Rows, SKIP, Throw } from '../row.ts';
import { lastPartOnly } from './names.ts';

/** The fold makes a text of each of these. */
const STRINGIFIED = [
  'device_id',
  'app_version',
  'parent_version_id',
  'folder',
  'stem',
  'keeper_lineage',
  'consumed_lineage',
  'merge_record',
  'target_id',
];

/**
 * Hands over the first argument without any projection and drops the others. It suits rules whose
 * whole input is that one value.
 */
const AS_IT_IS = { args: ([value]: [unknown]) => [value] };

/**
 * Built on lastPartOnly, so a file '/data/k1.json' is compared as 'k1', and an adopted 'k1' gets
 * its folder and ending back.
 */
const rootKey = (ending: string) => ({
  ...lastPartOnly('rootKey', ending),
  // The first argument of the path rule is passed over. The root goes with the path context, since
  // how a path reads depends on more than its text.
  args: ([, root]: [string, string]) => [root, pathContext()],
});

/**
 * The hash has to be lower-case hex, and the type and each subject field that the fold makes into
 * text have to be primitives. One record that fails makes the fold row skip the whole call, as the
 * state depends on all records together.
 */
function foldsPlainly(given: unknown): boolean {
  const { hash, type, subject } = fieldsOf(given);
  return /^[0-9a-f]*$/.test(textOr(hash)) && isPrim(type) && STRINGIFIED.every((key) => isPrim(fieldsOf(subject)[key]));
}

/**
 * Maps are spread into lists because JSON would write a Map as an empty object. Current, leaves
 * and pending are named by id, since the versions list already holds the nodes in full. A lineage
 * without a current version gives null.
 */
function foldStateProj({ lineages, devices, folders, maxLc, dropped }: folding.FoldState) {
  const projected = [...lineages.values()].map((lineage) => ({
    ...lineage,
    versions: [...lineage.versions.values()],
    current: lineage.current?.id ?? null,
    leaves: lineage.leaves.map(({ id }) => id),
    pending: lineage.pending.map(({ id }) => id),
  }));
  return { lineages: projected, devices: [...devices], folders: [...folders], maxLc, dropped };
}

/**
 * The engine reports a refusal as data, and here it becomes a Throw again. A value is adopted only
 * if threw is exactly false and the value is truthy; an answer such as { threw: false, value: null
 * } gives NO_ADOPT.
 */
function adoptRecord(answer: unknown): unknown {
  const { threw, value } = fieldsOf(answer);
  if (threw === true) return new Throw('The record was refused.');
  return threw === false && value ? value : NO_ADOPT;
}

export const EVENT_LOG = {
  'main/kit/canonical-json.ts': { canonicalJson: AS_IT_IS } satisfies Rows<typeof canonical>,

  'main/event-log/log/record.ts': {
    hashRecord: AS_IT_IS,
    normalizeEdges: AS_IT_IS,
    makeRecord: {
      ...AS_IT_IS,
      compareThrow: true,
      // Wraps a record that was made in the shape adoptRecord reads, so success and refusal can be
      // told apart by the same two fields.
      expect: (value) => ({ threw: false, value }),
      adopt: adoptRecord,
      fields: ['threw', 'value'],
    },
    parseRecord: { args: ([name, text]) => [name, text], fields: ['ok', 'reason', 'record'] },
  } satisfies Rows<typeof record>,

  'main/event-log/log/fold.ts': {
    fold: {
      args: ([records]) => (records.every(foldsPlainly) ? noSkip([jsonOf(records)]) : SKIP),
      expect: foldStateProj,
      fields: ['lineages', 'devices', 'folders', 'maxLc', 'dropped'],
    },
  } satisfies Rows<typeof folding>,

  'main/event-log/log/device-clock.ts': { statePath: rootKey('.json') } satisfies Rows<typeof clock>,
  'main/event-log/backfill/backfill.ts': { statePath: rootKey('.json') } satisfies Rows<typeof backfill>,
  'main/event-log/check/report-file.ts': { logPath: rootKey('.jsonl') } satisfies Rows<typeof reports>,

  'main/event-log/content/content-store.ts': {
    sha256: { ...AS_IT_IS, rule: CONTENT_HASH_RULE },
  } satisfies Rows<typeof content>,
};
