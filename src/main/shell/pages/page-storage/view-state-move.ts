// Older releases loaded their pages from files, so what those kept in the page storage (view modes, folded rails) lies
// under the file origin. It is carried over to the program's own origin once, without overwriting anything there.

import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Desktop, Page } from '../../../../desktop/desktop.ts';
import type { Clock } from '../../../../shared/clock.ts';
import { errorMessage } from '../../../../shared/errors.ts';
import { fieldsOf, integerOrNull } from '../../../../shared/plain.ts';
import type { Run } from '../../run.ts';
import { APP_ORIGIN } from '../app-scheme.ts';
import { hardenNavigation } from '../navigation.ts';
import { readOriginStorage, type StorageEntry } from './local-storage-read.ts';

const MOVE = Object.freeze({ tries: 2, valueLength: 2 ** 20, allLength: 5 * 2 ** 20, timeoutMs: 8000 });

interface MoveDeps {
  markerPath: string;
  clock: Clock;
  readOld(): StorageEntry[];
  /** Answers how many of the entries were new. */
  store(entries: StorageEntry[]): Promise<number>;
}

export function sane(entries: StorageEntry[]): StorageEntry[] {
  let length = 0;
  return entries
    .filter(([, value]) => value.length <= MOVE.valueLength)
    .filter(([name, value]) => {
      length += name.length + value.length;
      return length <= MOVE.allLength;
    });
}

/** A marker that cannot be read counts as done. */
function readMarker(markerPath: string) {
  try {
    return fieldsOf(JSON.parse(readFileSync(markerPath, 'utf8')));
  } catch {
    return { done: existsSync(markerPath) };
  }
}

/** Answers a few words for the log: at once when there is nothing to carry, so that no window waits for it. */
export function moveViewState({ markerPath, clock, readOld, store }: MoveDeps): string | Promise<string> {
  const marker = fieldsOf(readMarker(markerPath));
  if (marker.done || typeof marker.moved === 'number') return 'already moved';
  const tries = (integerOrNull(marker.tries) ?? 0) + 1;
  if (tries > MOVE.tries) return 'given up';

  const mark = (facts: object) =>
    writeFileSync(markerPath, JSON.stringify({ ...facts, tries, at: new Date(clock.now()).toISOString() }), {
      mode: 0o600,
    });
  // Before the try, so that one that never ends still counts.
  mark({});
  const entries = sane(readOld());
  function finish(moved: number): string {
    mark({ done: true, moved, found: entries.length });
    return `moved ${moved} of ${entries.length}`;
  }
  if (entries.length === 0) return finish(0);

  return new Promise((resolve, reject) => {
    const cancel = clock.after(MOVE.timeoutMs, () => reject(new Error('timed out')));
    store(entries).then(finish).then(resolve, reject).finally(cancel);
  });
}

async function storeThroughHiddenPage(entries: StorageEntry[], beside: Page, { windows }: Desktop, { log }: Run) {
  // The browser makes a hidden page only once a window's page stands.
  await beside.run('0');
  const page = windows.openPage({});
  try {
    hardenNavigation(page, { isTrustedPage: () => false, openExternal: async () => {}, log });
    await page.load(`${APP_ORIGIN}/blank.html`);
    return await page.run<number>(`${JSON.stringify(entries)}
      .filter(([name]) => localStorage.getItem(name) === null)
      .map(([name, value]) => localStorage.setItem(name, value)).length`);
  } finally {
    page.close();
  }
}

/** Calls `load` when the page of a new main window may be loaded, whatever became of the move. */
export function afterViewStateMove(page: Page, desktop: Desktop, run: Run, load: () => void): void {
  const notMoved = (error: unknown) => `not moved: ${errorMessage(error)}`;
  function goOn(outcome: string): void {
    run.log(`[view-state] ${outcome}`);
    if (!page.destroyed) load();
  }

  let outcome: string | Promise<string>;
  try {
    outcome = moveViewState({
      markerPath: path.join(desktop.life.folder('userData'), 'view-state-moved.json'),
      clock: run.clock,
      readOld: () => readOriginStorage(desktop.life.folder('pageProfile'), 'file://'),
      store: (entries) => storeThroughHiddenPage(entries, page, desktop, run),
    });
  } catch (error) {
    outcome = notMoved(error);
  }
  if (typeof outcome === 'string') goOn(outcome);
  else void outcome.catch(notMoved).then(goOn);
}
