// The screen and its windows on Windows and macOS. Both list windows through a library; macOS grabs with its own tool,
// which is what its permission for screen recording is asked for.

import { execFile } from 'node:child_process';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import os from 'node:os';
import path from 'node:path';
import { promisify } from 'node:util';
import type { Display, Point } from '../../../desktop/desktop.ts';
import type { Box } from '../../../shared/capture.ts';
import { fieldsOf } from '../../../shared/plain.ts';
import { loadSharp } from '../../pictures/load-sharp.ts';
import type { Scene, ScreenSource, Survey } from './screen-source.ts';

const SCREENCAPTURE = '/usr/sbin/screencapture';
const TOOL_MS = Object.freeze({ grab: 10_000, select: 60_000 });
const CANCELLED = 1;

type Asked<Fields> = { [Name in keyof Fields]: () => Fields[Name] };
type ListedWindow = Asked<
  Record<'id' | 'pid' | 'x' | 'y' | 'width' | 'height', number> &
    Record<'appName' | 'title', string> &
    Record<'isMinimized' | 'isFocused', boolean>
>;

interface ListedMonitor extends Asked<Record<'x' | 'y' | 'width' | 'height', number>> {
  isPrimary(): boolean;
  captureImage(): Promise<{ width: number; height: number; toRaw(): Promise<Buffer> }>;
}

/** What we use of the library. */
export interface ScreenLibrary {
  Window: { all(): ListedWindow[] };
  Monitor: { all(): ListedMonitor[] };
}

export type RunTool = (tool: string, args: string[], options: { timeout: number }) => Promise<unknown>;

const areaOf = (listed: Asked<Box>): Box => ({
  x: listed.x(),
  y: listed.y(),
  width: listed.width(),
  height: listed.height(),
});

/** The library lists from front to back, and counts as the system does. */
function surveyWith(library: ScreenLibrary, { own }: Scene, toLogical: (bounds: Box) => Box): Survey {
  const survey: Survey = { windows: [], ownShown: 0, activeId: null };
  for (const window of library.Window.all()) {
    try {
      if (window.isMinimized()) continue;
      if (window.pid() === own.pid) {
        survey.ownShown++;
        continue;
      }
      const bounds = toLogical(areaOf(window));
      survey.windows.push({ id: window.id(), app: window.appName(), title: window.title(), ...bounds });
      if (window.isFocused()) survey.activeId = window.id();
    } catch {
      // The library throws over a window without a process, or one that has just closed.
    }
  }
  return survey;
}

interface Pair {
  display: Display;
  monitor: ListedMonitor;
  /** In pixels, which Windows counts through over all monitors. */
  area: Box;
}

const byPlace = (a: Box, b: Box) => a.x - b.x || a.y - b.y;

/**
 * Windows and the browser lay monitors of different scale out differently, but in the same order, and each has the same
 * size in both. So a place means something only relative to the corner of its own monitor.
 */
function pairsOf(library: ScreenLibrary, { displays }: Scene): Pair[] {
  const left = library.Monitor.all()
    .map((monitor) => ({ monitor, area: areaOf(monitor) }))
    .sort((a, b) => byPlace(a.area, b.area));
  const [primary] = displays;
  return displays
    .toSorted((a, b) => byPlace(a.bounds, b.bounds))
    .flatMap((display) => {
      const { bounds, scaleFactor = 1 } = display;
      const difference = ({ monitor, area }: (typeof left)[number]) =>
        (monitor.isPrimary() === (display === primary) ? 0 : 1e6) +
        Math.abs(area.width - bounds.width * scaleFactor) +
        Math.abs(area.height - bounds.height * scaleFactor);
      const [likest] = left.toSorted((a, b) => difference(a) - difference(b));
      if (!likest) return [];
      left.splice(left.indexOf(likest), 1);
      return [{ display, ...likest }];
    });
}

const outside = (at: number, from: number, length: number) => Math.max(from - at, at - (from + length - 1), 0);

/** Of the monitor that holds the middle, or is nearest to it. */
function logicalBox(pairs: Pair[], box: Box): Box {
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2];
  const distance = ({ area }: Pair) => Math.hypot(outside(x, area.x, area.width), outside(y, area.y, area.height));
  const [pair] = pairs.toSorted((a, b) => distance(a) - distance(b));
  if (!pair) return box;
  const { area, display } = pair;
  const by = display.bounds.width / area.width;
  return {
    x: display.bounds.x + (box.x - area.x) * by,
    y: display.bounds.y + (box.y - area.y) * by,
    width: box.width * by,
    height: box.height * by,
  };
}

export function windowsSource(library: ScreenLibrary): ScreenSource {
  return {
    async survey(scene) {
      const pairs = pairsOf(library, scene);
      return surveyWith(library, scene, (bounds) => logicalBox(pairs, bounds));
    },
    locate(scene, { x, y }): Point {
      const scale = scene.displays[0]?.scaleFactor ?? 1;
      const place = logicalBox(pairsOf(library, scene), { x: x * scale, y: y * scale, width: 0, height: 0 });
      return { x: place.x, y: place.y };
    },
    async grab(scene, { id }) {
      const pair = pairsOf(library, scene).find(({ display }) => display.id === id);
      if (!pair) throw new Error('the display is not on the screen');
      const [image, sharp] = await Promise.all([pair.monitor.captureImage(), loadSharp()]);
      return sharp(await image.toRaw(), {
        raw: { width: image.width, height: image.height, channels: 4 },
      }).removeAlpha();
    },
  };
}

/** The tool counts from 1, the primary display first. */
function displayArgs({ displays }: Scene, display: Display): string[] {
  const number = displays.findIndex(({ id }) => id === display.id) + 1;
  return number > 0 ? ['-D', String(number)] : [];
}

export function macSource(library: ScreenLibrary, run: RunTool = promisify(execFile)): ScreenSource {
  /** Null when the tool wrote nothing. */
  async function screencapture(args: string[], timeout: number) {
    const folder = await mkdtemp(path.join(os.tmpdir(), 'ostrel-grab-'));
    try {
      const file = path.join(folder, 'grab.png');
      await run(SCREENCAPTURE, [...args, '-x', file], { timeout });
      const bytes = await readFile(file).catch(() => null);
      return bytes && (await loadSharp())(bytes);
    } finally {
      await rm(folder, { recursive: true, force: true });
    }
  }

  return {
    survey: async (scene) => surveyWith(library, scene, (bounds) => bounds),
    async grab(scene, display, withPointer) {
      const picture = await screencapture(
        [...displayArgs(scene, display), ...(withPointer ? ['-C'] : [])],
        TOOL_MS.grab,
      );
      if (!picture) throw new Error('the tool wrote no picture');
      return picture;
    },
    select: () =>
      screencapture(['-i', '-s'], TOOL_MS.select).catch((error) =>
        fieldsOf(error).code === CANCELLED ? null : Promise.reject(error),
      ),
  };
}
