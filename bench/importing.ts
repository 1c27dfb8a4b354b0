// Reading a long Word file and a long PDF, and adding one note by hand to an SOP with 30 pictures.

import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import fs from 'node:fs/promises';
import os from 'node:os';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';
import v8 from 'node:v8';
import { runInNewContext } from 'node:vm';
import { createHelpers } from '../src/desktop/helpers/helpers.ts';
import { readUpload } from '../src/main/authoring/readers/read-upload.ts';
import { addAuthoring } from '../test/support/authoring-wing.ts';
import { startRoom } from '../test/support/documents-room.ts';
import { drawing, makeDocx, makePdf, paragraph } from '../test/support/office-files.ts';
import { pngPicture, writeSop } from '../test/support/sop-package.ts';
import { type Line, median, timed } from './line.ts';

/**
 * Times three jobs, each beside a plainer one that runs in the same rounds, and turns the medians
 * into lines of the bench. The long files are built in memory before any clock starts. One
 * temporary home then holds them, the compile cache and the library, and `measure` removes it at
 * the end. Memory comes last, measured around ten more readings of the Word file.
 */
const BARE_READER = path.join(import.meta.dirname, 'support', 'bare-reader.mjs');
/**
 * The rounds that count: `compare` runs one more before them.
 */
const ROUNDS = 5;
const LONGEST_BLOCK_MS = 20;
const LINES_PER_PAGE = 40;

const times = <T>(count: number, make: (at: number) => T) => Array.from({ length: count }, (_, at) => make(at));
const lineOf = (at: number) => `Turn valve ${at} to the left until the gauge above it has come to rest.`;
/**
 * The helpers are created anew for each reading, so creating them is part of its time.
 */
const read = (name: string, bytes: Buffer) => readUpload(bytes, name, { helpers: createHelpers(), log() {} });

function longDocx(): Promise<Buffer> {
  // Screenshots are compressed already; to a ZIP writer they look like noise.
  const pictures = times(50, (at) => [`p${at}`, Buffer.concat([pngPicture(), randomBytes(200_000)])] as const);
  // 200 pages of 40 lines make 8,000 paragraphs, and each 160th carries a picture: paragraph 0
  // takes p0, paragraph 7,840 takes p49, so all 50 are used once.
  const body = times(200 * LINES_PER_PAGE, (at) => paragraph(lineOf(at), at % 160 ? '' : drawing(`p${at / 160}`)));
  return makeDocx(body.join(''), { pictures: Object.fromEntries(pictures) });
}

function longPdf(): Buffer {
  // The 3,001 random bytes repeat until 2,520,000 are filled. A row of pixels takes 3,600, so the
  // pattern is shifted by 599 bytes from one row to the next.
  const picture = () => ({ width: 1200, height: 700, pixels: Buffer.alloc(1200 * 700 * 3, randomBytes(3001)) });
  // Pages with an odd index get a picture, which makes 50 on 100 pages.
  return makePdf(times(100, (at) => ({ lines: times(LINES_PER_PAGE, lineOf), pictures: at % 2 ? [picture()] : [] })));
}

/** In turns, so that a busy machine slows both sides alike. */
async function compare(ours: () => Promise<unknown>, limit: () => Promise<unknown>) {
  const rounds = [];
  // `<=` gives six rounds. Our side has finished before the limit starts, so the two never share
  // the processor with each other.
  while (rounds.length <= ROUNDS) rounds.push({ ours: await timed(ours), limit: await timed(limit) });
  // The first round pays for loading code and filling caches, so it is left out.
  const warm = rounds.slice(1);
  const ms = (side: 'ours' | 'limit') => median(warm.map((round) => round[side].ms));
  return { ours: ms('ours'), limit: ms('limit'), blockMs: median(warm.map((round) => round.ours.blockMs)) };
}

async function compareReading(home: string, name: string, bytes: Buffer) {
  const file = path.join(home, name);
  // The bare process is given a path and our side the bytes. Writing them here keeps this work out
  // of both times.
  await fs.writeFile(file, bytes);
  // Our helpers keep their compiled code too.
  const env = { ...process.env, NODE_COMPILE_CACHE: path.join(home, 'compiled') };
  // The limit includes starting a whole Node process. `execFile` rejects when that process fails,
  // so a broken reader ends the bench instead of passing as a quick one.
  return compare(
    () => read(name, bytes),
    () => promisify(execFile)(process.execPath, [BARE_READER, file], { env }),
  );
}

async function compareAdding(home: string) {
  const steps = times(30, (at) => ({ instruction: lineOf(at), picture: randomBytes(700_000) }));
  const { id } = await writeSop(path.join(home, 'library', 'big.ostrel'), { steps });
  const room = await startRoom({ home });
  addAuthoring(room, { messages: { create: room.set.model } });
  const source = { kind: 'manual' as const, sequence: [{ kind: 'note' as const, text: 'One more' }] };
  async function addNote(): Promise<void> {
    const reply = await room.ask('document-merge-content', { targetId: id, source });
    // A refusal comes back as a value. Without this throw it would be timed as a very fast merge.
    if (!reply.ok) throw new Error(reply.error);
  }
  return compare(addNote, async () => room.save(await room.open(id), { overview: 'x' }));
}

async function heldMb(): Promise<number> {
  // Until its process has closed, the last reading is still held.
  await sleep(500);
  // The flag reaches contexts made after it is set, which is why `gc` is fetched from a new one.
  v8.setFlagsFromString('--expose-gc');
  for (let round = 0; round < 2; round++) runInNewContext('gc')();
  const { heapUsed, external } = process.memoryUsage();
  return (heapUsed + external) / 2 ** 20;
}

async function measureIn(home: string): Promise<Line[]> {
  const word = await longDocx();
  const docx = await compareReading(home, 'long.docx', word);
  const pdf = await compareReading(home, 'long.pdf', longPdf());
  const note = await compareAdding(home);
  // The comparisons have warmed everything up by now, and `word` is held in both readings, so the
  // difference is what ten imports leave behind.
  const before = await heldMb();
  for (let round = 0; round < 10; round++) await read('long.docx', word);
  const block = { ours: Math.max(docx.blockMs, pdf.blockMs, note.blockMs), limit: LONGEST_BLOCK_MS };
  return [
    { name: 'read a Word file of 200 pages, 50 pictures', ...docx, against: 'a bare process', aim: 1.5 },
    { name: 'read a PDF of 100 pages, 50 pictures', ...pdf, against: 'a bare process', aim: 1.3 },
    { name: 'add a note to 30 pictures', ...note, against: 'open and save one letter', aim: 1.5 },
    { name: 'longest block in these', ...block, against: 'what is allowed', aim: 1 },
    {
      name: 'memory after ten imports',
      ours: await heldMb(),
      limit: before,
      against: 'before them',
      unit: 'MB',
      aim: 1.1,
    },
  ];
}

export async function measure(): Promise<Line[]> {
  const home = await fs.realpath(await fs.mkdtemp(path.join(os.tmpdir(), 'ostrel-bench-')));
  try {
    // Without `await` here the `finally` would remove the folder while the work still runs in it.
    return await measureIn(home);
  } finally {
    await fs.rm(home, { recursive: true, force: true });
  }
}
