import { symlinkSync } from 'node:fs';
import fs from 'node:fs/promises';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { fakeClock } from '../../../../test/support/fake-clock.ts';
import { fakeGate } from '../../../../test/support/fake-gate.ts';
import { tempFolder } from '../../../../test/support/temp-folder.ts';
import type { HydrateAnswer } from '../cloud/hydrate.ts';
import { createCloudDownloads } from './cloud-downloads.ts';
import { pinLibrary, walkLibrary } from './download-walk.ts';
import { createMarkerDownloader, MARKER_MESSAGES } from './marker-download.ts';

const READY: HydrateAnswer = { ok: true, reason: 'ready' };

/** A Mac's library of five online-only files, each of which comes down when the test says so. */
function cloudLibrary() {
  // Both are made anew for each call, so neither events nor time leak from one test into the next.
  const [gate, clock] = [fakeGate(), fakeClock()];
  const resolution = { root: '/cloud/first', isDefault: false, configuredRoot: null, available: true };
  const waiting: ((answer: HydrateAnswer) => void)[] = [];
  const files = Array.from({ length: 5 }, (_, at) => ({ path: `${at}.ostrel`, size: 10 }));
  const downloads = createCloudDownloads({
    ...gate,
    clock,
    platform: 'darwin',
    log() {},
    isOnline: () => true,
    storage: {
      resolution: () => resolution,
      identity: { current: () => ({ state: 'ready' }) },
      establishIdentity: async () => {},
    },
    refreshIdIndex: async () => {},
    walk: async () => ({ files, entries: [], whole: true }),
    // Nothing resolves by itself: the length of waiting is the number of files being fetched at
    // that moment.
    hydrate: () => new Promise((resolve) => waiting.push(resolve)),
  });
  async function answer(...answers: HydrateAnswer[]) {
    for (const next of answers) {
      // 300 ms is more than the downloader's 250 ms between progress messages, so each answered
      // file may publish its counts.
      await clock.advance(300);
      waiting.shift()?.(next);
    }
    await clock.advance(0);
  }
  return {
    ...gate,
    ...downloads,
    clock,
    resolution,
    waiting,
    answer,
    status: () => gate.ask('library-download-status'),
  };
}

test('three files come at a time, one that has gone counts as done, and the library is listed again', async () => {
  const { start, answer, waiting, status, events } = cloudLibrary();
  await start();
  // Called without answers, this just gives the walk time to end and the first files time to be
  // asked for.
  await answer();
  await start();
  // The second start found the same root still downloading and returned its status. A second job
  // would have left six files waiting.
  expect(waiting).toHaveLength(3);
  await answer(READY, { ok: false, reason: 'missing' }, READY, READY, READY);
  // Four files of 10 bytes arrived, which makes 40. The missing one raises done to 5 but adds no
  // bytes.
  expect(await status()).toMatchObject({ state: 'done', done: 5, total: 5, doneBytes: 40, keepDownloadedNote: true });
  expect(events.at(-1)).toEqual(['library-changed']);
});

test('a slow file lets the others go on; a lost network stops all three workers', async () => {
  const { start, answer, waiting, status } = cloudLibrary();
  await start();
  // The timeout frees its worker for the fourth file, then ENETDOWN stops the handing out. The
  // third and fourth files, already asked for, still succeed, so two are done, two failed, and the
  // fifth is never asked for.
  await answer({ ok: false, reason: 'timeout' }, { ok: false, reason: 'incomplete', code: 'ENETDOWN' }, READY, READY);
  expect(waiting).toEqual([]);
  expect(await status()).toMatchObject({ state: 'failed', reason: 'offline', done: 2, failed: 2 });
});

test('a stopped download says no more, and no change in the library starts it again', async () => {
  const { start, answer, ask, events, scheduleAfterChange, clock, status } = cloudLibrary();
  await start();
  await answer(READY);
  expect(await ask('library-download-cancel')).toMatchObject({ state: 'cancelled', done: 1, total: 5 });
  // Emptied after the cancel has published, so the check below sees just what came later.
  events.length = 0;
  await answer(READY, READY, READY);
  scheduleAfterChange();
  await clock.advance(60_000);
  expect(events).toEqual([]);

  await ask('library-download-start');
  await answer(READY, READY, READY, READY, READY);
  scheduleAfterChange();
  await clock.advance(10_000);
  expect(await status()).toMatchObject({ state: 'downloading', done: 0 });
});

test('the job of a library that was left never speaks for the next', async () => {
  const { start, answer, resolution, status } = cloudLibrary();
  await start();
  await answer();
  Object.assign(resolution, { root: '/documents/Ostrel', isDefault: true });
  await start();
  // These answers reach the three files of the job that was left. Its signal is aborted, so
  // neither progress nor the timeout may replace idle.
  await answer(READY, READY, { ok: false, reason: 'timeout' });
  expect(await status()).toMatchObject({ state: 'idle' });
});

test('the walk takes versions along, and neither walks nor pins what is not this library’s', async () => {
  const names = [
    'here.ostrel',
    'away.ostrel',
    '.ostrel_library/versions/away',
    '.ostrel_library/tmp/away',
    'inner/.ostrel_library/away',
  ];
  const root = tempFolder(Object.fromEntries(names.map((name) => [name, 'bytes'])));
  symlinkSync(tempFolder({ away: 'bytes' }), path.join(root, 'link'));
  // Sizes stay real and blocks become 0 for paths with "away" in them, which is how an online-only
  // file shows itself to the walk.
  const lstat = async (file: string) => Object.assign(await fs.lstat(file), { blocks: file.includes('away') ? 0 : 8 });
  const walk = await walkLibrary(root, { platform: 'darwin', lstat });
  expect(walk.files.map((file) => path.relative(root, file.path))).toEqual([
    'away.ostrel',
    '.ostrel_library/versions/away',
  ]);

  const pin = vi.fn(async () => true);
  await pinLibrary(root, walk, pin, new AbortController().signal);
  // The root, the two files beside it, the hidden folder, its versions folder and the file in
  // there make six. The link and the inner library rule out one recursive pin.
  expect(pin.mock.calls).toHaveLength(6);
  expect(JSON.stringify(pin.mock.calls)).not.toMatch(/recurse|inner|link|library\/tmp/);
});

test('the page waits for an identity file until its last run has ended or is cancelled', async () => {
  const { send, events } = fakeGate();
  const marker = createMarkerDownloader({
    send,
    log() {},
    platform: 'win32',
    async download({ target, signal }) {
      if (target === '/blocked') return { ok: false, reason: 'incomplete', code: 'EPERM' };
      await vi.waitUntil(() => signal?.aborted);
      return { ok: false, reason: 'cancelled' };
    },
  });
  // The second run aborts the first, whose end must not send active: false while the second is
  // still waiting.
  const [replaced, cancelled] = [marker.run('/slow'), marker.run('/slow too')];
  expect(await replaced).toEqual({ ok: false, canceled: true });
  expect(events.at(-1)).toEqual(['library-marker-download', { active: true }]);
  marker.cancel();
  expect(await cancelled).toEqual({ ok: false, canceled: true });
  expect(events.at(-1)).toEqual(['library-marker-download', { active: false }]);
  expect(await marker.run('/blocked')).toMatchObject({ error: MARKER_MESSAGES.blocked });
});
