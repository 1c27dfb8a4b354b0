/*
 * Checks that a process file survives being read and written, in memory and on disk. Most cases
 * build a JSON text, parse it, serialize the record again and compare the two. Files in our own
 * format may come back tidied, while those of a newer release have to come back unchanged. Further
 * tests cover the size limits, links, and what the probe says of files that are missing, late or
 * not fully there.
 */
import { mkdirSync, readdirSync, readFileSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import * as fc from 'fast-check';
import { describe, expect, test } from 'vitest';
import { hastyClock } from '../../../test/support/fake-clock.ts';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import { parseProcess } from './parse-process.ts';
import { detectProcessFileState, readProcessFile, writeProcessFile } from './process-file.ts';
import { createProcess, isNewerProcessSchema, makeStep, makeTextStep } from './process-format.ts';
import { PROCESS_READ_ONLY_MESSAGE, serializeProcessForWrite } from './serialize-process.ts';

const MIB = 2 ** 20;
const NEWER = { schema: 'ostrel.process/4' };
/**
 * Fields passed in come last, so they can replace the schema or the id.
 */
const fileText = (fields: object = {}) => JSON.stringify({ schema: 'ostrel.process/3', id: 'p', ...fields });
/**
 * A full round trip without a disk: what comes out is what a save with no edit would write.
 */
const rewritten = (text: string) => JSON.parse(serializeProcessForWrite(parseProcess(text)));

// Leading zeros alone don't make a version newer, as “03” shows. A version that is empty, no
// number, or as long as “0000001” is treated as newer.
test.each(Object.entries({ '3': false, '2': false, '03': false, '4': true, x: true, '': true, '0000001': true }))(
  'the version %j is newer: %s',
  (version, newer) => expect(isNewerProcessSchema(`ostrel.process/${version}`)).toBe(newer),
);

test.each([
  ['[]', 'Not a process: expected a JSON object'],
  [fileText({ schema: 'ostrel.process' }), 'Not a process: missing ostrel.process schema tag'],
  [fileText({ id: 'a/b' }), 'Not a process: missing or invalid id'],
])('%s is not a process', (text, message) => expect(() => parseProcess(text)).toThrow(message));

describe('odd values', () => {
  // In turn: an SOP step with no type, a number for a title and a mark of ours, an empty note, an
  // empty note with an unknown field, an SOP with an invalid lineage, an unknown kind, and no
  // object at all.
  const steps = [
    { ref_lineage_id: 'L', title_snapshot: 5, _unsupported: true },
    { type: 'text' },
    { type: 'text', colour: 'red' },
    { type: 'sop', ref_lineage_id: '..' },
    { type: 'video', title: 'Clip' },
    null,
  ];
  const history = ['lost', { kind: 'renamed', changes: ['a', 1] }];

  test('in our own format give way to defaults; unknown kinds stay', () => {
    const text = fileText({ steps, history, intro: {}, _readOnly: 'too-many-steps' });
    const blank = { title_snapshot: '', version_snapshot: '', added_at: '' };
    // The empty note is gone, but the one with a colour stays, because its unknown field would be
    // lost with it. The last two steps come back exactly as they were.
    const kept = [
      { type: 'sop', ref_lineage_id: 'L', ...blank },
      { type: 'text', text_title: '', text_body: '', added_at: '', colour: 'red' },
      { type: 'sop', ref_lineage_id: null, ...blank },
      ...steps.slice(4),
    ];
    const { intro, _readOnly, ...written } = rewritten(text);
    expect([intro, _readOnly, written.steps]).toEqual([null, undefined, kept]);
    expect(written.history).toEqual([{ at: '', author: '', kind: 'edited', changes: ['a'] }]);
    // structuredClone leaves out symbol keys, so the raw value that each placeholder carries
    // doesn't have to be spelled out here.
    expect(structuredClone(parseProcess(text).steps.slice(3))).toEqual([
      { type: 'video', title: 'Clip', _unsupported: true, _unsupportedIndex: 0 },
      { type: '', _unsupported: true, _unsupportedIndex: 1 },
    ]);
  });

  test('in a newer file are written back as they were', () => {
    // The note with a colour is left out. It is understood and changed in nothing, so it would be
    // written with its missing fields filled in and not equal its source.
    const text = fileText({ ...NEWER, steps: steps.toSpliced(2, 1), history });
    const written = rewritten(text);
    expect(parseProcess(text)._newerFormat).toBe(true);
    expect([written.schema, written.steps, written.history]).toEqual([NEWER.schema, steps.toSpliced(2, 1), history]);
  });
});

// Builds random newer files, changes only the title and expects the same text otherwise. Comparing
// texts and not objects is what makes a changed order of fields fail.
test('editing the title of any newer file changes nothing else, not even the order', async () => {
  const text = fc.string();
  const anything = fc.jsonValue({ maxDepth: 2 });
  // The fixed names are ones that plain objects treat specially. The x before the others keeps
  // them from matching a known field, and from looking like an integer, which JavaScript would
  // move to the front.
  const unknownName = fc.oneof(
    fc.constantFrom('__proto__', 'constructor', 'toJSON'),
    text.map((name) => `x${name}`),
  );
  // Object.fromEntries creates “__proto__” as an ordinary field, where an assignment would set the
  // prototype instead.
  const withUnknown = (known: Record<string, fc.Arbitrary<unknown>>) =>
    fc
      .tuple(fc.record(known), fc.array(fc.tuple(unknownName, anything), { maxLength: 3 }))
      .map(([own, unknown]) => Object.fromEntries([...Object.entries(own), ...unknown]));
  // Four times in five the value is of the usual kind, so many steps are understood while enough
  // others are odd.
  const mostly = (usual: fc.Arbitrary<unknown>) =>
    fc.oneof({ arbitrary: usual, weight: 4 }, { arbitrary: anything, weight: 1 });
  const field = mostly(text);
  const step = fc.oneof(
    withUnknown({
      type: mostly(fc.constant('sop')),
      ref_lineage_id: mostly(fc.uuid()),
      title_snapshot: field,
      version_snapshot: field,
      added_at: field,
    }),
    withUnknown({ type: fc.constant('text'), text_title: field, text_body: field, added_at: field }),
    anything,
  );
  const entry = withUnknown({
    at: field,
    author: field,
    kind: mostly(fc.constant('created')),
    changes: fc.array(field),
  });
  // The text fields at the top always hold strings, and an intro has at least one character in its
  // heading, as an empty one would be read as null.
  const file = withUnknown({
    schema: fc.constant(NEWER.schema),
    id: fc.uuid(),
    title: text,
    intro: fc.option(withUnknown({ heading: fc.string({ minLength: 1 }), body: text })),
    department: text,
    steps: fc.array(step),
    created_at: text,
    updated_at: text,
    author: text,
    history: fc.array(fc.oneof(entry, text, fc.constant(null))),
  });

  const property = fc.property(file, text, (original, title) => {
    // The spread also copies symbol keys, so the edited record still carries its unknown fields.
    const edited = { ...parseProcess(JSON.stringify(original)), title };
    expect(serializeProcessForWrite(edited)).toBe(`${JSON.stringify({ ...original, title }, null, 2)}\n`);
  });
  await fc.assert(property, { numRuns: 300 });
});

describe('limits', () => {
  // One field more than the 1000 that are read from an object.
  const wide = Object.fromEntries(Array.from({ length: 1001 }, (_, at) => [`k${at}`, 0]));

  // The first case goes past two limits at once and expects the one that is met first, the steps.
  test.each([
    [
      { steps: Array(5001).fill({}), ...wide },
      { _readOnly: 'too-many-steps', _tooManySteps: true, _stepCount: 5001 },
    ],
    [{ history: Array(20_001).fill({}) }, { _readOnly: 'too-many-history-entries' }],
    [{ steps: [wide] }, { _readOnly: 'too-many-fields' }],
    [{ intro: wide }, { _readOnly: 'too-many-fields' }],
  ])('a file that was not read whole is never written (%#)', async (fields, marks) => {
    const folder = tempFolder();
    const process = parseProcess(fileText(fields));
    expect(process).toMatchObject(marks);
    // The record is copied and edited, as an update would do, and the marks still stop the write.
    // The empty folder shows that no temporary file is left behind either.
    const reply = await writeProcessFile(path.join(folder, 'plan.osproc'), { ...process, title: 'Edited' });
    expect([reply, readdirSync(folder)]).toMatchObject([{ ok: false, error: PROCESS_READ_ONLY_MESSAGE }, []]);
  });

  // The bodies alone come to 5000 × 3250 = 16,250,000 characters, which leaves about 527,000 up to
  // 16 MiB. That is enough for the bare JSON but not for indentation. Two parts after the split
  // mean one line and its closing line break.
  test('a text that only fits without indentation is written so', () => {
    const steps = Array(5000).fill(makeTextStep({ text_body: 'x'.repeat(3250) }));
    expect(serializeProcessForWrite(createProcess({ steps })).split('\n')).toHaveLength(2);
  });

  // The code depends on where the bulk lies. A huge unknown field, which nobody can shorten here,
  // is unsaveable. A huge title is too large, even with a small unknown field beside it.
  test.each([
    ['PROCESS_UNSAVEABLE', { unknown: 'x'.repeat(16 * MIB) }],
    ['PROCESS_TOO_LARGE', { title: 'x'.repeat(16 * MIB), unknown: 1 }],
  ])('too much text fails as %s', (code, fields) => {
    expect(() => rewritten(fileText(fields))).toThrow(expect.objectContaining({ code }));
  });
});

describe('on disk', () => {
  test('a new process comes back as it was written, but never through a link', async () => {
    const folder = tempFolder();
    const [file, link] = [path.join(folder, 'plan.osproc'), path.join(folder, 'link.osproc')];
    const steps = [makeStep({ lineage_id: 'L', title: 'Größe' }), makeTextStep({})];
    const process = createProcess({ title: 'Plan', author: 'Ann', steps });
    // The link is made while its target doesn't exist yet. By the time something is written
    // through it, the plan is there and would be at risk.
    symlinkSync(file, link);

    expect(await writeProcessFile(file, process)).toEqual({ ok: true });
    expect(await writeProcessFile(link, createProcess({}))).toMatchObject({
      error: 'A file with that name is a symlink.',
    });
    expect(await readProcessFile(file)).toEqual({ ok: true, process });
    // The note with neither title nor text is not among the steps on disk.
    expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({ steps: [steps[0]], history: [{ kind: 'created' }] });
  });

  // Each row gives the reason, whether the content is there, whether it may still be arriving, and
  // how the file is prepared. Exactly 16 MiB is still ready and one byte more is malformed, as is
  // a text that starts with a byte order mark.
  test.each<[string, boolean, boolean, (file: string, later: (work: () => void) => void) => void]>([
    ['ready', true, false, (file, later) => later(() => writeFileSync(file, fileText()))],
    ['ready', true, false, (file) => writeFileSync(file, fileText().padEnd(16 * MIB))],
    ['malformed', true, false, (file) => writeFileSync(file, fileText().padEnd(16 * MIB + 1))],
    ['malformed', true, false, (file) => writeFileSync(file, `\ufeff${fileText()}`)],
    ['missing', false, false, () => {}],
    ['not-a-file', false, false, (file) => mkdirSync(file)],
    ['empty', false, true, (file) => writeFileSync(file, '')],
    [
      'dataless',
      false,
      true,
      (file) => {
        // Stretching an empty file gives it a size of 50,000 bytes although no content was ever
        // written to it.
        writeFileSync(file, '');
        truncateSync(file, 50_000);
      },
    ],
  ])('the probe says %s (%#)', async (reason, materialized, syncing, prepare) => {
    const file = path.join(tempFolder(), 'plan.osproc');
    const clock = hastyClock();
    // Only the first row uses the delay: its file appears 100 ms after the start, so the probe has
    // to wait for it and not report it missing at once.
    prepare(file, (work) => clock.after(100, work));
    const state = await detectProcessFileState(file, { clock, platform: 'darwin' });
    expect(state).toMatchObject({ reason, materialized, syncing });
    // A malformed file has its content on disk, yet reading it must fail. Only “ready” promises a
    // process.
    expect((await readProcessFile(file)).ok).toBe(reason === 'ready');
  });
});
