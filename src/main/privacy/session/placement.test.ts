/*
 * Plays twelve random events on a few steps, from drawing a box to a restart, and compares the
 * covers in the baked images with a simple model. The model holds a set of quarter numbers for
 * each step key, counted as the photo lay at first, so a turn leaves the set alone and just
 * changes what is expected. Changed steps are handed to the rig through give, while save puts
 * their pictures in the home folder that a restart takes up again. The seed fixes which events are
 * chosen.
 */
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { asDataUrl, startBlurs } from '../../../../test/support/blur-rig.ts';
import { seeded } from '../../../../test/support/seeded.ts';
import { pngPicture } from '../../../../test/support/sop-package.ts';
import { putFiles } from '../../../../test/support/temp-folder.ts';
import { loadableUrl } from '../../../shared/page-address.ts';
import type { Rect } from '../../../shared/rects.ts';
import { digestOfBytes } from '../../kit/file-digest.ts';

interface Step {
  key: string;
  picture: Buffer;
  turns: number;
  isSaved: boolean;
}

/** The quarters of a picture clockwise, from the upper left: a turn moves each to the next. */
const QUARTERS: Rect[] = [
  [0, 0, 0.5, 0.5],
  [0.5, 0, 0.5, 0.5],
  [0.5, 0.5, 0.5, 0.5],
  [0, 0.5, 0.5, 0.5],
];
/**
 * The lower left quarter, 3, turned once is (3 + 1 + 4) % 4 = 0, the upper left. Sorted, so that
 * two lists can be compared.
 */
const turnedBy = (quarters: Iterable<number>, turns: number) =>
  [...quarters].map((quarter) => (quarter + turns + 4) % 4).sort();

async function hiddenOn(dataUrl = ''): Promise<number[]> {
  if (!dataUrl) return [];
  const picture = Buffer.from(dataUrl.split(',')[1] ?? '', 'base64');
  const { width, height } = await sharp(picture).metadata();
  const isHidden = await Promise.all(
    QUARTERS.map(async ([x, y]) => {
      // Four pixels are left out on each side, which keeps the corner mark and a neighbour's cover
      // out of the sample. Even a side of 32 leaves 8 pixels.
      const inside = { left: x * width + 4, top: y * height + 4, width: width / 2 - 8, height: height / 2 - 8 };
      // sharp takes its stats from the input and not from the pipeline, so the cut has to be
      // written out first.
      const { channels } = await sharp(await sharp(picture).extract(inside).png().toBuffer()).stats();
      // The photos are of one plain colour, so any variation inside a quarter is a cover.
      return channels.some(({ min, max }) => min !== max);
    }),
  );
  return [0, 1, 2, 3].filter((quarter) => isHidden[quarter]);
}

test.for([1, 2, 3, 25, 106, 159, 4002])('boxes stay where drawn, whatever happens to photos (%i)', async (seed) => {
  const random = seeded(seed);
  const int = (below: number) => Math.floor(random() * below);
  /** Its corner tells which side is up. */
  function newPhoto(): Promise<Buffer> {
    // Sides are multiples of 8, which makes each quarter a whole number of pixels.
    const photo = sharp(pngPicture(40 + 8 * int(5), 32 + 8 * int(5), [int(250), int(250), int(250)]));
    return photo
      .composite([{ input: pngPicture(1, 1, [0, 0, 0]), left: 0, top: 0 }])
      .png()
      .toBuffer();
  }
  const firstStep = async (key: string) => ({ key, picture: await newPhoto(), turns: 0, isSaved: false });
  let steps: Step[] = await Promise.all(['a', 'b', 'c'].map(firstStep));
  let [saved, past] = [steps, [] as Step[][]];
  /** The quarters as the photo lay at first. */
  const drawn = new Map(steps.map(({ key }) => [key, new Set<number>()]));
  let rig = startBlurs();

  const fileOf = async ({ picture }: Step) => `edited_${(await digestOfBytes(picture)).slice(0, 20)}.png`;
  async function give(): Promise<void> {
    const sourceOf = async (step: Step) =>
      step.isSaved ? loadableUrl(`ostrel://frame/${await fileOf(step)}`) : asDataUrl(step.picture);
    const photos = steps.map(async (step) => ({ key: step.key, src: await sourceOf(step), turns: step.turns }));
    const given = rig.sop.give(await Promise.all(photos));
    // Half of the time the next event comes while these photos may still be opening.
    if (int(2)) await given;
  }
  async function save(): Promise<void> {
    const unsaved = steps.filter(({ isSaved }) => !isSaved);
    for (const step of unsaved) putFiles(rig.home, { [await fileOf(step)]: step.picture });
    steps = steps.map((step) => ({ ...step, isSaved: true }));
    saved = steps;
  }
  function change(to: Step[]): Promise<void> {
    past.push(steps);
    steps = to;
    return give();
  }
  const withPicture = (at: number, step: Step, picture: Buffer, turns = step.turns) =>
    change(steps.with(at, { ...step, picture, turns, isSaved: false }));

  const events: ((step: Step, at: number) => unknown)[] = [
    async ({ key, turns }) => {
      const quarter = int(4);
      await rig.sop.op({ op: 'box', key, mode: 'here', box: QUARTERS[quarter] ?? [0, 0, 1, 1] });
      // Back to the photo as it lay at first: quarter 0 drawn after one turn is noted as 3.
      drawn.get(key)?.add((quarter - turns + 4) % 4);
    },
    async (step, at) => {
      const by = 1 + int(3);
      const turned = sharp(step.picture).rotate(90 * by);
      await withPicture(at, step, await turned.png().toBuffer(), (step.turns + by) % 4);
    },
    async (step, at) => withPicture(at, step, await newPhoto()),
    (_, at) => steps.length > 1 && change(steps.toSpliced(at, 1)),
    () => {
      // The drawn boxes are not undone with the steps, for they belong to the key.
      steps = past.pop() ?? steps;
      return give();
    },
    () => save().then(give),
    async function restart() {
      await rig.shutDown();
      rig = startBlurs(rig.home);
      // The saved picture is already turned and the new run counts its turns from 0, so the model
      // takes the turned quarters as its new start.
      for (const { key, turns } of saved) drawn.set(key, new Set(turnedBy(drawn.get(key) ?? [], turns)));
      steps = saved.map((step) => ({ ...step, turns: 0 }));
      [saved, past] = [steps, []];
      await rig.sop.open();
      await give();
    },
  ];

  await rig.sop.open();
  await save().then(give);
  for (let turn = 0; turn < 12; turn++) {
    const at = int(steps.length);
    const step = steps[at];
    if (step) await events[int(events.length)]?.(step, at);
    // Two times out of three there is no check, so that several events can pile up before a bake.
    if (int(3)) continue;
    const baked = await rig.sop.bake();
    const hidden = steps.map(({ key }) => hiddenOn(baked.ok ? baked.images?.[key] : ''));
    expect(await Promise.all(hidden)).toEqual(steps.map(({ key, turns }) => turnedBy(drawn.get(key) ?? [], turns)));
  }
});
