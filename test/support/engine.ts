// A stand-in for a rules-engine module, loaded by the real loader. It holds no rule: it answers from a book that a test
// has filled, and does as it is told. In a program of its own, OSTREL_ENGINE_TOLD holds what it is told, as JSON.

import { hash } from 'node:crypto';
import { buffer } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';
import yauzl from 'yauzl';

/**
 * A `lie` comes back as a successful value, "decline" as a skip and "fail" as an error reply.
 * "throw" breaks at once, "reject" through a promise, and "late" gives the honest answer after 30
 * ms.
 */
export type Conduct = { lie: unknown } | 'decline' | 'fail' | 'throw' | 'reject' | 'late';

interface Step {
  k: string;
  a?: unknown;
}

interface Scan {
  lineage_id: string;
  current: string | null;
}

/** By rule or operation; "*" stands for all others. */
export const told = new Map<string, Conduct>(Object.entries(JSON.parse(process.env.OSTREL_ENGINE_TOLD ?? '{}')));
/**
 * From the page that `pageOf` writes to the value to answer with. Tests must build their keys with
 * that function.
 */
export const book = new Map<string, unknown>();
/** The steps of the last run of each traced operation, which it then expects of the next. */
export const runs = new Map<string, Step[]>();
export const asked: { name: string; args: unknown[] }[] = [];

/**
 * JSON drops undefined from objects and makes it null in lists, so two different calls could share
 * a page. The replacer keeps them apart: `[undefined]` becomes `["(absent)"]` and `[null]` stays
 * as it is. The order of keys in an object still matters.
 */
export const pageOf = (rule: string, args: unknown[]): string =>
  JSON.stringify([rule, args], (_, value) => (value === undefined ? '(absent)' : value));

function asTold(name: string, args: unknown[], honestly: () => unknown): unknown {
  // Noted before the conduct is looked up, so calls that throw or are declined are listed too.
  asked.push({ name, args });
  // An entry under the call's own name wins over "*".
  const conduct = told.get(name) ?? told.get('*');
  if (conduct === 'throw') throw new Error('the engine broke');
  if (conduct === 'reject') return Promise.reject(new Error('the engine broke'));
  if (conduct === 'decline') return { ok: false, skip: 'not-today' };
  if (conduct === 'fail') return { ok: false, error: 'panic' };
  // Even a rule that otherwise answers directly gives a promise here.
  if (conduct === 'late') return sleep(30).then(honestly);
  // The conduct left over is an object and so truthy, which lets a lie be null, false or
  // undefined.
  return conduct ? { ok: true, value: conduct.lie } : honestly();
}

function answerTo(rule: string, args: unknown[]): unknown {
  // A Next rule is answered from the last run of the Replay rule with the same stem. If there was
  // none, it falls through to the book like other rules.
  const run = rule.endsWith('Next') && runs.get(rule.replace(/Next$/, 'Replay'));
  if (rule.endsWith('Replay')) runs.set(rule, JSON.parse(String(args[1])));
  if (run) {
    // The steps taken so far are counted, not compared. After a run of two steps, an empty list
    // gets the first step, one step gets the second, and two get undefined with `done` true.
    const next = run[JSON.parse(String(args[1])).length];
    return { ok: true, value: { next, done: !next } };
  }
  const page = pageOf(rule, args);
  // `has` instead of a look at the value, so a page that holds false or null is still an answer.
  return book.has(page) ? { ok: true, value: book.get(page) } : { ok: false, error: 'unknown-rule' };
}

export const rulesCall = (rule: string, args: unknown[]) => asTold(rule, args, () => answerTo(rule, args));

/**
 * Told and asked under "#contentSha256", not under the export's name. The digest is a hex string.
 */
export const rulesContentSha256 = (bytes: Uint8Array) =>
  asTold('#contentSha256', [bytes], () => ({ ok: true, value: hash('sha256', bytes) }));

export const rulesInfo = () => ({ name: 'stand-in' });

export const foldReadsAsync = (records: string, scans: string, all: boolean) =>
  asTold('foldReadsAsync', [records, scans, all], async () => {
    // Loaded at the first call, so the program's own fold is not pulled in by merely loading this
    // module.
    const { currentVersionsIn } = await import('./current-versions.ts');
    const currents = currentVersionsIn(records);
    const read: Scan[] = JSON.parse(scans);
    // A lineage that was merged, deleted or is unknown gives undefined, which equals neither an id
    // nor null, so it counts as a difference. Null on both sides agrees.
    const lineages = read.map(({ lineage_id, current }) => ({
      reason: currents.get(lineage_id) === current ? 'agree' : 'current',
    }));
    const agreed = lineages.filter(({ reason }) => reason === 'agree').length;
    // The value is JSON text, as the records and scans that came in. With three scans of which two
    // match, `agreed` is 2 and `total` 3.
    return { ok: true, value: JSON.stringify({ lineages, agreed, total: lineages.length }) };
  });

async function entriesOf(bytes: unknown): Promise<Map<string, Buffer>> {
  // `Object` turns a missing argument into an empty object, which `Buffer.from` refuses. That
  // throw becomes a rejection, which `agreesOn` takes as an unreadable package.
  const zip = await yauzl.fromBufferPromise(Buffer.from(Object(bytes)));
  const entries = new Map<string, Buffer>();
  for await (const entry of zip.eachEntry())
    entries.set(entry.fileName, await buffer(await zip.openReadStreamPromise(entry)));
  return entries;
}

async function agreesOn(kind: string, args: unknown[]): Promise<boolean> {
  const expected = Object(args.at(-1));
  // For "seal" the package is the last argument, for the other kinds the first.
  const entries = await entriesOf(kind === 'seal' ? args.at(-1) : args[0]).catch(() => null);
  // When the package cannot be read, both sides agree if the expected result is an error as well.
  if (!entries) return 'err' in expected;
  const manifest = String(entries.get('manifest.json'));
  // The text must match exactly, with an indent of two spaces and the manifest's own order of
  // keys.
  if (kind === 'read') return JSON.stringify(JSON.parse(manifest), null, 2) === args[1];
  // The manifest is compared as text, but the listed files only by name, not by content.
  if (kind === 'seal') return manifest === args[2] && Object(args[3]).every(([name]: [string]) => entries.has(name));
  const files: [string, Buffer][] = expected[0];
  // One entry is the manifest, so a package of three entries must match two files, byte for byte.
  return files.length === entries.size - 1 && files.every(([name, bytes]) => entries.get(name)?.equals(bytes));
}

/**
 * A mismatch is still `ok: true` with `match` false. The kind is noted as the first argument in
 * `asked`.
 */
export const packageCompareAsync = (kind: string, ...args: unknown[]) =>
  asTold('packageCompareAsync', [kind, ...args], async () => ({
    ok: true,
    match: await agreesOn(kind, args),
    cat: kind,
  }));

/** It reads no documents: a test looks at what it was handed. */
export const importCompareAsync = (...args: unknown[]) =>
  asTold('importCompareAsync', args, () => ({ ok: false, skip: 'unread' }));
