// Reading a screenshot and large photos, covering many, asking how a large session stands, and the memory of a large download.

import { createHash } from 'node:crypto';
import { once } from 'node:events';
import fs from 'node:fs/promises';
import { createServer } from 'node:http';
import os from 'node:os';
import path from 'node:path';
import { Readable } from 'node:stream';
import sharp from 'sharp';
import { createHelpers } from '../src/desktop/helpers/helpers.ts';
import { sideBySide } from '../src/main/kit/side-by-side.ts';
import { createModels } from '../src/main/models/models.ts';
import { blurStill } from '../src/main/privacy/hatch.ts';
import { createStepBlur, type StepBlurDeps } from '../src/main/privacy/session/session.ts';
import { defaultThreads } from '../src/main/text-reading/ppocr/client.ts';
import { bundledModels, createPpOcr } from '../src/main/text-reading/ppocr/ppocr.ts';
import { createOcr } from '../src/main/text-reading/reader.ts';
import { systemClock as clock } from '../src/shared/clock.ts';
import { fieldsOf } from '../src/shared/plain.ts';
import type { TextLine } from '../src/shared/reading.ts';
import { type Line, median, medianMs } from './line.ts';

/**
 * Each served chunk has this many bytes and the peak is divided by it, so the memory figures count
 * units of 1,048,576 bytes.
 */
const MB = 2 ** 20;
const PHOTOS = 12;

/** Forty lines, of which only the first follows `change`. */
function screenshot(no: number, change = 0): Promise<Buffer> {
  const lines = Array.from({ length: 40 }, (_, at) => {
    // The number differs from line to line and from picture to picture. Picture 3 starts with
    // Order 2931; with a `change` of 5 that becomes 2936, while the other 39 lines stay as they
    // were.
    const words = `Order ${no * 977 + at + (at === 0 ? change : 0)} of supplier ${at} was received`;
    return `<text x="${60 + (at % 2) * 800}" y="${60 + (at >> 1) * 42}">${words}</text>`;
  });
  const svg = `<svg width="1600" height="900" font-family="sans-serif" font-size="16">${lines.join('')}</svg>`;
  // The SVG draws no background of its own, so without flattening the text would stand on
  // transparent pixels.
  return sharp(Buffer.from(svg)).flatten({ background: '#fafafa' }).png().toBuffer();
}

async function reading(folder: string): Promise<Line[]> {
  const reader = await createPpOcr(await bundledModels(), defaultThreads());
  async function read(no: number, change?: number) {
    const file = path.join(folder, 'screen.png');
    await fs.writeFile(file, await screenshot(no, change));
    // The reader keeps a running total of its inference time, so the share of one read is the
    // difference between the totals after and before it.
    const [began, before] = [performance.now(), reader.stats.inferenceMs];
    const { reuse } = await reader.read(file);
    return { ms: performance.now() - began, inferenceMs: reader.stats.inferenceMs - before, reuse };
  }
  // The result is dropped, which keeps the extra cost of a first run out of the medians.
  await read(0);
  const runs = [await read(1), await read(2), await read(3)];
  // This has to follow the read of picture 3: it shows the same picture but for the first line,
  // and its counts of reused crops end up in the name of the result.
  const { reuse } = await read(3, 5);
  await reader.close();
  // The two medians are taken separately, so they may come from different runs.
  const [ours, limit] = [median(runs.map(({ ms }) => ms)), median(runs.map(({ inferenceMs }) => inferenceMs))];
  const name = `reading 1600 × 900 (then ${reuse?.reused} of ${reuse?.crops} cached)`;
  return [{ name, ours, limit, against: 'its inference runs', aim: 1.5 }];
}

async function baking(): Promise<Line[]> {
  // All thirty entries are the same Buffer, so the work must not write into its input.
  const pictures = Array<Buffer>(30).fill(await screenshot(1));
  // Both kinds of work go through the same helper with the same settings, so that only the work
  // itself can make a difference.
  const each = (work: (png: Buffer) => Promise<Buffer>) => medianMs(3, () => sideBySide(pictures, 2, work));
  const limit = await each((png) => sharp(png).png().toBuffer());
  const ours = await each((png) =>
    blurStill(png, [
      [60, 40, 300, 30],
      [860, 400, 300, 30],
    ]),
  );
  return [{ name: 'baking 30 covers', ours, limit, against: 'decoding and encoding them', aim: 1.3 }];
}

/** Over pictures that are clean. */
const startSession = (scratchDir: string, readPhoto: StepBlurDeps['readPhoto']) =>
  createStepBlur({ scratchDir, readPhoto, normalise: async (bytes) => bytes, retryMs: [], clock, log() {} });

async function asking(scratchDir: string): Promise<Line[]> {
  // The picture shrinks to 320 × 180, which still holds the boxes below: they end at x 99 and y
  // 160.
  const png = await sharp(await screenshot(1))
    .resize(320)
    .toBuffer();
  // The lines say name 0, name 10 and so on up to name 390. Of the fifty texts added below, name 0
  // to name 49, five equal a line: 0, 10, 20, 30 and 40.
  const lines = Array.from(
    { length: 40 },
    (_, at): TextLine => ({ text: `name ${at * 10}`, box: [9, at * 4, 90, 4], words: [] }),
  );
  // Each photo gets the same ready-made lines, so no text recognition runs here.
  const session = startSession(scratchDir, async () => ({ lines, clarity: { clear: true } }));
  await session.setPhotos(
    Array.from({ length: 200 }, (_, at) => ({ key: `s${at}`, name: `s${at}`, load: async () => png })),
  );
  for (let at = 0; at < 50; at++) session.addText(`name ${at}`);
  // The timing starts only once all photos count as read; before that the state could still change
  // between two replies.
  while (!session.allRead()) await clock.sleep(10);
  // Taken once and sent again and again, it costs only the JSON. What `session.view` takes beyond
  // that is the price of putting the state together.
  const fixed = session.view();
  // A reply crosses to the page as JSON.
  const answer = (reply: () => unknown) => medianMs(200, () => JSON.parse(JSON.stringify(reply())));
  const [limit, ours] = [await answer(() => fixed), await answer(session.view)];
  return [{ name: 'the state of 200 photos and 50 blurs', ours, limit, against: 'a fixed reply', aim: 2 }];
}

/** Of 12 megapixels, cleaned already, with thirty lines of text. */
async function photo(no: number): Promise<Buffer> {
  // Filling stretches the width 2.5 times and the height 3.33 times. The default fit of sharp
  // would keep the proportions and crop the sides, and text with them.
  return sharp(await screenshot(no))
    .resize(4000, 3000, { fit: 'fill' })
    .jpeg()
    .toBuffer();
}

async function editing(scratchDir: string): Promise<Line[]> {
  const own = { helpers: createHelpers(), modelFolder: async () => null, programFolders: [] };
  const reader = createOcr({ ...own, platform: process.platform, clock, log() {} });
  // The keys 0 to 11 serve as picture numbers, so no two photos carry the same text.
  const photos = await sideBySide([...Array(PHOTOS).keys()], 2, photo);
  async function readAll(): Promise<number> {
    // Every round opens a new session, but on the same reader and scratch folder. What the second
    // round saves must come from something that outlives a session.
    const session = startSession(scratchDir, async (file) => (await reader.read([file]))[0]);
    const start = performance.now();
    await session.setPhotos(photos.map((bytes, at) => ({ key: `s${at}`, name: `s${at}`, load: async () => bytes })));
    while (!session.allRead()) await clock.sleep(10);
    // A photo that was given up would make the time look shorter than it is, so it fails the
    // bench.
    if (session.unread().length > 0) throw new Error('A photo was not read.');
    return performance.now() - start;
  }
  // The array awaits its entries in order, so the second round begins when the first has ended.
  const [first, again] = [await readAll(), await readAll()];
  reader.close();
  return [
    {
      name: `${PHOTOS} photos, until Done need not wait`,
      ours: first,
      limit: 10_000,
      against: 'typing a name',
      aim: 1,
    },
    { name: 'the same photos at the next Edit', ours: again, limit: first, against: 'the first time', aim: 0.1 },
  ];
}

async function downloading(folder: string): Promise<Line[]> {
  async function peakMb(megabytes: number): Promise<number> {
    // The array repeats one Buffer of 1 MB. Server and download share this process, and 300
    // separate chunks would count as memory of the download.
    const chunks = Array<Buffer>(megabytes).fill(Buffer.alloc(MB, 7));
    const sha256 = chunks.reduce((hash, chunk) => hash.update(chunk), createHash('sha256')).digest('hex');
    const server = createServer((_, response) => Readable.from(chunks).pipe(response)).listen(0, '127.0.0.1');
    // Port 0 lets the system choose a free port, and `server.address()` knows it only after this
    // event.
    await once(server, 'listening');
    const files = [{ name: 'weights', source: 'weights', sha256 }];
    const models = createModels({
      shippedDir: folder,
      ownDir: folder,
      fetch,
      clock,
      log() {},
      rows: [{ folder: `m${megabytes}`, title: 'model', bytes: megabytes * MB, unasked: false, files }],
      hub: `http://127.0.0.1:${fieldsOf(server.address()).port}`,
    });
    let peak = 0;
    const answer = await models.waitFor(`m${megabytes}`, {
      onProgress() {
        // Memory is sampled at each progress report, so a peak between two reports goes unseen.
        peak = Math.max(peak, process.memoryUsage.rss());
      },
    });
    // `fetch` may keep its connection open for reuse, which would hold the server open. This comes
    // before the check of the answer, so a failed download closes the server too.
    server.close().closeAllConnections();
    if (!answer.ok) throw new Error(answer.error);
    return peak / MB;
  }
  // The small download goes first. Memory that a process has taken often stays with it, so the
  // large one would raise the figure it is compared with.
  const [limit, ours] = [await peakMb(80), await peakMb(300)];
  return [{ name: 'memory during a download of 300 MB', ours, limit, against: 'one of 80 MB', unit: 'MB', aim: 1.3 }];
}

export async function measure(): Promise<Line[]> {
  const folder = await fs.mkdtemp(path.join(os.tmpdir(), 'ostrel-bench-'));
  try {
    const lines: Line[] = [];
    // The subjects run one after another, so none slows another down. The download comes first
    // because its figure is the memory of the whole process, which would include what the others
    // leave behind.
    for (const subject of [downloading, asking, baking, reading, editing]) lines.push(...(await subject(folder)));
    return lines;
  } finally {
    await fs.rm(folder, { recursive: true, force: true });
  }
}
