import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { fakeDesktop, fakeWindow } from '../../test/support/fake-desktop.ts';
import { fakeRun } from '../../test/support/fake-run.ts';
import type { DeskWindow } from '../desktop/desktop.ts';
import { main } from './main.ts';
import type { Services } from './services.ts';
import type { LibraryChange } from './storage/watcher/burst.ts';

/** The story with a stand-in for every service, the later ones included, each of which notes when it is called. */
function story({ unanswered = [] as string[], failing = [] as string[], available = true, editsGivenUp = false } = {}) {
  const fake = fakeDesktop();
  const root = path.join(fake.home, 'library');
  const steps: string[] = [];
  // These do nothing until `main` registers its own listeners, which then replace them.
  const hooks = {
    window: (_: DeskWindow) => {},
    change: (_: LibraryChange): unknown => null,
    uncaught: (_: unknown) => {},
  };

  // The name is noted before the failure, so a failing step still shows its place in the order.
  // `failing` is read at each call, not when the story is built.
  const step = (name: string) => () => {
    steps.push(name);
    if (failing.includes(name)) throw new Error('broken');
  };
  /** Notes itself only after a while, so a step that is not waited for shows up late. */
  const slow = (name: string) => () => nextTurn().then(step(name));

  const services: Services = {
    gate: { unanswered: () => unanswered, report: () => '[ipc] report', finishWrites: slow('writes end') },
    accounts: { start: step('accounts'), handTokenToAi: step('token') },
    shell: {
      servePages: step('serve'),
      // Hands the window to the listener at once, so the steps tied to a new window appear between
      // `serve` and `arguments`.
      launch: () => hooks.window(window),
      openArguments: step('arguments'),
      // Events sent to the page go into the same list, which lets a test compare their order with
      // that of the services.
      send: (event, ..._) => void steps.push(event),
      editsWereGivenUp: () => editsGivenUp,
      onMainWindow: (listener) => Object.assign(hooks, { window: listener }),
    },
    storage: {
      root: () => root,
      rootLine: () => '[storage-root] line',
      resolution: () => ({ root, available, isDefault: true, configuredRoot: null }),
      sweepCrashTemps: slow('crash sweep'),
      consolidate: slow('consolidate'),
      establishIdentity: slow('identity'),
      stopWatcher: step('stop watcher'),
      async startWatcher(change) {
        // Keeps the listener before the slow part, so a test can report a change as the real
        // watcher would.
        hooks.change = change;
        await slow('watcher')();
      },
    },
    library: { sweepRewriteTmp: slow('rewrite sweep'), buildIdIndex: slow('index'), followChange: slow('index') },
    documents: {
      wipeAtStart: slow('wipe'),
      rescueKeptEdits: slow('rescue'),
      watchUnreadableChanged: slow('watch placeholders'),
      stopMaterializationWatches: step('stop placeholders'),
      discardOpenEdits: slow('discard edits'),
      forgetOpenEdits: step('forget edits'),
    },
    versions: { finishLeftPlans: async () => {}, libraryChanged() {} },
    migrations: { toPackages: slow('to packages'), assignIds: slow('ids'), assignLineage: slow('lineages') },
    location: { clearHalfCopies: slow('half copies'), cancelMove: step('move called off') },
    libraryDownload: { start: slow('download'), scheduleAfterChange: step('download later') },
    eventLog: { leaveLibrary: async () => {} },
    reconcileSweep: { schedule: step('reconcile') },
    fingerprintSweep: { schedule: step('fingerprints') },
    capture: { start: step('capture'), releaseShortcuts: step('shortcuts'), cancelBuilds: step('builds called off') },
    updater: { start: step('updater') },
    popouts: { closeAll: step('pop-outs') },
    embedding: { dispose: step('embedding') },
    video: { dispose: step('video') },
    stepBlur: { shutDown: step('blur') },
    importJobs: { shutDown: step('imports') },
  };

  const window = fakeWindow();
  // A wait for the lock becomes a noted `pause`, so tests can count the waits without spending the
  // time.
  const run = fakeRun({ block: step('pause'), onUncaught: (uncaught) => Object.assign(hooks, { uncaught }) });
  fake.desktop.life.ready = slow('ready');
  // `main` returns while the rescue, the download and the clearing of half copies are still under
  // way, so one more turn is needed for them to be noted.
  const start = () =>
    main(fake.desktop, run, () => {
      steps.push('wire');
      return services;
    }).then(() => nextTurn());
  /** The steps since the last look. */
  const taken = () => steps.splice(0).join(', ');
  return { ...fake, root, run, hooks, window, start, taken };
}

/**
 * `accounts` comes before `ready` although the browser is started first, because `ready` notes
 * itself only a turn later. `index` stands after `arguments` for the same reason: it is begun
 * before the window opens, but nothing waits for it there.
 */
const START =
  'wire, accounts, ready, wipe, to packages, rewrite sweep, crash sweep, ids, lineages, consolidate, identity, ' +
  'serve, token, capture, arguments, reconcile, index, watcher, fingerprints, rescue, download, half copies';

test('the window opens once the library is prepared, without waiting for the index and what follows it', async () => {
  const { start, taken } = story();
  await start();
  expect(taken()).toBe(START);
});

test('the first look for an update waits for the page that hears of it', async () => {
  const { start, taken, window } = story();
  await start();
  taken();
  // The page loads twice, but the updater may start only once. The filter drops the other steps
  // that each load brings, such as `forget edits`.
  for (const _ of ['first', 'again']) window.page.finishLoading();
  expect(
    taken()
      .split(', ')
      .filter((step) => step === 'updater'),
  ).toHaveLength(1);
});

test('the library is prepared while the browser starts, and the window waits for both', async () => {
  const { start, taken, desktop } = story();
  const browser = Promise.withResolvers<void>();
  desktop.life.ready = () => browser.promise;
  const started = start();
  // Each poll empties the list. That does no harm, because nothing can follow `identity` until the
  // browser is ready, so the last batch ends with it.
  await vi.waitUntil(() => taken().endsWith('identity'));
  browser.resolve();
  await started;
  expect(taken()).toMatch(/^serve, token/);
});

test('a sweep, a migration or a watcher that fails is logged and stops nothing', async () => {
  const { start, taken, run } = story({ failing: ['wipe', 'to packages', 'crash sweep', 'download', 'watcher'] });
  await start();
  // The same string as for a start without failures: every failing step was reached, and so was
  // everything after it.
  expect(taken()).toBe(START);
  expect(run.lines).toEqual(
    expect.arrayContaining(['[pkg-migration] FAILED: broken', '[watcher] init failed: broken']),
  );
});

test('no migration runs while the chosen library is out of reach', async () => {
  const { start, taken } = story({ available: false });
  await start();
  // The sweeps follow each other directly, with `to packages`, `ids` and `lineages` left out.
  expect(taken()).toContain('wipe, rewrite sweep, crash sweep, consolidate');
});

test('a start waits for a lock that is being released', async () => {
  const { start, desktop, run } = story();
  // Two refusals and then the lock, which makes it the third attempt.
  const answers = [false, false, true];
  desktop.life.takeLock = () => answers.shift() ?? false;
  await start();
  expect(run.lines).toContain('[singleton] lock acquired on attempt 3/10');
});

test('a start whose arguments nobody takes waits for a program that is slow to end', async () => {
  const { start, desktop, run } = story();
  let tries = 0;
  // Far more attempts than the ten of an ordinary wait, which go on because nobody has taken over
  // the arguments.
  desktop.life.takeLock = () => ++tries === 200;
  desktop.life.isHandedOver = () => false;
  await start();
  // However long the wait lasts, it is mentioned once and does not fill the log.
  expect(run.lines.filter((line) => line.includes('still ending'))).toHaveLength(1);
  expect(run.lines).toContain('[singleton] lock acquired on attempt 200');
});

test('a start that never gets the lock ends without touching anything', async () => {
  const { start, desktop, taken } = story();
  desktop.life.takeLock = () => false;
  await expect(start()).rejects.toThrow('ended with code 0');
  // Ten attempts have nine pauses between them. `wire` is missing, so no service was even made.
  expect(taken()).toBe(Array(9).fill('pause').join(', '));
});

test('a declared channel that nobody answers fails the start', async () => {
  // The check runs right after the wiring, so the start is rejected before the browser or the
  // library is touched.
  await expect(story({ unanswered: ['prefs-get'] }).start()).rejects.toThrow('No room answers prefs-get');
});

test('without a browser the program says why and ends', async () => {
  const { start, run } = story({ failing: ['ready'] });
  await expect(start()).rejects.toThrow('ended with code 1');
  expect(run.lines.at(-1)).toBe('[fatal] broken');
});

test('a library folder that cannot be made is shown to the user, and the program quits', async () => {
  const { start, root, seen, taken } = story();
  // An ordinary file in the place of the library folder makes `mkdirSync` fail.
  writeFileSync(root, '');
  await start();
  expect(seen).toMatchObject({ errors: [expect.stringContaining(root)], quits: 1 });
  // `ready` was already under way when the folder failed; the preparation of the library never
  // begins.
  expect(taken()).toBe('wire, accounts, ready');
});

test.each([[[]], [['index']]])(
  'the page hears of a change after the index was rebuilt (failing: %j)',
  async (failing: string[]) => {
    // The story keeps this very array, so a name pushed after the start makes only the later calls
    // fail. The first index is built without trouble in both cases.
    const broken: string[] = [];
    const { start, hooks, taken } = story({ failing: broken });
    await start();
    taken();
    broken.push(...failing);
    await hooks.change({ files: ['a.ostrel'], onlyThese: true });
    // The page is told after the index step even when that step fails, since the failure is only
    // logged.
    expect(taken()).toBe('fingerprints, reconcile, index, library-changed, download later, watch placeholders');
  },
);

test('a second main window does not start the once-only services again', async () => {
  const { start, hooks, taken } = story();
  await start();
  taken();
  hooks.window(fakeWindow());
  // The token is handed over for each new main window, while the capture has already been started
  // by the first.
  expect(taken()).toBe('token');
});

test.each([
  ['crashed', 'forget edits'],
  ['clean-exit', ''],
])('what a page that ended as “%s” was editing is not given up with a later one', async (reason, expected) => {
  const { start, window, taken } = story();
  await start();
  taken();
  window.page.emit('gone', reason);
  expect(taken()).toBe(expected);
});

test.each([
  [false, ''],
  [true, ', discard edits'],
])('at the end every service is stopped, though one fails (edits given up: %s)', async (editsGivenUp, last) => {
  // `embedding` fails when the window closes and again at the end, and `blur` is the first step of
  // the end, so both lists show that the later steps still run.
  const { start, window, emit, taken } = story({ editsGivenUp, failing: ['embedding', 'blur'] });
  await start();
  taken();
  window.close();
  expect(taken()).toBe('pop-outs, stop placeholders, embedding, video');
  emit('allWindowsClosed');
  expect(taken()).toBe('shortcuts, stop watcher');
  // The listeners' promises are awaited because `writes end` notes itself only a turn later.
  await Promise.all(emit('finishing'));
  expect(taken()).toBe('builds called off, move called off, writes end');
  await Promise.all(emit('quitting'));
  expect(taken()).toBe(`blur, shortcuts, stop watcher, embedding, video, imports${last}`);
});

test('an uncaught exception is logged and quits the program', async () => {
  const { start, hooks, run, seen } = story();
  await start();
  hooks.uncaught(new Error('surprise'));
  expect([run.lines.at(-1), seen.quits]).toEqual([expect.stringContaining('uncaughtException: Error: surprise'), 1]);
});
