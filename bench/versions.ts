// Committing a large SOP, reading and merging long histories, and looking for drift in a large library.

import { randomBytes } from 'node:crypto';
import fs from 'node:fs/promises';
import os from 'node:os';
import path from 'node:path';
import { versionsSegments } from '../src/main/storage/library-store.ts';
import type { Reply } from '../src/shared/reply.ts';
import { startRoom } from '../test/support/documents-room.ts';
import { writeSop } from '../test/support/sop-package.ts';
import { type Line, median, medianMs, timed } from './line.ts';
import { fillLibrary } from './support/filled-library.ts';

const MB = 2 ** 20;
/**
 * An odd number, so the middle round is one that was really measured.
 */
const ROUNDS = 9;
const LONGEST_BLOCK_MS = 20;
const HISTORY = Object.freeze({ versions: 50, megabytes: 5 });

/** Screenshots are compressed already; to a ZIP writer they look like noise. */
const pictured = (megabytes: number) =>
  Array.from({ length: megabytes * 2 }, (_, n) => ({ instruction: `Step ${n}`, picture: randomBytes(MB / 2) }));

/**
 * Turns a refusal into an exception, so that a call that failed early can't be counted as a fast
 * one.
 */
function done<Good>(reply: Reply<Good>): Good {
  if (!reply.ok) throw new Error(reply.error);
  return reply;
}

/**
 * Without the sync, the time could end while the data is still in the system's memory. The handle
 * is closed even if writing fails.
 */
async function flushedCopy(from: string, to: string): Promise<void> {
  await using handle = await fs.open(to, 'w');
  await handle.writeFile(await fs.readFile(from));
  await handle.sync();
}

async function committing(home: string): Promise<Line[]> {
  const file = path.join(home, 'library', 'big.ostrel');
  // pictured makes two pictures of half a megabyte for each megabyte, so this SOP has 60 steps.
  let { id: token } = await writeSop(file, { steps: pictured(30) });
  const room = await startRoom({ home });
  // Each commit answers the id that the next one has to name, so token is replaced every time and
  // commits can't overlap.
  async function commit(): Promise<void> {
    token = done(
      await room.ask('document-commit-version', { token, version_kind: 'incremental', origin: 'existing' }),
    ).id;
  }
  const rounds = [];
  for (let round = 0; round < ROUNDS; round++) {
    // Commits and copies take turns, so a slow spell of the machine falls on both sides. In each
    // round one copy goes to a new name and one to "over", which exists from the second round on;
    // the second starts when the first has ended, so the limit is the sum of both.
    const copy = (name: string) => flushedCopy(file, path.join(home, name));
    rounds.push({ ours: await timed(commit), limit: await timed(() => copy(`${round}`).then(() => copy('over'))) });
  }
  const [ours, limit] = [median(rounds.map((one) => one.ours.ms)), median(rounds.map((one) => one.limit.ms))];
  const block = median(rounds.map((one) => one.ours.blockMs));
  return [
    { name: 'commit 30 MB', ours, limit, against: 'two flushed copies', aim: 1.8 },
    { name: 'longest block in a commit', ours: block, limit: LONGEST_BLOCK_MS, against: 'what is allowed', aim: 1 },
  ];
}

/** Answers its files, the visible one last. */
async function writeLineage(root: string, name: string): Promise<string[]> {
  // The pictures are made once and put into all 50 files. Only the ids, the places in the lineage
  // and the dates differ.
  const steps = pictured(HISTORY.megabytes);
  const files: string[] = [];
  for (let seq = 1; seq <= HISTORY.versions; seq++) {
    const id = `${name}-${seq}`;
    // Only the last version lies directly in the library; the earlier ones go into the lineage's
    // versions folder.
    const file = path.join(root, ...(seq < HISTORY.versions ? versionsSegments(name) : []), `${id}.ostrel`);
    // The versions form an unbroken chain: the first has no parent, and one-2 names one-1.
    const place = { lineage_id: name, version_seq: seq, parent_version_id: seq > 1 ? `${name}-${seq - 1}` : null };
    // 1e9 milliseconds are about eleven and a half days, so the dates rise in the same order as
    // the versions.
    await writeSop(file, { id, ...place, version: `1.${seq}`, created_at: new Date(seq * 1e9).toISOString(), steps });
    files.push(file);
  }
  return files;
}

async function longHistories(home: string): Promise<Line[]> {
  const files = await writeLineage(path.join(home, 'library'), 'one');
  await writeLineage(path.join(home, 'library'), 'two');
  const room = await startRoom({ home });
  const [keeperId, otherId] = [`one-${HISTORY.versions}`, `two-${HISTORY.versions}`];
  const ours = await medianMs(ROUNDS, async () => done(await room.ask('lineage-history', keeperId)));
  // Reads the same 50 files that the history is asked about, one after another. The second lineage
  // is there for the merge alone.
  const limit = await medianMs(ROUNDS, async () => {
    for (const file of files) await room.packages.readManifest(file);
  });

  // A package that is held whole shows as a read of its size.
  const probe = await fs.open(files[0] ?? '');
  // File handles share one prototype, so replacing read there catches reads by any module in this
  // process. The probe is opened only to get at it.
  const handles = Object.getPrototypeOf(probe);
  await probe.close();
  const { read } = handles;
  let largest = 0;
  // A plain function, because this must be the handle that was called. What counts is the size of
  // the buffer handed in, even when fewer bytes are read into it.
  handles.read = function (this: unknown, buffer: Buffer, ...rest: unknown[]) {
    largest = Math.max(largest, buffer.byteLength);
    return read.call(this, buffer, ...rest);
  };
  // The original read is put back whether the merge succeeds or not; otherwise the next
  // measurement would run through the counting one.
  done(await room.ask('lineage-merge', { keeperId, otherId }).finally(() => Object.assign(handles, { read })));
  return [
    { name: 'history of 50 versions', ours, limit, against: 'a loop of readManifest', aim: 1.5 },
    {
      name: 'largest buffer in merging two of them',
      ours: largest / MB,
      limit: HISTORY.megabytes,
      unit: 'MB',
      against: 'one package',
      aim: 0.9,
    },
  ];
}

async function drift(home: string): Promise<Line[]> {
  await fillLibrary(path.join(home, 'library'), 2000, 1000);
  const room = await startRoom({ home });
  // getLibrary is handed over without its object, so it has to work without this.
  const limit = await medianMs(ROUNDS, room.library.getLibrary);
  const ours = await medianMs(ROUNDS, () => room.versions.drift.sweep('bench'));
  return [{ name: 'drift detection, 2,000 SOPs', ours, limit, against: 'a repeated listing', aim: 2 }];
}

export async function measure(): Promise<Line[]> {
  const lines: Line[] = [];
  // Each subject has a home of its own, removed before the next begins, also after a failure.
  // Resolving links gives all paths one spelling; on macOS the temporary folder is reached through
  // a link.
  for (const subject of [committing, longHistories, drift]) {
    const home = await fs.realpath(await fs.mkdtemp(path.join(os.tmpdir(), 'ostrel-bench-')));
    lines.push(...(await subject(home).finally(() => fs.rm(home, { recursive: true, force: true }))));
  }
  return lines;
}
