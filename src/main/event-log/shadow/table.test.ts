// Every row of the table, with real calls of its rule.

import { expect, test } from 'vitest';
import { capabilitiesOf } from '../../../../test/support/capabilities.ts';
import { engine, withEngine } from '../../../../test/support/with-engine.ts';
import { makeRecord } from '../log/record.ts';
import { SPEC } from './table/spec.ts';
import { wrap } from './wrap.ts';

/**
 * The modules differ in their signatures, so the rules are held under one loose type and called by
 * name.
 */
type Rules = Record<string, (...call: unknown[]) => unknown>;

const NOW = '2026-03-01T12:00:00.000Z';
/**
 * The ids count from 0 and the step numbers from 1: steps('Open', 'Drain') gives s0 with number 1
 * and s1 with number 2.
 */
const steps = (...texts: string[]) =>
  texts.map((instruction, at) => ({ id: `s${at}`, step_number: at + 1, instruction }));
/**
 * Together they cover a kept step, a changed one and a new one: s0 stays "Open", s1 turns from
 * "Drain" to "Rinse", and s2 exists only in NEW.
 */
const [OLD, NEW] = [steps('Open', 'Drain'), steps('Open', 'Rinse', 'Close')];
/**
 * Its version_id is the id of TIP, which ties the entry to that version.
 */
const ENTRY = { version: '1.1', date: '2026-03-01', change: 'Mine', version_id: 'a2', edited_by_user: true };
const TIP = {
  id: 'a2',
  version: '1.1',
  title: 'Vat',
  created_at: NOW,
  updated_at: NOW,
  changelog: [ENTRY],
  steps: OLD,
  version_pending: true,
};
/**
 * The extra fields are spread last, so they can replace a default as well as add to it.
 */
const node = (id: string, parent_version_id: string | null, version_seq: number, more = {}) => ({
  id,
  parent_version_id,
  version_seq,
  created_at: NOW,
  version: '1.0',
  title: id,
  path: id,
  isTip: false,
  archived: false,
  ...more,
});
/**
 * Newest first, with a1 as the parent of a2. The cases below that answer with positions count in
 * this order.
 */
const NODES = [node('a2', 'a1', 2), node('a1', null, 1)];
/**
 * Two lineages in one chain: b1 comes from lineage b and hangs on a1 from lineage a. LAYER names b
 * as the one taken in.
 */
const MERGED = [
  node('a1', null, 1, { prior_lineage_id: 'a', lineage_id: 'a' }),
  node('b1', 'a1', 2, { prior_lineage_id: 'b', lineage_id: 'b' }),
];
const LAYER = { consumed_lineage_id: 'b', consumed_title: 'B', consumed_changelog: [ENTRY] };
/**
 * What was seen of TIP when it was opened: docId and updatedAt equal its id and updated_at, so TIP
 * on disk looks untouched.
 */
const SEEN = {
  mtimeMs: 1,
  size: 2,
  docId: 'a2',
  updatedAt: NOW,
  origin: 'save',
  sessionOpened: 'then',
  openedChain: [],
};
/**
 * The same id as TIP with a later time, and with the session "then" that SEEN opened. The time of
 * its sessions equals its updated_at.
 */
const CHAINED = { id: 'a2', updated_at: 'later', edit_sessions: ['then'], edit_sessions_at: 'later' };
const LIBRARY = { id: 'L', mode: 'managed', role: 'editor', linked: false, org: { id: 'o', role: 'member' } };
const RECORD = { type: 'tombstone', device_id: 'dev', lc: 1, subject: { target_kind: 'version', target_id: 'v' } };
const GROUP = { anchor: 1, keptIndex: 1, mode: 'insert', steps: NEW, original_frames: [] };
/**
 * One call with one argument for each value: each('a', 'b') gives [['a'], ['b']].
 */
const each = (...values: unknown[]) => values.map((value) => [value]);
/**
 * The calls for a rule without an entry of its own. They mix plain names with a climbing path, a
 * name reserved on Windows, letters outside ASCII, file extensions, a media type and a schema
 * name.
 */
const NAMES = each('vat', 'vat (2)', '../x', 'con', 'Ünï', 'a.osproc', 'a.jpg', 'image/gif', 'ostrel.process/9');
const STEPS = each({}, { image_data: 'data:image/png;base64,AA' }, { edited_path: 'e.png' }, { instruction: 'x' });
/**
 * The null at the end stands for a caller that has no capabilities to show.
 */
const ROLES = each(capabilitiesOf('reader'), capabilitiesOf('contributor'), capabilitiesOf('owner'), null);
const ONE_VERSION = { tipManifest: TIP, versionId: 'a2', version: '1.1' };
const content = (manifest: object) => ({ manifest, others: [] });

/** The rules that are not named here take one name. */
const callsWith = (rules: Rules): Record<string, unknown[][]> => ({
  isSafeToken: [['abc'], ['abc', { maxLen: 2 }], [{}], [[]]],
  isLexicallyUnder: [
    ['/a/b', '/a'],
    ['/ab', '/a'],
  ],
  safeJoinUnder: [
    ['/a', ['b']],
    ['/a', ['..']],
  ],
  sanitizeFilename: [['Big Vat'], ['Big Vat', 3]],
  openDir: [
    ['/here', 't'],
    ['/there', 't'],
  ],
  versionDir: [['/here', 't', 'v']],
  localDay: each(NOW, 'never'),
  signatureMatches: [
    [SEEN, { mtimeMs: 1, size: 2 }],
    [SEEN, { mtimeMs: 1, size: 3 }],
    [null, null],
  ],
  buildForkFields: each({
    forkId: 'f',
    baseline: SEEN,
    doc: TIP,
    nowIso: NOW,
    keptOf: null,
    keptFrom: 'Ann',
    change: 'c',
  }),
  sealDecision: [true, false].map((canFork) => [
    { verdict: 'diverged', reason: 'r', manifest: TIP },
    { materialized: null, canFork },
  ]),
  ancestryCurrent: each(CHAINED, TIP),
  chainFromOpened: each(CHAINED, TIP),
  nextEditSessions: [
    [['a'], 'b'],
    [['a'], null],
  ],
  overwrittenSave: [
    ...[CHAINED, TIP, { ...TIP, title: 'Another' }].map((disk) => [{ baseline: SEEN, working: TIP, disk }]),
    ...[[], ['old']].map((openedChain) => [
      { baseline: { ...SEEN, openedChain }, working: TIP, disk: { ...CHAINED, edit_sessions: ['?', 'old'] } },
    ]),
  ],
  canFoldFinalizeIntoSave: each(TIP, { ...TIP, parent_version_id: 'a1' }),
  keptCopyMarker: each({ of: 'a', from: 'Ann.local', nowIso: NOW }),
  ...Object.fromEntries(
    [
      'inlineImageB64',
      'inlineImageDataUri',
      'hasInlineImage',
      'hasEditedImage',
      'stepHasRealContent',
      'normalizeFragmentStep',
    ].map((name) => [name, STEPS]),
  ),
  resolveStepFramePaths: each(TIP, { ...TIP, original_frames: [{ step_id: 's1', original_path: 'f.png' }] }),
  stepImageSources: STEPS.map(([step]) => [step, 'f.png']),
  parseProcess: each('{"schema":"ostrel.process/3","id":"p","steps":[{"type":"later"}]}', '{}'),
  capabilitiesFor: [[], [{ library: LIBRARY }], [{ registration: 'elsewhere' }]],
  libraryRoleFor: each(LIBRARY, { ...LIBRARY, org: { role: 'admin' } }),
  libraryEntry: [
    [[LIBRARY], 'l'],
    [[LIBRARY], null],
  ],
  draftStateFrom: each({ opened: TIP, tip: TIP }, { opened: TIP, tip: TIP, forked: true }, { opened: null, tip: null }),
  ...Object.fromEntries(
    [
      'mayForkVisible',
      'mayWriteDerivedCache',
      'mayPropose',
      'checkLibraryMove',
      'checkLibraryCreateElsewhere',
      'reviewScope',
    ].map((name) => [name, ROLES]),
  ),
  draftBindingHolds: ['p', 'q'].map((file) => [{ state: 'draft', path: 'p' }, file]),
  ownerKeysFor: each({ userId: 'u' }, { userId: 'u', salt: 's' }),
  holdsNewSops: each({ see: 'own', land: true, send: false }, null),
  hasDivergedFromParent: [
    [OLD, NEW],
    [OLD, OLD],
  ],
  generateStructuralChangelog: [
    [OLD, NEW],
    [OLD, NEW, { oldTitle: 'a', newTitle: 'b' }],
  ],
  describeStructuralChange: [NEW, OLD].map((after) => [rules.diffSteps?.(OLD, after)]),
  renderChangeAnchorText: [NEW, OLD].map((after) => [rules.buildChangeSet?.(rules.diffSteps?.(OLD, after)), OLD, NEW]),
  updateChangelogText: each({ ...ONE_VERSION, change: 'New' }),
  attachGeneratedBeside: each({ ...ONE_VERSION, generated: 'Made' }),
  isUserNote: each(ENTRY, { ...ENTRY, change: ' ' }, undefined),
  finalizeVersion: each({ tipManifest: TIP }, { tipManifest: {} }),
  finalizedEntryText: [
    [ENTRY, 'Made'],
    [{ ...ENTRY, version_kind: 'revert' }, 'Made'],
  ],
  buildVersionedManifestFields: each({
    tipManifest: TIP,
    newId: 'a3',
    changeText: 'c',
    versionLabel: '1.2',
    versionKind: 'incremental',
    nowIso: NOW,
    priorHistory: [],
  }),
  buildVersionCommitChangeText: [
    ['scratch', '2.0'],
    ['existing', '2.0'],
  ],
  buildRevertChangeText: each(TIP, {}),
  isUnconsumedNewVersion: [TIP, { ...TIP, title: 'New' }, { ...TIP, tags: ['new'] }].map((tip) => [
    content(tip),
    content(TIP),
  ]),
  resolveCurrent: each(NODES, [], [...NODES, node('a3', 'a1', 2, { kept_copy: true })]),
  bumpVersion: [
    ['1.1', 'replacement'],
    [1.5, null],
  ],
  orderLineage: [[NODES], []],
  healDisplayVersions: each(NODES.toReversed()),
  attachChangelogToNodes: [[NODES, [ENTRY]]],
  composeHistoryNodes: [[NODES, [{ ...ENTRY, version_id: 'a0', user: 'Bo' }]]],
  edgesOf: [1, 0].map((seq) => [NODES, ({ id }: { id: string }) => ({ version_id: id, parent_version_id: null, seq })]),
  normalizeMergeLayers: [
    [{ merge_layers: [{}, LAYER] }, MERGED, 'a'],
    [{}, MERGED, 'a'],
  ],
  planMergeRenumber: [
    [
      MERGED,
      new Map([
        ['a1', '1.0'],
        ['b1', '1.0'],
      ]),
    ],
  ],
  interleaveLineages: [[MERGED, 'a']],
  planUnmergeLayer: ['B', 'C'].map((consumed_title) => [MERGED, [{ ...LAYER, consumed_title }], 'a']),
  buildMergedChangelog: each({
    keeperChangelog: TIP.changelog,
    otherChangelog: [],
    tipManifest: TIP,
    otherTitle: 'B',
    renumbered: [],
  }),
  rebuildMergedChangelogFromParts: each({
    keeperOrigin: [],
    survivingLayers: [LAYER],
    keeperTipNode: TIP,
    versionById: new Map([['a2', '2.0']]),
  }),
  mergeSteps: [[TIP, { steps: NEW }, { mode: 'insert', index: 1 }]],
  partitionFragmentByAnchor: each({ fragment: { steps: NEW }, stepAnchors: [1, undefined, null] }),
  orderGroupsForSplice: [[[GROUP], [0]]],
  keptIndexFor: [
    [2, [0]],
    [null, [0]],
  ],
  resolveAnchorsByKey: [[['k'], { k: 2 }]],
  spliceGroups: [[TIP, [GROUP], {}]],
  placeIndexInGroup: [[['k'], [1], ['k'], 1]],
  beforeFramesOf: each({ beforeFrames: ['k'], files: [] }, null),
  canonicalJson: each({ b: 1, a: undefined, c: [undefined] }),
  normalizeEdges: each([{ version_id: 'v', seq: 1 }], null),
  makeRecord: each(RECORD, { ...RECORD, lc: -1 }),
  parseRecord: [
    ['', JSON.stringify(makeRecord(RECORD).body)],
    ['', '['],
  ],
  fold: each([
    {
      hash: 'ab',
      lc: 1,
      type: 'version',
      device_id: 'd',
      subject: { lineage_id: 'a', version_id: 'v', parent_version_id: null },
    },
  ]),
  statePath: [
    ['/here', '/library'],
    ['/there', '/library'],
  ],
  logPath: [['/here', '/library']],
  sha256: each(Uint8Array.of(1, 2)),
});

/**
 * These rules put fresh ids into their results and their arguments. What the first run books under
 * the old ids is not met again under new ones, so the deciding run counts no match for them.
 */
const MINTING = ['mergeSteps', 'normalizeFragmentStep', 'spliceGroups'];
/**
 * The modules are loaded once, so all runs wrap the same functions.
 */
const OWN = await Promise.all(
  Object.keys(SPEC).map(
    async (file): Promise<[string, Rules]> => [file, await import(/* @vite-ignore */ `../../../${file}`)],
  ),
);

/** Each rule's results, with a throw as its message and without the ids that it has minted. */
function callEveryRule(): Map<string, string> {
  // Wrapped anew in each run, so a run that follows withEngine does not reuse wrappers made before
  // it.
  const modules = OWN.map(([file, own]) => [file, wrap(file, own)] as const);
  // The wrapped rules are also passed in, because some calls need another rule's result:
  // describeStructuralChange is given what diffSteps returns.
  const calls = callsWith(Object.assign({}, ...modules.map(([, rules]) => rules)));
  const results = new Map<string, string>();
  for (const [file, rules] of modules) {
    // Only rows with args are called. A row without them hands nothing to the engine.
    for (const [name] of Object.entries(SPEC[file] ?? {}).filter(([, row]) => 'args' in row)) {
      const outcomes = (calls[name] ?? NAMES).map((call) => {
        try {
          return rules[name]?.(...call);
        } catch (error) {
          // The message becomes part of the outcome, so a rule that throws something else than
          // before shows up as a difference.
          return String(error);
        }
      });
      // Removes 36 characters of hex digits and dashes in front of a closing quote, which is the
      // shape of a UUID. Without this, two runs of a minting rule could never be equal.
      results.set(name, JSON.stringify(outcomes).replace(/[0-9a-f-]{36}"/g, '"'));
    }
  }
  return results;
}

/**
 * The rule is written after the spread row, so a row without a rule of its own gets its name. The
 * two can differ: openDir is answered under workingDirName.
 */
const ROWS = Object.values(SPEC).flatMap((rows) =>
  Object.entries(rows).flatMap(([name, row]) => ('args' in row ? { name, ...row, rule: row.rule ?? name } : [])),
);
/**
 * Taken while the module loads, before a test here has called withEngine. The tests below measure
 * their results against it.
 */
const UNSHADOWED = callEveryRule();

test('what a row hands over is plain and enough to tell the answer, and comparing changes no result', () => {
  const faults: string[] = [];
  // An answer that matches no real result makes the comparisons fail on purpose, so that
  // onMismatch gets to see the arguments and the program's own result.
  engine.told.set('*', { lie: 'nonsense' });
  const first = withEngine({
    onMismatch(rule, args, expected) {
      const page = engine.pageOf(rule, args);
      // Arguments that are plain data give the same page after structuredClone. One that loses
      // something in the copy gives another page, and one that cannot be copied throws.
      const isPlain = engine.pageOf(rule, structuredClone(args)) === page;
      // The same arguments must not lead to two different results. If they do, the row keeps back
      // something on which the answer depends.
      const isOneAnswer = !engine.book.has(page) || JSON.stringify(engine.book.get(page)) === JSON.stringify(expected);
      if (!isPlain || !isOneAnswer) faults.push(page);
      engine.book.set(page, structuredClone(expected));
    },
  });
  expect(callEveryRule()).toEqual(UNSHADOWED);
  expect([faults, first.status().errors]).toEqual([[], 0]);
  // A row without a single mismatch was never compared, so an empty list shows that the calls
  // above reach all rows.
  expect(ROWS.filter(({ rule }) => !first.status().rules[rule]?.mismatched)).toEqual([]);

  // With the lie gone, the engine is left with the book that the first half has filled.
  engine.told.clear();
  // Now the engine may decide, and the results must still be those of the program alone.
  const second = withEngine({ decide: true });
  expect(callEveryRule()).toEqual(UNSHADOWED);
  expect(second.status()).toMatchObject({ mismatched: 0, errors: 0 });
  // The list follows the order of the table, so MINTING has to be kept in that order too.
  expect(ROWS.filter(({ rule }) => !second.status().rules[rule]?.matched).map(({ rule }) => rule)).toEqual(MINTING);
});

test.each(['../elsewhere', ''])(
  'an engine that answers "%s" to all decides only rows whose result is the answer itself',
  (lie) => {
    engine.told.set('*', { lie });
    withEngine({ decide: true, decideOff: ['localDay'] });
    // The names whose results stay the same although the engine lied, which means that its answer
    // was not taken over.
    const kept = [...callEveryRule()]
      .filter(([name, results]) => UNSHADOWED.get(name) === results)
      .map(([name]) => name);
    // Sorted, so the list must stay alphabetical. localDay is here because decideOff takes it out
    // of deciding; a new row that does not adopt a bare text has to be added.
    expect(kept.sort()).toEqual([
      'fold',
      'libraryEntry',
      'localDay',
      'logPath',
      'makeRecord',
      'normalizeMergeLayers',
      'openDir',
      'orderLineage',
      'parseProcess',
      'resolveCurrent',
      'signatureMatches',
      'statePath',
      'versionDir',
    ]);
  },
);

// Each case has the rule that is answered, the function that is called, its arguments, the
// engine's answer and the expected result. Nodes and entries are answered by position: [0, 1]
// picks NODES as they stand, while [0, 2] points past the two nodes, so the function's own order,
// oldest first, is returned. For signatureMatches the answer true is not adopted. The code units
// 0xd800 and 65 become a lone surrogate followed by "A".
test.each([
  ['workingDirName', 'openDir', ['/area', 't'], 'other', '/area/_open/other'],
  ['rootKey', 'logPath', ['/state', '/library'], 'key', '/state/key.jsonl'],
  ['libraryEntry', 'libraryEntry', [[LIBRARY], 'none'], 0, LIBRARY],
  ['orderLineage', 'orderLineage', [NODES], [0, 1], NODES],
  ['orderLineage', 'orderLineage', [NODES], [0, 2], NODES.toReversed()],
  [
    'resolveCurrent',
    'resolveCurrent',
    [NODES],
    { tip: 1, leaves: [1], contenders: [], altVersionExists: true },
    { tip: NODES[1], leaves: [NODES[1]], contenders: [], altVersionExists: true },
  ],
  ['makeRecord', 'makeRecord', [RECORD], { threw: true }, new Error('The record was refused.')],
  ['signatureMatches', 'signatureMatches', [SEEN, { mtimeMs: 9, size: 9 }], true, false],
  ['deriveStem', 'deriveStem', ['x'], { '\u0000u16': [0xd800, 65] }, '\ud800A'],
])('an answer to %s is turned into a result of the caller’s kind (%#)', async (rule, name, call, lie, result) => {
  engine.told.set(rule, { lie });
  withEngine({ decide: true });
  // Merged into one object, so a function is found by its name without knowing its file.
  const rules: Rules = Object.assign({}, ...OWN.map(([file, own]) => wrap(file, own)));
  // Promise.try turns a direct throw into a rejection, and the catch turns that into a value. A
  // thrown error can so be compared in the same way as a returned result.
  expect(await Promise.try(() => rules[name]?.(...call)).catch((error: unknown) => error)).toEqual(result);
});
