import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { startRoom, textsIn } from '../../../../test/support/documents-room.ts';
import { fakeClock } from '../../../../test/support/fake-clock.ts';
import { loggedComputer } from '../../../../test/support/logged-library.ts';
import { makeDocx, makePdf, paragraph, plainPixels } from '../../../../test/support/office-files.ts';
import { pngPicture, writeSop } from '../../../../test/support/sop-package.ts';
import { tempFolder } from '../../../../test/support/temp-folder.ts';
import { engine, withEngine } from '../../../../test/support/with-engine.ts';
import { createHelpers } from '../../../desktop/helpers/helpers.ts';
import { extractImport } from '../../authoring/readers/import-sandbox.ts';
import * as ids from '../../packages/ids.ts';
import { createPackages } from '../../packages/packages.ts';
import { classify, same } from './difference.ts';
import { wrap } from './wrap.ts';

/**
 * Wrapped once for the whole file, before any test has started a shadow. The path is the one below
 * src/, by which the table finds a module's rows.
 */
const { deriveStem, isValidDocId } = wrap('main/packages/ids.ts', ids);
const times = (count: number, work: () => unknown) => Array.from({ length: count }, work);

// The order of keys makes no difference, but 0 and -0 do: in the fourth row from the top `a`
// agrees and `b` is named. In the last, `c` is not among the fields given to `classify`, so only
// the general word `object` is left.
test.each([
  [false, true, 'own-false'],
  [{}, null, 'type:object-vs-null'],
  ['é', 'ab', 'str-length-unicode'],
  [[1], [2], 'array-content'],
  [{ a: 1, b: 0 }, { b: -0, a: 1 }, 'field:b'],
  [{ c: undefined }, {}, 'object'],
])('%j and %j differ as %s', (expected, answer, category) => {
  expect([same(expected, answer), classify(expected, answer, ['a', 'b'])]).toEqual([false, category]);
});

// The salt is stored in the log's folder, so a second shadow on the same folder hashes equal
// arguments alike. The limits are kept in memory and start afresh with it.
test('a mismatch is logged as a hash that holds over a restart, ten times an hour', async () => {
  const clock = fakeClock();
  engine.told.set('*', { lie: 'The vat’s secret' });
  const shadow = withEngine({ clock });
  // Two more than one rule may log in an hour; the last two are counted but leave no line.
  times(12, () => deriveStem('Secret title'));
  // Brings a new hour and with it a new count for the rule, so the next mismatch is written again.
  await clock.advance(3_600_000);
  deriveStem('Another title');
  withEngine({ clock, logDir: shadow.logDir });
  deriveStem('Secret title');
  const lines = shadow.mismatches().map((line) => JSON.parse(line));
  // The whole line is compared, so neither the title nor the engine's answer can have slipped in.
  // The time is cut to the hour.
  expect(lines[0]).toEqual({
    t: '2026-03-05T12:00Z',
    rule: 'deriveStem',
    cat: 'str-length-unicode',
    h: expect.stringMatching(/^[0-9a-f]{16}$/),
  });
  // Ten lines for the first title, one for the other title in the next hour, and one for the first
  // title again after the restart: twelve in all, with only the eleventh hash different.
  expect(lines.map(({ h }) => h === lines[0].h)).toEqual([...times(10, () => true), false, true]);
});

test('comparing keeps to its budget, and deciding has none', async () => {
  const clock = fakeClock();
  // `deriveStem` is taken out of deciding and is merely compared, while `isValidDocId` is decided.
  // That is why the same lack in the engine is booked as `skipped` for one and as `fellBack` for
  // the other.
  const shadow = withEngine({ clock, budget: true, decide: true, decideOff: ['deriveStem'] });
  times(501, () => [deriveStem('a'), isValidDocId('a')]);
  await clock.advance(5);
  times(2, () => deriveStem('a'));
  // The 503 calls of `deriveStem` split into 501 skipped and 2 over budget. The decided rule is
  // never refused for want of time.
  expect(shadow.status().rules).toMatchObject({
    deriveStem: { overBudget: 2, skipped: { 'engine-lacks-rule': 501 } },
    isValidDocId: { overBudget: 0, fellBack: { 'engine-lacks-rule': 501 } },
  });
});

// 52 calls are two more than the limit of 50 errors. Declining is a skip and leaves the engine on
// for all 52. Failing switches it off at the 50th, and the two calls left fall back with
// `engine-off`.
test.each([
  ['decline', { on: true, errors: 0, rules: { deriveStem: { fellBack: { declined: 52 } } } }],
  ['fail', { on: false, errors: 50, rules: { deriveStem: { fellBack: { 'engine-error': 50, 'engine-off': 2 } } } }],
  ['throw', { on: false, errors: 50, rules: { deriveStem: { errors: { internal: 50 } } } }],
] as const)('with an engine that does nothing but %s, the program’s results stand', (conduct, status) => {
  engine.told.set('*', conduct);
  const shadow = withEngine({ decide: true });
  // A set of one value shows that all 52 calls gave the program's result, before and after the
  // engine was switched off.
  expect(new Set(times(52, () => deriveStem('A vat')))).toEqual(new Set(['a_vat']));
  expect(shadow.status()).toMatchObject(status);
});

// The module is loaded only at the first question, so `deriveStem` has to be called before the
// status can show the failure. `decide` reads false although it was asked for, because the status
// joins it with `on`.
test('a module that is no engine turns the comparisons off', () => {
  const addonPath = path.join(tempFolder({ 'other.cjs': 'exports.rulesCall = () => {};' }), 'other.cjs');
  const shadow = withEngine({ addonPath, decide: true });
  expect(deriveStem('A vat')).toBe('a_vat');
  expect(shadow.status()).toMatchObject({ on: false, decide: false, loaded: false, loadFailed: 'load-failed' });
});

// The engine can make a save more careful, never less. Its `unchanged` does not let a save
// overwrite what somebody else wrote, and its `diverged` sends an otherwise plain save to a second
// file. With `benign` the one file is overwritten as usual.
test.each([
  { name: 'a changed package stays', changed: true, lie: 'unchanged', files: [['theirs'], ['mine']] },
  { name: 'a doubted save goes beside', changed: false, lie: 'diverged', files: [['first'], ['mine']] },
  { name: 'two verdicts that seal agree enough', changed: false, lie: 'benign', files: [['mine']] },
])('the save guard with a second opinion: $name', async ({ changed, lie, files }) => {
  engine.told.set('classifySave', { lie: { verdict: lie } });
  const room = await startRoom({ home: tempFolder(), shadow: withEngine({ decide: true }) });
  const file = path.join(room.root, 'vat.ostrel');
  await writeSop(file, { id: 'vat', steps: ['first'] });
  const view = await room.open('vat');
  // Written after the view was opened, so the save below starts from an older state than the one
  // on disk.
  if (changed) await writeSop(file, { id: 'vat', steps: ['theirs'], updated_at: '2026-02-02T00:00:00.000Z' });
  await room.save(view, { steps: [{ id: 'step-1', instruction: 'mine' }] });
  expect(Object.values(await textsIn(room.root))).toEqual(files);
});

// A refusal by the program stands with its own code, though the engine refuses nothing. Where the
// program would allow the deletion, a differing engine stops it as `undecided`, but only when it
// decides; otherwise the difference is just counted.
test.each([
  ['reader', 'writeVerdict', true, { code: 'delete' }],
  ['editor', 'writeVerdict', true, { code: 'undecided' }],
  ['editor', 'writeRoute', true, { code: 'undecided' }],
  ['editor', 'writeVerdict', false, { ok: true }],
] as const)(
  'the write guard for a %s, when the engine differs on %s and decides is %s',
  async (role, rule, decide, reply) => {
    engine.told.set(rule, { lie: { refused: null, route: 'elsewhere' } });
    const shadow = withEngine({ decide });
    const room = await startRoom({ home: tempFolder(), role, shadow });
    await writeSop(path.join(room.root, 'vat.ostrel'), { id: 'vat' });
    expect(await room.ask('document-delete', 'vat')).toMatchObject(reply);
    // Each case counts one mismatch, whoever prevails. The document reaches the trash only in the
    // last case.
    expect([shadow.status().mismatched, room.trashed.length]).toEqual([1, decide ? 0 : 1]);
  },
);

test('reads, opens and seals are compared after the fact, one at a time and within their bucket', async () => {
  const shadow = withEngine({ clock: fakeClock(), budget: true });
  const packages = shadow.packages.shadowed(createPackages());
  const folder = tempFolder();
  const [file = '', wd = '', copy = ''] = ['a.ostrel', 'wd', 'b.ostrel'].map((name) => path.join(folder, name));
  await writeSop(file, { steps: [{ picture: pngPicture() }] });
  // A failed read is expected here, so its error is dropped. Draining after each call matters: a
  // comparison still in flight would make the lane pass over the next one.
  const settled = (work: Promise<unknown>) => work.catch(() => {}).then(shadow.packages.drain);
  await settled(packages.openPackage(file, wd));
  await settled(packages.sealPackage(wd, 'a', copy, { expect: 'absent', allowedRoots: [wd] }));
  // A zip keeps its directory at the end, so the first 60 bytes alone make a file whose end record
  // cannot be found.
  writeFileSync(copy, readFileSync(copy).subarray(0, 60));
  await settled(packages.readManifest(copy));
  // The last argument is the program's own outcome, for a failure its category, which the engine
  // is to match.
  expect(engine.asked.at(-1)?.args.at(-1)).toEqual({ err: 'zip-no-end' });

  engine.told.set('*', 'reject');
  await settled(packages.readManifest(file));
  engine.told.set('*', 'late');
  // Two reads at once while the engine answers late: the lane takes one comparison at a time.
  await settled(Promise.all([packages.readManifest(file), packages.readManifest(file)]));
  engine.told.clear();
  for (let count = 0; count < 25; count++) await settled(packages.readManifest(file));
  // The 29 reads of a manifest give 20 answers, 19 matched and one rejected. Nobody advances the
  // clock, so the bucket is not refilled. A rejection is an error and no mismatch.
  expect(shadow.status()).toMatchObject({
    mismatched: 0,
    rules: {
      'package.open': { matched: 1 },
      'package.seal': { matched: 1 },
      'package.readManifest': { matched: 19, errors: { rejected: 1 } },
    },
  });
});

test('an import hands over the Word file itself, and of a PDF what the reader met', async () => {
  const { imports } = withEngine();
  const sandbox = { helpers: createHelpers(), log() {}, onlooker: imports };
  const word = await makeDocx(paragraph('Open'));
  await extractImport(word, 'a.docx', sandbox);
  const { images } = await extractImport(
    makePdf([{ lines: ['Close'], pictures: [plainPixels(4, 2, [1, 2, 3])] }]),
    'a.pdf',
    sandbox,
  );
  await imports.drain();
  // The questions stand in the order of the two imports; the drain above makes sure that both were
  // put.
  const [docx = [], pdf = []] = engine.asked.map(({ args }) => args);
  expect(docx).toEqual(['docx', word, expect.any(String), { text: 'Open', skipped: 0, images: [] }]);
  const picture = { x: 0, p: 1, m: { d: true, w: 4, h: 2 }, e: { d: [4, 2], n: images[0]?.size } };
  // For the PDF the second argument is JSON text about its pages, where for Word it was the file's
  // bytes.
  expect(JSON.parse(String(pdf[1]))).toMatchObject({ pages: [{ t: expect.arrayContaining(['Close']), o: [picture] }] });
  expect(pdf[2]).toMatchObject({ images: [[1, images[0]?.size]] });
});

test('each sweep has the engine fold the log, and reads three more histories for it', async () => {
  const shadow = withEngine();
  // `reads` is declared only below. That works because the callback first runs in a sweep, when it
  // has its value; a call before that would throw.
  const ann = await loggedComputer({ compareReads: (records) => reads.compareListing(records), isShared: () => true });
  const reads = shadow.foldReads({
    index: ann.library.index,
    store: ann.versions.store,
    records: ann.eventLog.records,
  });
  for (const id of 'abcd') await ann.documents.writeNew({ id, title: id, steps: [] });
  // Put into the folder directly, not through `documents` like the other four, which makes five
  // for the sweep to list.
  await writeSop(path.join(ann.root, 'e.ostrel'), { id: 'e' });
  const deepOnes = async () => {
    await ann.sweep();
    const scans: { lineage_id: string; versions?: [] }[] = JSON.parse(
      String(engine.asked.findLast(({ name }) => name === 'foldReadsAsync')?.args[1]),
    );
    // Gives the positions of the scans that carry versions, that is, whose histories were read for
    // this question.
    return scans.flatMap(({ versions }, at) => (versions ? at : []));
  };
  // The awaits run one after the other, so these are two sweeps in turn. Position 0 has its
  // versions both times; 1 and 2 join it in the first sweep, 3 and 4 in the second, so two sweeps
  // cover all five.
  expect([await deepOnes(), await deepOnes()]).toEqual([
    [0, 1, 2],
    [0, 3, 4],
  ]);
  expect(ann.lines).toContain('[engine] test: reads 4/5 agree');

  engine.told.set('foldReadsAsync', { lie: 'no JSON' });
  reads.historyRead({ lineageId: 'a', current: 'a', nodes: [], tipPath: '' });
  await reads.drain();
  // Four of five agree in each of two sweeps: 8 matched and 2 mismatched. An answer that cannot be
  // parsed is an error and leaves the mismatches alone.
  expect(shadow.status().rules).toMatchObject({
    'foldReads.listing': { matched: 8, mismatched: 2 },
    'foldReads.history': { errors: { 'bad-json': 1 } },
  });
});
