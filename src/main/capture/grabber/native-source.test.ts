/*
 * Tests the Windows and macOS screen sources without reading a real screen. A made-up library
 * hands out windows at fixed pixel places and monitors filled with one shade, so the colour of a
 * grab tells which monitor it came from. The Windows tests follow places from pixels to logical
 * units through the survey, the pointer and the cut. The macOS test passes in its own function to
 * run the tool, which records the arguments and decides how each run ends.
 */
import { writeFileSync } from 'node:fs';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { colorAt, plainPicture } from '../../../../test/support/pictures.ts';
import type { Display } from '../../../desktop/desktop.ts';
import { createCommands } from './commands.ts';
import { macSource, type ScreenLibrary, windowsSource } from './native-source.ts';
import type { Scene } from './screen-source.ts';

const OWN = { name: 'Ostrel', pid: 1 };
/**
 * The library answers through methods, so each plain value is wrapped in a function that returns
 * it.
 */
const asked = <Fields extends object>(fields: Fields) =>
  Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, () => value])) as {
    [Name in keyof Fields]: () => Fields[Name];
  };

/**
 * The defaults come to 400 by 200 pixels, the size of both monitors in `LIBRARY`, because pairing
 * compares a display's size times its scale with the monitor's.
 */
function display(id: number, x: number, [width, height]: number[] = [200, 100], scaleFactor = 2): Display {
  const bounds = { x, y: 0, width: width ?? 0, height: height ?? 0 };
  return { id, bounds, workArea: bounds, size: bounds, scaleFactor };
}

/** Its picture is as grey as its number says. */
const monitor = (shade: number, x: number, width: number, height: number) => ({
  ...asked({ x, y: 0, width, height, isPrimary: x === 0 }),
  // Four bytes a pixel, all of one shade: without its alpha, monitor 20 reads as [20, 20, 20].
  captureImage: async () => ({ width, height, toRaw: async () => Buffer.alloc(width * height * 4, shade) }),
});

/**
 * `pid` is handed in as a function, so that a window can throw when it is asked.
 */
const listed = (id: number, pid: () => number, x = 20, isMinimized = false) => ({
  ...asked({ id, x, y: 40, width: 100, height: 60, appName: 'Mail', title: 'Inbox', isMinimized, isFocused: false }),
  pid,
});

const LEFT = display(9, -200);
/**
 * The primary display is listed first although `LEFT` lies before it, so the order of the list is
 * not the order of places.
 */
const SCENE: Scene = { displays: [display(5, 0), LEFT], own: OWN };
const windows = [
  listed(1, () => 1),
  listed(2, () => expect.unreachable()),
  listed(3, () => 8, 20, true),
  listed(4, () => 8),
];
const LIBRARY: ScreenLibrary = {
  Window: { all: () => windows },
  Monitor: { all: () => [monitor(10, -400, 400, 200), monitor(20, 0, 400, 200)] },
};

test('on Windows, our own windows, minimised ones and ones that throw are left out, and a cut stays on its display', async () => {
  const commands = createCommands(windowsSource(LIBRARY));
  expect(await commands.survey(SCENE)).toMatchObject({
    ownShown: 1,
    windows: [{ id: 4, x: 10, y: 20, width: 50, height: 30 }],
  });
  await commands.grab(SCENE, LEFT, true);
  // The area starts 150 units into the display, at pixel 300 of 400, and is 160 pixels wide; only
  // the 100 that lie on the display remain.
  const { png } = await commands.cut(SCENE, { x: -50, y: 10, width: 80, height: 20 });
  expect(await sharp(png).metadata()).toMatchObject({ width: 100, height: 40 });
  expect(await colorAt(png, 1, 1)).toEqual([10, 10, 10]);
});

const laptop = { size: [1280, 800], scale: 2 };
const screen = { size: [1920, 1080], scale: 1 };

test.each([
  ['a sharper one', laptop, screen],
  ['a coarser one', screen, laptop],
])(
  'on Windows, a display between %s and its own twin is grabbed, with its windows and the pointer in their places',
  async (_, first, second) => {
    const pixels = ({ size, scale }: typeof laptop) => size.map((side) => side * scale) as [number, number];
    const edge = pixels(first)[0];
    const [across] = pixels(second);
    const source = windowsSource({
      Window: { all: () => [listed(4, () => 8, edge + 20)] },
      Monitor: {
        all: () => [
          monitor(10, 0, ...pixels(first)),
          monitor(20, edge, ...pixels(second)),
          monitor(30, edge + across, ...pixels(second)),
        ],
      },
    });
    const right = display(2, first.size[0] ?? 0, second.size, second.scale);
    const itsTwin = display(3, right.bounds.x + right.bounds.width, second.size, second.scale);
    // The twin is listed before its neighbour. Both have the same size, so only sorting by place
    // pairs each with its own monitor.
    const scene = { displays: [display(1, 0, first.size, first.scale), itsTwin, right], own: OWN };
    const inside = (at: number) => right.bounds.x + at / second.scale;

    expect((await source.survey(scene)).windows).toMatchObject([{ x: inside(20), y: 40 / second.scale }]);
    // In the first case this is (2560 + 300) / 2 = 1430, counted by the primary's scale, and
    // `locate` must answer 1280 + 300 = 1580.
    const pointer = { x: (edge + 300) / first.scale, y: 400 / first.scale };
    expect(source.locate?.(scene, pointer)).toEqual({ x: inside(300), y: 400 / second.scale });
    const picture = await source.grab(scene, right, true);
    expect(await colorAt(await picture.png().toBuffer(), 5, 5)).toEqual([20, 20, 20]);
  },
);

test('on macOS the tool is told the display’s number, and a cancelled selection is no failure', async () => {
  const png = await plainPicture();
  const runs: string[] = [];
  // The last argument is the file in a fresh folder, so it is kept out of the record. The grab is
  // the first run; the first selection then fails with code 1, which means cancelled, and the
  // second with code 2, which must be passed on.
  const source = macSource(LIBRARY, async (_, args) => {
    runs.push(args.slice(0, -1).join(' '));
    if (args.includes('-i')) throw Object.assign(new Error('ended'), { code: runs.length - 1 });
    writeFileSync(args.at(-1) ?? '', png);
  });
  expect(await (await source.grab(SCENE, LEFT, true)).metadata()).toMatchObject({ width: 32 });
  expect(await source.select?.()).toBeNull();
  await expect(source.select?.()).rejects.toThrow('ended');
  expect(runs).toEqual(['-D 2 -C -x', '-i -s -x', '-i -s -x']);
});
