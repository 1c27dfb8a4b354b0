import { chmodSync } from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import { describe, expect, onTestFinished, test } from 'vitest';
import { fakeClock } from '../../../test/support/fake-clock.ts';
import { ORDER_SCREEN, SUPPLIER, SUPPLIER_BOX, startReader } from '../../../test/support/reading.ts';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import type { Helper } from '../../desktop/desktop.ts';
import { createEmitter } from '../../desktop/emitter.ts';
import { systemClock } from '../../shared/clock.ts';
import { fieldsOf } from '../../shared/plain.ts';
import { within } from '../../shared/rects.ts';
import { createHelperOcr } from './mac/helper-pool.ts';
import { detInputSize } from './ppocr/detection.ts';
import { cropBoxes, ctcDecode, parseDict } from './ppocr/recognition.ts';
import { decodeRgb } from './rgb.ts';

test('reads with the bundled models while the fetched ones are of no use', async () => {
  const soft = await sharp(ORDER_SCREEN).blur(2.2).png().toBuffer();
  const folder = tempFolder({ 'det.onnx': 'x', 'rec_en.onnx': 'x', 'rec_en.yml': '', soft, broken: 'x' });
  const reader = startReader({ modelFolder: async () => folder });
  const files = [ORDER_SCREEN, path.join(folder, 'broken'), ORDER_SCREEN, path.join(folder, 'soft')];
  // One call takes all four files, so the second ORDER_SCREEN cannot come from the reader's own
  // cache, which is filled after the engine has read the whole list. Its gain shows in `reuse`
  // instead.
  const [first, broken, again, foggy] = await reader.read(files);

  const name = first?.lines.find(({ text }) => text === SUPPLIER);
  expect(name?.words.map(({ box }) => within(box, SUPPLIER_BOX))).toEqual([true, true]);
  expect([first?.clarity.clear, foggy?.clarity.clear]).toEqual([true, false]);
  // A file that is no picture costs only its own place in the list: the call still resolves, and
  // the files after it are read.
  expect(broken).toMatchObject({ lines: [], error: expect.any(String) });
  expect(again?.reuse?.reused).toBe(again?.reuse?.crops);
});

test('what goes into the models and comes out of them', async () => {
  // Each expected side is a multiple of 32. 1920 by 1080 grows by 1.5 to 2880 by 1620, and 1620
  // goes up to 1632; the tiny picture is enlarged as well.
  expect([detInputSize({ w: 1920, h: 1080 }), detInputSize({ w: 40, h: 20 })]).toEqual([
    { w: 2880, h: 1632 },
    { w: 128, h: 64 },
  ]);
  // Stripes that have a gap from column 1200 to 1230.
  const data = Uint8Array.from({ length: 3 * 3000 * 48 }, (_, at) => {
    // Three bytes make a pixel and 9000 make a row, so byte 9000 is column 0 of row 1 and gets a
    // 1. Even rows and the gap stay 0.
    const column = Math.floor(at / 3) % 3000;
    return column >= 1200 && column < 1230 ? 0 : Math.floor(at / 9000) % 2;
  });
  const [first = [], second = [], ...more] = cropBoxes([0, 0, 2700, 48], { w: 3000, h: 48, data });
  // The box starts at 0, so the first piece's width must equal the second's left edge. Together
  // they cover all 2700 columns, with no overlap and no third piece.
  expect([first[2], second[0], second[2], more]).toEqual([second[0], first[2], 2700 - (second[0] ?? 0), []]);
  // 1215 is the middle of the gap, so the cut must fall between columns 1200 and 1230 and not at
  // half the width, 1350, where it would go through the stripes.
  expect(Math.abs((first[2] ?? 0) - 1215)).toBeLessThan(15);
  // Covers Windows line ends, both kinds of quoting and the end of the list: `- b` belongs to the
  // next key and must not come along.
  expect(parseDict(`a: 1\n  character_dict:\r\n  - a\n  - ''''\n  - "\\\\"\nnext: 2\n  - b`)).toEqual(['a', "'", '\\']);
  // Each step holds three scores: for the blank, for `a` and for the space.
  const [a, blank, nearlySpace] = [
    [0, 1, 0],
    [1, 0, 0],
    [0.9, 0, 0.1],
  ];
  const steps = Float32Array.from([a, a, blank, a, nearlySpace, nearlySpace, a].flat());
  // Equal neighbours melt into one letter unless a blank parts them, so the first three steps and
  // the fourth give `aa`. The space scores 0.1: below 1 it counts as a blank, above 0.02 the two
  // steps become one space.
  expect([1, 0.02].map((above) => ctcDecode(steps, 3, ['', 'a', ' '], above).text)).toEqual(['aaa', 'aa a']);
  // The picture has 480 by 270 pixels, four times the limit, so each side is halved.
  expect(await decodeRgb(ORDER_SCREEN, 240 * 135)).toMatchObject({ w: 240, h: 135, full: { w: 480, h: 270 } });
});

describe('a reader’s process', () => {
  type Fate = 'answers' | 'hangs' | 'dies' | 'never starts';

  /** Each process meets the next fate when it is given a picture. */
  function readerWith(...fates: Fate[]) {
    const alive = new Set<Helper>();
    const begun = Promise.withResolvers<void>();
    const models = { folder: 'old', reads: 0 };
    const clock = fakeClock();
    function start(): Helper {
      // A fate belongs to a process, not to a picture. When the list is used up, further processes
      // simply answer.
      const fate = fates.shift() ?? 'answers';
      const events = createEmitter<{ started: []; message: [unknown]; ended: [number | null] }>();
      const helper: Helper = {
        pid: undefined,
        on: events.on,
        // `delete` is true only the first time, so a second kill doesn't report the end again.
        kill: () => void (alive.delete(helper) && events.emit('ended', null)),
        async post(request) {
          // The await puts the answer off until `post` has returned, as it would be with a real
          // process.
          const { id, op } = await Promise.resolve(fieldsOf(request));
          if (op === 'read') models.reads++;
          // This one fails at `init` too. The processes that hang or die still answer `init`, so
          // their fate strikes during a read; a hanging one sends nothing at all.
          if (fate === 'never starts') events.emit('message', { id, error: 'no runtime' });
          else if (op === 'init' || fate === 'answers') events.emit('message', { id, result: { w: 1 } });
          else if (fate === 'dies') helper.kill();
        },
      };
      alive.add(helper);
      begun.resolve();
      return helper;
    }
    const reader = startReader({ helpers: { start }, clock, modelFolder: async () => models.folder });
    return { reader, clock, alive, models, begun: begun.promise };
  }

  test.for<[Fate[], object]>([
    [['hangs'], { w: 1 }],
    [['dies'], { w: 1 }],
    [['dies', 'hangs'], { error: 'the text reader stopped' }],
    [['never starts'], { down: true, error: 'the text reader could not start (no runtime)' }],
  ])('that %j costs one restart, and none stays when there is no work', async ([fates, reading]) => {
    const { reader, clock, alive, begun } = readerWith(...fates);
    const read = reader.read(['a']);
    await begun;
    await clock.advance(0);
    // Lets the time run out for a process that hangs, so that the reader can replace it.
    await clock.advance(60_000);
    expect(await read).toMatchObject([reading]);
    // A failure doesn't stick: the next call gets a process that answers, even after one that
    // never started.
    expect(await reader.read(['b'])).toMatchObject([{ w: 1 }]);
    await clock.advance(60_000);
    expect(alive.size).toBe(0);
  });

  test('reads a picture once, and again only with other models', async () => {
    const { reader, clock, models } = readerWith();
    const readsAfter = async () => (await reader.read([ORDER_SCREEN])) && models.reads;
    expect([await readsAfter(), await readsAfter()]).toEqual([1, 1]);
    models.folder = 'new';
    // The folder has changed, but the running process still holds the old models, so the kept
    // reading remains valid.
    expect(await readsAfter()).toBe(1);
    // Without work the process ends, and the next has the new models.
    await clock.advance(60_000);
    expect([await readsAfter(), await readsAfter()]).toEqual([2, 2]);
  });

  test.for(['cancel', 'close'])('ends at a %s, and no other takes its place', async (how) => {
    const { reader, clock, alive, begun } = readerWith('hangs');
    const stop = new AbortController();
    // A cancelled read rejects and a closed one resolves, so the catch turns both into a value to
    // compare.
    const read = reader.read(['a', 'b'], undefined, { signal: stop.signal }).catch((error) => error);
    await begun;
    await clock.advance(0);
    if (how === 'cancel') stop.abort();
    else reader.close();
    expect(await read).toMatchObject(how === 'cancel' ? { cancelled: true } : [{ lines: [] }, { lines: [] }]);
    // A further process would have answered, so an empty set and empty lines show that none was
    // started.
    expect(alive.size).toBe(0);
  });
});

describe.skipIf(process.platform === 'win32')('a Mac’s reading program', () => {
  /** A picture's name says what the default level does with it. */
  function program(isBrokenAtDefault = false) {
    const folder = tempFolder({
      'ostrel-ocr': `#!${process.execPath}
        const fast = process.argv.includes('--fast');
        require('node:readline').createInterface({ input: process.stdin }).on('line', (file) => {
          if (!fast && file === 'crash') process.exit(1);
          const isWarmUp = file.endsWith('warm-up.png');
          const text = isWarmUp ? (${isBrokenAtDefault} && !fast ? 'READY 246' : 'Ready: 2468') : 'Goods receipt';
          const reply = { file: !fast && file === 'other' ? 'x' : file, w: 480, lines: [{ text, box: [24, 28, 180, 28] }] };
          console.log(JSON.stringify(!fast && file === 'hard' ? { error: 'too hard' } : reply));
        });`,
    });
    // The pool runs the file itself, by its first line, and that needs the execute bit.
    chmodSync(path.join(folder, 'ostrel-ocr'), 0o755);
    return folder;
  }

  function poolOver(folder: string) {
    const clock = { ...systemClock, sleep: async () => {} };
    const pool = createHelperOcr({ bin: path.join(folder, 'ostrel-ocr'), clock, log() {} });
    onTestFinished(pool.close);
    return async (file: string) =>
      (await pool.read([file])).map(({ level, error }) => error ?? level ?? 'default').join();
  }

  test('reads at the fast level what fails at the default one, and everything after two in a row', async () => {
    const levelOf = poolOver(program());
    const levels = [];
    for (const file of ['crash', 'easy', 'other', 'easy', 'hard', 'hard', 'easy']) levels.push(await levelOf(file));
    // The `easy` after `crash` and `other` breaks the row of failures. After `hard` twice the
    // default level is given up, so the last `easy` is read fast although it would have worked.
    expect(levels).toEqual(['fast', 'default', 'fast', 'default', 'fast', 'fast', 'fast']);
  });

  test('is not trusted at a level that misreads the test picture', async () => {
    // Here the default level answers `READY 246`, which lacks the 2468 of the test picture, while
    // the fast level reads it whole.
    expect(await poolOver(program(true))('easy')).toBe('fast');
  });

  test('is used where it is found, and its lines are measured', async () => {
    // The first folder is empty, so the search has to go on to the second.
    const reader = startReader({ platform: 'darwin', programFolders: [tempFolder(), program()] });
    expect(await reader.read([ORDER_SCREEN])).toMatchObject([
      { w: 480, lines: [{ engine: 'vision', sharp: expect.any(Number) }], clarity: { by: 'no-detector' } },
    ]);
  });
});
