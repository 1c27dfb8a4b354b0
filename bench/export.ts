// Exports of 30 screenshots through the real print browser: the pictures, the PDF, the main process's pauses, and memory.

import fs from 'node:fs/promises';
import path from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import sharp from 'sharp';
import { createExports } from '../src/main/export/export.ts';
import { PRINT_SCHEME } from '../src/main/export/print-pdf.ts';
import { createPackages } from '../src/main/packages/packages.ts';
import { createFrameCache } from '../src/main/pictures/frame-cache.ts';
import { createSandboxDecoder } from '../src/main/pictures/sandbox-decoder.ts';
import { APP_SCHEME } from '../src/main/shell/pages/app-scheme.ts';
import { systemClock } from '../src/shared/clock.ts';
import { type ExportFormat, FORMATS } from '../src/shared/export.ts';
import type { Mark } from '../src/shared/marks.ts';
import { type Rig, startRig } from '../test/desktop/rig.ts';
import { openWindow } from '../test/desktop/site.ts';
import { writeSop } from '../test/support/sop-package.ts';
import { type Line, medianMs } from './line.ts';

const SCREENSHOT = path.join(import.meta.dirname, '../src/pages/screens/account/sample/portal-list.png');
/**
 * The same two marks go on every step of the guide and on the single picture that is framed, so
 * both timings include the drawing.
 */
const MARKS: Mark[] = [
  { type: 'arrow', x1: 20, y1: 50, x2: 40, y2: 30 },
  { type: 'text', x: 10, y: 60, text: 'Press Save', color: 'red' },
];

/**
 * Decoding and encoding is the least that any change to a picture costs, so it serves as the limit
 * for framing and as part of the limit for the PDF.
 */
const recode = (picture: Buffer) => sharp(picture).png().toBuffer();
const notNeeded = () => Promise.reject(new Error('The bench does not need this.'));

/**
 * Writes one guide with a step for each picture and sets up the real export code around it,
 * answering whatever would need a user or the rest of the program.
 */
async function exportsOf({ desktop, home }: Rig, pictures: Buffer[]) {
  const file = path.join(home, 'guide.ostrel');
  await writeSop(file, {
    steps: pictures.map((picture) => ({ instruction: 'Press Save.', picture, annotations: MARKS })),
  });
  const decode = createSandboxDecoder({ desktop, clock: systemClock });
  const exports = createExports({
    ...createFrameCache({ dir: path.join(home, 'cache'), decode, progress() {}, print() {} }),
    desktop: {
      ...desktop,
      prompts: { ...desktop.prompts, saveFile: async (_, { suggested }) => path.join(home, path.basename(suggested)) },
    },
    documents: {
      // Whatever is asked for, the answer is the one guide, so the slug in `exportAs` does not
      // choose anything.
      resolveEditable: async () => file,
      hydratePathIfPlaceholder: async () => ({ ok: true, hydrated: false }),
    },
    library: { index: { currentIdForStaleToken: () => null } },
    packages: createPackages(),
    versions: { locateVersion: notNeeded },
    translate: notNeeded,
    workingDir: path.join(home, 'working'),
    preferences: () => ({}),
    guardedHandle() {},
    log(line) {
      // A line in the log fails the bench, so an export that ran into something worth logging is
      // not timed as if all were well.
      throw new Error(line);
    },
  });
  const owner = await openWindow(desktop);
  async function exportAs(format: ExportFormat): Promise<string> {
    const reply = await exports.exportSop(format, { slug: 'guide' }, owner);
    // Turns a refusal into an error; otherwise a quick failure would pass for a fast export.
    if (!reply.ok) throw new Error(reply.error);
    return reply.path;
  }
  return { ...exports, exportAs };
}

async function longestBlockMs(work: () => Promise<unknown>): Promise<number> {
  // Samples the event loop every millisecond. The histogram counts in nanoseconds, so a `max` of
  // 50,000,000 becomes 50 ms.
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  await work();
  delay.disable();
  return delay.max / 1e6;
}

async function megabytesAfter(rounds: number, work: () => Promise<unknown>): Promise<number> {
  // The rounds run one after another, so the figure shows what they leave behind and not what many
  // exports need at once.
  for (let round = 0; round < rounds; round++) await work();
  return process.memoryUsage.rss() / 2 ** 20;
}

async function linesOf(rig: Rig): Promise<Line[]> {
  // The hue turns by 10 degrees a picture, from 0 to 290. That stays below a full turn, so no two
  // of the thirty get the same colours.
  const shot = (at: number) =>
    sharp(SCREENSHOT)
      .resize(1920, 1200, { fit: 'fill' })
      .modulate({ hue: 10 * at })
      .png()
      .toBuffer();
  const pictures = await Promise.all(Array.from({ length: 30 }, (_, at) => shot(at)));
  const first = await shot(0);
  const { exportAs, workshop, printPdf } = await exportsOf(rig, pictures);
  // The HTML export is made once, before the timing, and gives the limit of the PDF the same page
  // to print.
  const page = new Uint8Array(await fs.readFile(await exportAs('html')));

  const lines: Line[] = [
    {
      name: 'framing and marking a screenshot',
      ours: await medianMs(9, () => workshop.run('framePicture', first, null, MARKS, 'en')),
      limit: await medianMs(9, () => recode(first)),
      against: 'decoding and encoding it',
      aim: 2,
    },
    {
      name: 'a PDF of 30 steps',
      ours: await medianMs(3, () => exportAs('pdf')),
      limit: await medianMs(3, async () => {
        // Picture after picture, then the printing: the parts of a PDF export that cannot be left
        // out, without the marking or the building of the page.
        for (const picture of pictures) await recode(picture);
        // The signal is there because `printPdf` takes one; nothing here aborts it.
        await printPdf(page, new AbortController().signal);
      }),
      against: 'recoding its pictures and printing the page',
      aim: 1.5,
    },
  ];
  // Every format gets its own monitor and a single export, so a long pause can be traced to the
  // format that caused it.
  for (const format of FORMATS) {
    const ours = await longestBlockMs(() => exportAs(format));
    lines.push({
      name: `longest block in an export as ${format}`,
      ours,
      limit: 50,
      against: 'what is allowed',
      aim: 1,
    });
  }
  // Two exports come before the baseline, so memory taken once at the start does not count as
  // growth. The twenty that follow must come after it.
  const limit = await megabytesAfter(2, () => exportAs('pdf'));
  const ours = await megabytesAfter(20, () => exportAs('pdf'));
  return [...lines, { name: 'memory after 20 more PDFs', ours, limit, against: 'before them', unit: 'MB', aim: 1.2 }];
}

export async function measure(): Promise<Line[]> {
  const rig = await startRig({ '/index.html': '' }, { schemes: [APP_SCHEME, PRINT_SCHEME] });
  // The rig stops whether the measuring succeeds or fails, and the lines or the error still reach
  // the caller.
  return linesOf(rig).finally(rig.stop);
}
