// One computer's rooms with an event log, tied as the program ties them.

import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { onTestFinished } from 'vitest';
import { logPath, STATE_DIRNAME } from '../../src/main/event-log/check/report-file.ts';
import { createEventLog, type EventLog, type EventLogDeps } from '../../src/main/event-log/event-log.ts';
import { fieldsOf, parseJson } from '../../src/shared/plain.ts';
import { startRoom } from './documents-room.ts';
import { fakeClock } from './fake-clock.ts';
import { tempFolder } from './temp-folder.ts';
import { commandsIn, runningClock } from './versioned-library.ts';

export type LoggedComputer = Awaited<ReturnType<typeof loggedComputer>>;

interface Options extends Partial<EventLogDeps> {
  home?: string;
  user?: string;
  roomClock?: ReturnType<typeof runningClock>;
}

/** Each check that the log of reports holds, oldest first, and what it disagreed on. */
export function readReports(stateDir: string, root: string) {
  // The trim removes the last line feed, which would otherwise leave an empty line to parse.
  // Throws if there is no log yet.
  const lines = readFileSync(logPath(stateDir, root), 'utf8').trim().split('\n');
  const all = lines.map((line) => fieldsOf(parseJson(line)));
  const comparisons = all.filter(({ kind }) => kind === 'comparison');
  return { comparisons, disagreements: all.filter(({ kind }) => kind === 'disagreement') };
}

export async function loggedComputer({
  home = tempFolder(),
  user = 'Ann',
  roomClock = runningClock(),
  ...given
}: Options = {}) {
  // The log is made inside a callback of `startRoom`, and this promise carries it out. If the
  // callback weren't called, the await below would not end.
  const made = Promise.withResolvers<EventLog>();
  const room = await startRoom({
    home,
    user,
    clock: roomClock,
    eventLog(own) {
      const eventLog = createEventLog({
        ...own,
        appVersion: '1.2.3',
        clock: fakeClock(),
        // The defaults describe a library that is unshared and writable, with 2 ** 40 bytes free;
        // `given` comes after them and can change each one.
        isShared: () => false,
        mayWrite: () => true,
        freeBytes: async () => 2 ** 40,
        ...given,
      });
      made.resolve(eventLog);
      return eventLog;
    },
  });
  const { userDataDir } = room.given;
  const eventLog = await made.promise;
  // Registered here so that the library is left even when the test fails.
  onTestFinished(() => eventLog.leaveLibrary());

  /** As many sweeps as the backfill asks for. Answers how many ran. */
  async function sweep(): Promise<number> {
    await room.library.index.refresh();
    let [ran, wanted] = [0, 1];
    // Each callback raises the target by one. If the first sweep asks once more and the second
    // doesn't, `wanted` ends at 2 and so does `ran`. A request counts only if it comes before its
    // sweep is over, or while a later one is still running.
    for (; ran < wanted; ran++) await eventLog.sweep('test', () => void wanted++);
    return ran;
  }

  const reports = () => readReports(path.join(userDataDir, STATE_DIRNAME), room.root);

  /** The reasons that one more check counts. */
  async function verdict(): Promise<string[]> {
    // Sweeps first, so that the last comparison in the log is a fresh one.
    await sweep();
    const { counts } = reports().comparisons.at(-1) ?? {};
    // Counts of zero are left out: 2 for "missing" and 0 for "extra" give just "2 missing".
    // Without a comparison, `Object(undefined)` is an empty object and the list is empty.
    return Object.entries(Object(counts)).flatMap(([reason, count]) => (count ? `${count} ${reason}` : []));
  }

  /** The files in one store of the hidden folder. */
  function stored(store: string): string[] {
    // Walks the whole library and then filters by path. The slash joined after the store's name
    // ends it, so a store called "log" doesn't also match "logs".
    const all = readdirSync(room.root, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
    return all
      .map(({ parentPath, name }) => path.join(parentPath, name))
      .filter((file) => file.includes(path.join('.ostrel_library', store, '/')));
  }

  // Later spreads win: a command with the same name as a member of the room replaces it.
  return { ...room, ...commandsIn(room), home, eventLog, sweep, reports, verdict, stored };
}
