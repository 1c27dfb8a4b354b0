/*
 * Exercises the watcher, its bursts and the proof of the watch facility. The tests on a real disk
 * go through `watching`, which starts a watcher on a temporary folder with delays of 50 ms and
 * gathers its callbacks in one list; each then changes files and waits for the report. The timing
 * tests swap in a fake clock, and mostly a stubbed facility or proof, so that minutes of backing
 * off pass at once. File access stays real even there, so those tests wait until the next timer is
 * set before they move the clock on.
 */
import fs from 'node:fs';
import path from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { fakeClock } from '../../../../test/support/fake-clock.ts';
import { putFiles, tempFolder } from '../../../../test/support/temp-folder.ts';
import { createBurst } from './burst.ts';
import { loadWatchFacility, proveFacility, type WatchFacility } from './watch-facility.ts';
import { createLibraryWatcher, type WatcherOptions } from './watcher.ts';

/**
 * Stands in a report for `onlyThese: false`, where the named files may not be the whole change.
 */
const MORE = 'and maybe more';

/**
 * The callbacks share one list, so a test sees their order as well as what came. A library change
 * is an array of paths below the root, the other kinds are plain words.
 */
async function watching(root: string, options: Partial<WatcherOptions> = {}) {
  const heard: (string[] | 'arrivals' | 'proposals' | 'moved')[] = [];
  const lines: string[] = [];
  const watcher = createLibraryWatcher({
    getRoot: () => root,
    onChange: ({ files, onlyThese }) =>
      heard.push([...files.map((file) => path.relative(root, file)), ...(onlyThese ? [] : [MORE])]),
    onDraftsChange: () => heard.push('arrivals'),
    onProposalsChange: () => heard.push('proposals'),
    onMoved: () => heard.push('moved'),
    log: (line) => lines.push(line),
    debounceMs: 50,
    retryMs: 50,
    ...options,
  });
  // Registered before the start, so that the watcher is stopped even when the start throws or an
  // assertion fails.
  onTestFinished(watcher.stop);
  const started = await watcher.start();
  /** Does something on disk and gives the next report. */
  async function after(change: () => void) {
    // Emptied in place, because the callbacks push to this same array. Whatever comes first
    // afterwards was reported after the change began.
    heard.length = 0;
    change();
    return vi.waitUntil(() => heard[0]);
  }
  // Unlike `after`, it clears nothing and lets other reports go first, for cases where the number
  // of bursts is not fixed. `flat` brings the arrays of paths and the plain words to one level.
  const hearsOf = (file: string) => vi.waitUntil(() => heard.flat().includes(file));
  return { started, heard, lines, after, hearsOf };
}

describe('on a real disk', () => {
  test('packages and arrivals are heard apart, and nothing else is; the root may be a link with any name', async () => {
    const top = tempFolder({ 'real/.ostrel_library/arrivals/ana/x': '', 'real/.ostrel_library/versions/l/x': '' });
    // By the rules for names this one would be ignored twice over, for its dot and its ending. It
    // must not matter, since only the path below the real root is classified.
    const root = path.join(top, '.Team.tmp');
    fs.symlinkSync(path.join(top, 'real'), root);
    const { after, started } = await watching(root);
    expect(started).toEqual({ ok: true });

    const noise = { 'notes.txt': '', '~$a.ostrel': '', '.ostrel_library/versions/l/v.ostrel': '' };
    // The noise is written in the same burst as the package, so an exact match shows that it added
    // neither a name nor `MORE`.
    expect(await after(() => putFiles(root, { ...noise, 'a.ostrel': '' }))).toEqual(['a.ostrel']);
    expect(await after(() => putFiles(root, { '.ostrel_library/arrivals/ana/b.ostrel': '' }))).toBe('arrivals');
    expect(await after(() => putFiles(root, { '.ostrel_library/moved.txt': '/new' }))).toBe('moved');
    // A deletion is counted without a file name, so the report names nothing and holds only
    // `MORE`.
    expect(await after(() => fs.rmSync(path.join(root, 'a.ostrel')))).toEqual([MORE]);
  });

  test.each([
    ['draft', 'arrivals/ana', 'arrivals'],
    ['proposal', 'pending/lineage', 'proposals'],
  ])('a library’s very first %s is heard, and so is the next', async (_, folder, area) => {
    // The hidden folder exists but neither area does, so the first write creates the area and its
    // subfolder together. The second file is heard on Linux only because the watcher attaches anew
    // before it tells of the first.
    const root = tempFolder({ '.ostrel_library/x': '' });
    const { after } = await watching(root);
    for (const name of ['a', 'b'])
      expect(await after(() => putFiles(root, { [`.ostrel_library/${folder}/${name}.ostrel`]: '' }))).toBe(area);
  });

  test('for a proposal in a new folder the library is not watched anew, and the next one there is heard, too', async () => {
    // `pending` is there from the start, so `lineage` counts as an innermost folder, which does
    // not ask for a new watch.
    const root = tempFolder({ '.ostrel_library/pending/x/y': '' });
    const facility = await loadWatchFacility();
    const subscribe = vi.fn(facility.subscribe);
    const { after } = await watching(root, {
      load: async () => ({ subscribe }),
      // The real proof would subscribe through the same spy and spoil the count below.
      prove: async () => ({ ok: true, reason: '' }),
    });
    for (const name of ['a', 'b'])
      expect(await after(() => putFiles(root, { [`.ostrel_library/pending/lineage/${name}.ostrel`]: '' }))).toBe(
        'proposals',
      );
    expect(subscribe).toHaveBeenCalledTimes(1);
  });

  test('changes deep inside a folder are still heard after it was moved in, and after it was renamed', async () => {
    const top = tempFolder({ 'library/x': '', 'Lab/deep/x': '' });
    const root = path.join(top, 'library');
    const { after, hearsOf } = await watching(root);
    for (const [from, to] of [
      ['Lab', 'Lab'],
      ['library/Lab', 'Office'],
    ] as const) {
      // `from` lies below `top` and `to` below the root, so the first round moves a folder in and
      // the second renames it. The report comes only after the watch was attached anew, so the
      // deep file written next falls under the new watch.
      await after(() => fs.renameSync(path.join(top, from), path.join(root, to)));
      putFiles(root, { [`${to}/deep/a.ostrel`]: to });
      await hearsOf(path.join(to, 'deep', 'a.ostrel'));
    }
  });

  test.each(['library', '.'])(
    'when the folder "%s" goes and comes back, both are told and watching goes on',
    async (name) => {
      const top = tempFolder({ 'drive/library/x': '' });
      // With "library" the root itself is renamed. With "." the path becomes `drive`, the folder
      // above, of which no event tells; only the regular look at the root's device and inode
      // notices that.
      const [root, moved, away] = [
        path.join(top, 'drive/library'),
        path.join(top, 'drive', name),
        path.join(top, 'away'),
      ];
      const { after, hearsOf } = await watching(root);
      await after(() => fs.renameSync(moved, away));
      await after(() => fs.renameSync(away, moved));
      putFiles(root, { 'a.ostrel': '' });
      await hearsOf('a.ostrel');
    },
  );
});

test('a file counts after 400 ms of stable size, and the burst ends 400 ms later', async () => {
  const file = path.join(tempFolder({ a: '' }), 'a');
  const clock = fakeClock();
  const ended: [number, string[]][] = [];
  createBurst({ clock, debounceMs: 400, onEnd: ({ files }) => ended.push([clock.elapsed(), files]) }).countWhenWritten(
    file,
  );
  while (ended.length === 0) {
    // The file's size is read from the real disk between timers, so the clock may move only once a
    // timer is set; otherwise the steps would run ahead of the code.
    await vi.waitUntil(clock.pending, { interval: 1 });
    // The file grows at 0, 100 and 200 ms, so its last growth can be seen at 300. Adding 400 of
    // stable size and 400 of quiet gives the 1100 below.
    if (clock.elapsed() < 300) fs.appendFileSync(file, 'more');
    await clock.advance(100);
  }
  expect(ended).toEqual([[1100, [file]]]);
});

const silent: WatchFacility = { subscribe: async () => ({ unsubscribe: async () => {} }) };

test('a facility that starts without complaint and stays silent fails its proof', async () => {
  const clock = fakeClock();
  const proving = proveFacility(silent, clock);
  // The two timers are the time limit and the first rewrite of the probe. The temporary folder is
  // made on the real disk, so they are not there at once.
  await vi.waitUntil(() => clock.pending() === 2);
  await clock.advance(5000);
  // No timer left means that the proof also cancelled the rewrite it had set again.
  expect([await proving, clock.pending()]).toEqual([{ ok: false, reason: 'timeout' }, 0]);
});

test('an unproved facility is not used, and is proved again ever more rarely', async () => {
  const clock = fakeClock();
  const proofsAt: number[] = [];
  // `push` gives the new length, so the seventh proof is the first to succeed.
  const prove = async () => ({ ok: proofsAt.push(clock.elapsed() / 1000) === 7, reason: 'timeout' });
  const { started, lines } = await watching(tempFolder(), { clock, prove, load: async () => silent });
  expect(started).toEqual({ ok: false, reason: 'timeout', retrying: true });
  await clock.advance(709_000);
  expect(lines.join()).not.toContain('watching');
  await clock.advance(1000);
  // The gaps are 5, 15, 30, 60 and then 300 seconds, the last one repeated for as long as the
  // proof fails.
  expect(proofsAt).toEqual([0, 5, 20, 50, 110, 410, 710]);
  // Attaching after the proof looks at the real disk, which the fake clock does not wait for.
  await expect.poll(() => lines.at(-1)).toContain('watching');
});

test('at the system’s limit of watches it backs off and says so once', async () => {
  const clock = fakeClock();
  const triesAt: number[] = [];
  async function subscribe(): Promise<never> {
    triesAt.push(clock.elapsed() / 1000);
    // The wording matters: the limit is recognised by "no space left on device" in the message,
    // and any other error would be retried at the fixed `retryMs` and logged each time.
    throw new Error('inotify_add_watch on x failed: No space left on device');
  }
  const prove = async () => ({ ok: true, reason: '' });
  const { lines } = await watching(tempFolder(), { clock, prove, load: async () => ({ subscribe }) });
  for (const seconds of [5, 15, 30, 60, 300]) {
    await clock.advance(seconds * 1000);
    // The next retry is set only after the root was looked up on disk and the subscription failed.
    await vi.waitUntil(clock.pending);
  }
  expect(triesAt).toEqual([0, 5, 20, 50, 110, 410]);
  expect(lines).toEqual([expect.stringContaining('live refresh is off')]);
});
