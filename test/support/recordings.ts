// The made screen recordings of test/fixtures/recordings, and what happens in them.

import path from 'node:path';
import sharp from 'sharp';
import { SIZE, STEPS, screenOf, TASKS, type TaskName, tileOf } from '../fixtures/recordings/screens.ts';
import script from '../fixtures/recordings/script.json' with { type: 'json' };

export { DURATION, NAME, SIZE, STEPS } from '../fixtures/recordings/screens.ts';

export const recording = (name: string) => path.join(import.meta.dirname, '../fixtures/recordings', name);

/** Two narrated stretches of ten steps: adding a user, and exporting a report. The others are cut from its start. */
export const TWO_PROCEDURES = recording('two-procedures.mp4');

/** Recordings of one task each, with the sentences of its steps, and the windows of speech that are heard in it. */
export const TASK_RECORDINGS = (Object.keys(TASKS) as TaskName[]).map((name) => ({
  name,
  file: recording(`${name}.mp4`),
  sentences: TASKS[name].steps.map((step) => STEPS[step]?.sentence),
  windows: script.tasks[name],
}));

/** For each step: when its screen stands, and what is said over it. */
export const { changes: CHANGES, sentences: SENTENCES } = script;

/** The heading of the screen in a whole picture of any size; null for any other picture. */
export async function headingIn(picture: Uint8Array): Promise<string | null> {
  const grey = await sharp(picture).resize(128, 72, { fit: 'fill' }).removeAlpha().greyscale().raw().toBuffer();
  const isDark = ({ x, y }: { x: number; y: number }) => (grey[(y / 10 + 4) * 128 + x / 10 + 5] ?? 255) < 128;
  const shown = new Set(STEPS.filter((_, step) => isDark(tileOf(screenOf(step)))).map(({ heading }) => heading));
  return shown.size === 1 ? [...shown].join() : null;
}

/** Where only letters of the program's title, of the name, and of what stands beside the name can be on a screen. */
const WRITTEN = Object.freeze({
  title: { left: 60, top: 20, width: 120, height: 24 },
  name: { left: 480, top: 196, width: 190, height: 32 },
  account: { left: 250, top: 196, width: 120, height: 32 },
});

/** Which of them can be read on a whole picture of any size. A cover has no such contrast. */
export async function legibleOn(picture: Uint8Array): Promise<string[]> {
  const screen = sharp(picture).resize(SIZE.width, SIZE.height, { fit: 'fill' }).removeAlpha().greyscale();
  const found = Object.entries(WRITTEN).map(async ([what, place]) => {
    const light = await screen.clone().extract(place).raw().toBuffer();
    return Math.max(...light) - Math.min(...light) > 128 ? [what] : [];
  });
  return (await Promise.all(found)).flat();
}
