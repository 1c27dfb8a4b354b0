// Step blurring on real files, with a reader whose mood the test sets.

import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import { onTestFinished } from 'vitest';
import { createSessionStore } from '../../src/main/capture/session/session-store.ts';
import { createFrameCache } from '../../src/main/pictures/frame-cache.ts';
import { createStepBlurs, type StepBlursDeps } from '../../src/main/privacy/step-blur.ts';
import { createUnwrittenBlurs } from '../../src/main/privacy/steps/unwritten.ts';
import { downReading, failedReading } from '../../src/main/text-reading/readings.ts';
import { type Clock, systemClock } from '../../src/shared/clock.ts';
import type { ScreenReading } from '../../src/shared/reading.ts';
import type { Rect } from '../../src/shared/rects.ts';
import type { BlurScope, StepBlurOp } from '../../src/shared/requests/step-blur.ts';
import { fakeGate } from './fake-gate.ts';
import { decodeInProcess } from './pictures.ts';
import { lineAt } from './reading.ts';
import { pngPicture } from './sop-package.ts';
import { putFiles, tempFolder } from './temp-folder.ts';

/** Where "Acme" is read on every picture, and where each has its only red. */
const SECRET: Rect = [20, 20, 40, 20];
const HEIGHT = 100;

/**
 * The red patch is 10 by 10 pixels (40 - 30 and 20 - 10) and starts at the corner of SECRET. It
 * lies well inside the rectangle, so a blur that covers the rectangle covers all the red.
 */
export function secretPicture(width = 200): Promise<Buffer> {
  const [left, top, w, h] = SECRET;
  const input = pngPicture(w - 30, h - 10, [255, 0, 0]);
  return sharp(pngPicture(width, HEIGHT, [255, 255, 255]))
    .composite([{ input, left, top }])
    .png()
    .toBuffer();
}

export const asDataUrl = (png: Buffer) => `data:image/png;base64,${png.toString('base64')}`;

/**
 * A second start on the same home finds the state and the unwritten blurs of the first, as after a
 * restart. With a `makeReader` of the test's own, the moods below have no effect.
 */
export function startBlurs(home = tempFolder(), makeReader?: StepBlursDeps['makeReader'], clock: Clock = systemClock) {
  const reader: { mood: 'reads' | 'blank' | 'fails' | 'down'; reads: number; before(): unknown } = {
    mood: 'reads',
    reads: 0,
    // A test can put its own function here to hold up a reading or to change the mood in the
    // middle of it.
    before() {},
  };
  async function readOne(file: string): Promise<ScreenReading> {
    // Counted before anything can go wrong, so failed readings are in the number too.
    reader.reads++;
    await reader.before();
    // The mood is looked at after `before` has finished, so a change made there already holds for
    // this reading.
    if (reader.mood === 'down') return downReading('no model');
    // A file that is gone fails in the other moods as well, even when the reader is set to read.
    if (reader.mood === 'fails' || !existsSync(file)) return failedReading('the text reader stopped');
    // A blank reading is a success without lines, which is not the same as a failed one.
    return { lines: reader.mood === 'reads' ? [lineAt('Acme', 20, 20)] : [], clarity: { clear: true } };
  }

  const store = createSessionStore(path.join(home, 'state.json'));
  const { guardedHandle, ask } = fakeGate();
  const pictures = createFrameCache({
    dir: path.join(home, 'cache'),
    decode: decodeInProcess,
    progress() {},
    print() {},
  });
  const blurs = createStepBlurs({
    store,
    guardedHandle,
    pictures,
    clock,
    log() {},
    scratchRoot: path.join(home, 'blur'),
    unwritten: createUnwrittenBlurs(path.join(home, 'unwritten.json')),
    makeReader: makeReader ?? (() => ({ read: (files) => Promise.all(files.map(readOne)), close() {} })),
    // Only letters, digits and underscores fit the address: `one` leads to one.png in the home
    // folder, while `step-1` gives null.
    resolveFrameUrl(url) {
      const [, name] = /^ostrel:\/\/frame\/(\w+)\.png$/.exec(url) ?? [];
      return name ? path.join(home, `${name}.png`) : null;
    },
  });
  // Registers the shutdown with the running test, so `startBlurs` has to be called from within
  // one.
  onTestFinished(blurs.shutDown);

  function scope(name: BlurScope) {
    // Throws on a refusal, so that a test can use the state directly. The other calls hand back
    // the reply as it is, for tests that expect a refusal.
    async function view() {
      const reply = await ask('step-blur-state', { scope: name });
      if (!reply.ok) throw new Error(reply.error);
      return reply;
    }
    return {
      view,
      open: () => ask('step-blur-open', { scope: name, sop: 'vat' }),
      give: (photos?: unknown) => ask('step-blur-photos', { scope: name, photos }),
      op: (op: StepBlurOp) => ask('step-blur-op', { scope: name, ...op }),
      bake: (anyway?: boolean) => ask('step-blur-bake', { scope: name, anyway }),
    };
  }

  return {
    ...blurs,
    home,
    reader,
    store,
    ask,
    pictures,
    capture: scope('capture'),
    sop: scope('sop'),
    // The picture is written before the session names it, so that no reader meets a frame without
    // its file. Earlier frames stay, and the new one goes to the end.
    async shoot(key: string) {
      putFiles(home, { [`${key}.png`]: await secretPicture() });
      const state = store.read();
      const frame = { index: 0, image_path: path.join(home, `${key}.png`), preview_path: null, captured_at: '' };
      store.write({ ...state, session_id: 'one', frames: [...state.frames, { ...frame, capture_mode: 'window' }] });
    },
    remove(key: string) {
      const state = store.read();
      // Only the entry leaves the session; the file stays. The end of the path is compared, so
      // removing `b` would take `ab` along: choose keys that do not end in one another.
      store.write({ ...state, frames: state.frames.filter((frame) => !frame.image_path.endsWith(`${key}.png`)) });
    },
    // Gives false when the request is refused, and the state otherwise.
    gateState: () => ask('step-blur-gate', {}).then((reply) => reply.ok && reply.state),
    /** The pictures that a build would read now. */
    toSend: () => store.read().frames.map((frame) => readFileSync(frame.blurred_image_path ?? frame.image_path)),
  };
}
