// The screen and its windows on Windows and macOS. Both list windows through a library; macOS grabs with its own tool,
// which is what its permission for screen recording is asked for.

import { execFile } from 'node:child_process';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import os from 'node:os';
import path from 'node:path';
import { promisify } from 'node:util';
import type { Display } from '../../../desktop/desktop.ts';
import { fieldsOf } from '../../../shared/plain.ts';
import { loadSharp } from '../../pictures/load-sharp.ts';
import { type Scene, type ScreenSource, type Survey, scaled } from './screen-source.ts';

const SCREENCAPTURE = '/usr/sbin/screencapture';
const TOOL_MS = Object.freeze({ grab: 10_000, select: 60_000 });
const CANCELLED = 1;

type Asked<Fields> = { [Name in keyof Fields]: () => Fields[Name] };
type ListedWindow = Asked<
  Record<'id' | 'pid' | 'x' | 'y' | 'width' | 'height', number> &
    Record<'appName' | 'title', string> &
    Record<'isMinimized' | 'isFocused', boolean>
>;

/** What we use of the library. */
export interface ScreenLibrary {
  Window: { all(): ListedWindow[] };
  Monitor: {
    fromPoint(
      x: number,
      y: number,
    ): { captureImage(): Promise<{ width: number; height: number; toRaw(): Promise<Buffer> }> } | null;
  };
}

export type RunTool = (tool: string, args: string[], options: { timeout: number }) => Promise<unknown>;

/** The library lists from front to back; `scale` is how many of its units make a logical one. */
function surveyWith(library: ScreenLibrary, { own }: Scene, scale: number): Survey {
  const survey: Survey = { windows: [], ownShown: 0, activeId: null };
  for (const window of library.Window.all()) {
    try {
      if (window.isMinimized()) continue;
      if (window.pid() === own.pid) {
        survey.ownShown++;
        continue;
      }
      const bounds = scaled(
        { x: window.x(), y: window.y(), width: window.width(), height: window.height() },
        1 / scale,
      );
      survey.windows.push({ id: window.id(), app: window.appName(), title: window.title(), ...bounds });
      if (window.isFocused()) survey.activeId = window.id();
    } catch {
      // The library throws over a window without a process, or one that has just closed.
    }
  }
  return survey;
}

export function windowsSource(library: ScreenLibrary): ScreenSource {
  return {
    survey: async (scene) => surveyWith(library, scene, scene.displays[0]?.scaleFactor ?? 1),
    async grab(_, { bounds, scaleFactor = 1 }) {
      const { x, y, width, height } = scaled(bounds, scaleFactor);
      const monitor = library.Monitor.fromPoint(Math.round(x + width / 2), Math.round(y + height / 2));
      if (!monitor) throw new Error('the display is not on the screen');
      const [image, sharp] = await Promise.all([monitor.captureImage(), loadSharp()]);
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
    survey: async (scene) => surveyWith(library, scene, 1),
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
