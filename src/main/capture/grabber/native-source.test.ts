import { writeFileSync } from 'node:fs';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { plainPicture } from '../../../../test/support/pictures.ts';
import { createCommands } from './commands.ts';
import { macSource, type ScreenLibrary, windowsSource } from './native-source.ts';
import type { Scene } from './screen-source.ts';

function display(id: number, x: number) {
  const bounds = { x, y: 0, width: 200, height: 100 };
  return { id, bounds, workArea: bounds, size: bounds, scaleFactor: 2 };
}
const LEFT = display(9, -200);
const SCENE: Scene = { displays: [display(5, 0), LEFT], own: { name: 'Ostrel', pid: 1 } };

const listed = (id: number, pid: () => number, isMinimized = false) => ({
  ...{ id: () => id, pid, appName: () => 'Mail', title: () => 'Inbox', isMinimized: () => isMinimized },
  ...{ x: () => 20, y: () => 40, width: () => 100, height: () => 60, isFocused: () => false },
});
const LIBRARY: ScreenLibrary = {
  Window: {
    all: () => [
      listed(1, () => 1),
      listed(2, () => expect.unreachable()),
      listed(3, () => 8, true),
      listed(4, () => 8),
    ],
  },
  Monitor: {
    fromPoint: (x) =>
      x < 0
        ? { captureImage: async () => ({ width: 400, height: 200, toRaw: async () => Buffer.alloc(400 * 200 * 4) }) }
        : null,
  },
};

test('on Windows, our own windows, minimised ones and ones that throw are left out, and a cut stays on its display', async () => {
  const commands = createCommands(windowsSource(LIBRARY));
  expect(await commands.survey(SCENE)).toMatchObject({
    ownShown: 1,
    windows: [{ id: 4, x: 10, y: 20, width: 50, height: 30 }],
  });
  await commands.grab(SCENE, LEFT, true);
  const { png } = await commands.cut(SCENE, { x: -50, y: 10, width: 80, height: 20 });
  expect(await sharp(png).metadata()).toMatchObject({ width: 100, height: 40 });
});

test('on macOS the tool is told the display’s number, and a cancelled selection is no failure', async () => {
  const png = await plainPicture();
  const runs: string[] = [];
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
