// Saving one letter of, and opening, an SOP with 30 pictures (20 MB), through the requests that a page sends.

import { randomBytes } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import fs from 'node:fs/promises';
import os from 'node:os';
import path from 'node:path';
import { pipeline } from 'node:stream/promises';
import yauzl from 'yauzl';
import { startRoom } from '../test/support/documents-room.ts';
import { writeSop } from '../test/support/sop-package.ts';
import { type Line, median, timed } from './line.ts';

const SOP = Object.freeze({ pictures: 30, bytes: 20 * 2 ** 20 });
const ROUNDS = 15;
const LONGEST_BLOCK_MS = 20;

async function writeAndFlush(file: string, bytes: Buffer): Promise<void> {
  await using handle = await fs.open(file, 'w');
  await handle.writeFile(bytes);
  await handle.sync();
}

async function plainUnzip(file: string, folder: string): Promise<void> {
  await fs.rm(folder, { recursive: true, force: true });
  await fs.mkdir(path.join(folder, 'frames'), { recursive: true });
  const zip = await yauzl.openPromise(file);
  for await (const entry of zip.eachEntry()) {
    await pipeline(await zip.openReadStreamPromise(entry), createWriteStream(path.join(folder, entry.fileName)));
  }
}

async function measureIn(home: string): Promise<Line[]> {
  const file = path.join(home, 'library', 'big.ostrel');
  // Screenshots are compressed already; to a ZIP writer they look like noise.
  const picture = () => randomBytes(Math.round(SOP.bytes / SOP.pictures));
  const steps = Array.from({ length: SOP.pictures }, (_, n) => ({ instruction: `Step ${n}`, picture: picture() }));
  const { id } = await writeSop(file, { steps });
  const bytes = await fs.readFile(file);
  const room = await startRoom({ home });
  let view = await room.open(id);

  async function saveOneLetter(): Promise<void> {
    const reply = await room.save(view, { overview: `${view.overview}x` });
    if (!reply.ok || reply.forked || reply.warning) throw new Error(`The save went wrong: ${JSON.stringify(reply)}`);
  }

  // As in the editor, each save is followed by an open. Taking turns lets a busy machine slow both sides alike.
  const round = async () => ({
    save: await timed(saveOneLetter),
    write: await timed(() => writeAndFlush(path.join(home, 'plain.bin'), bytes)),
    open: await timed(async () => {
      view = await room.open(id);
    }),
    unzip: await timed(() => plainUnzip(file, path.join(home, 'plain'))),
  });
  await round();
  const rounds: Awaited<ReturnType<typeof round>>[] = [];
  while (rounds.length < ROUNDS) rounds.push(await round());

  const ms = (key: keyof (typeof rounds)[number]) => median(rounds.map((one) => one[key].ms));
  // A block of our own shows in every round; a single long one is the system giving the core to somebody else.
  const block = median(rounds.map(({ save, open }) => Math.max(save.blockMs, open.blockMs)));
  return [
    { name: 'save one letter, 30 pictures', ours: ms('save'), limit: ms('write'), against: 'write and flush', aim: 2 },
    { name: 'open 30 pictures', ours: ms('open'), limit: ms('unzip'), against: 'plain unzipping', aim: 1.3 },
    {
      name: 'longest block in a save and an open',
      ours: block,
      limit: LONGEST_BLOCK_MS,
      against: 'what is allowed',
      aim: 1,
    },
  ];
}

export async function measure(): Promise<Line[]> {
  const home = await fs.realpath(await fs.mkdtemp(path.join(os.tmpdir(), 'ostrel-bench-')));
  try {
    return await measureIn(home);
  } finally {
    await fs.rm(home, { recursive: true, force: true });
  }
}
