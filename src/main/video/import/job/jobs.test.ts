/*
 * Runs whole imports on a rig with scripted model answers, fake clocks and a recording that can
 * hang, and checks what remains after they are cancelled, let go, forgotten or quit. Tables of
 * named situations are crossed with ways of leaving them, so a new entry is tested against each
 * way at once. Most cases end by looking at the leftovers, the scratch folder and the open
 * recording. The last two cases test the thinning of reports and the sweep on their own.
 */
import { existsSync } from 'node:fs';
import { mkdir, rm, symlink, utimes, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { expect, test } from 'vitest';
import { fakeClock } from '../../../../../test/support/fake-clock.ts';
import { tempFolder } from '../../../../../test/support/temp-folder.ts';
import { type ImportRig, startImportRig } from '../../../../../test/support/video-import-rig.ts';
import { createHerald } from './herald.ts';
import { createRun } from './run.ts';
import { OWNER_FILE, STALE_MS, sweepStaleScratch } from './scratch.ts';
import { newJob } from './snapshot.ts';

/**
 * The status sits on the error itself, which is how a refusal by the service is told from other
 * failures.
 */
const refuses = (status: number) => () => Promise.reject(Object.assign(new Error('No.'), { status }));

/**
 * The import is known to have reached the work once the recording's hangsIn no longer holds the
 * name set here.
 */
async function hangIn(rig: ImportRig, work: string) {
  rig.recording.hangsIn = work;
  await rig.begin({ privacy: 'manual' });
  await rig.until(() => rig.recording.hangsIn !== work);
}

/**
 * Each entry brings an import to one point where it waits, and resolves while it is still waiting
 * there.
 */
const WAITS: Record<string, (rig: ImportRig) => Promise<unknown>> = {
  reading: (rig) => hangIn(rig, 'reading'),
  listening: (rig) => hangIn(rig, 'listening'),
  'the start form': (rig) => rig.begin().then(() => rig.until(({ awaiting }) => awaiting)),
  'the review': (rig) => rig.begin({ privacy: 'manual' }).then(() => rig.until(({ privacy }) => privacy)),
  'the choice': (rig) => rig.begin({ hint: 'holiday' }).then(() => rig.until(({ choose }) => choose)),
  async 'the rate limit'(rig) {
    rig.script.answer = refuses(429);
    await rig.begin({});
    await rig.until(({ detail }) => detail.startsWith('Waiting'));
  },
  async 'a request in flight'(rig) {
    // This answer settles only through its abort signal, so the import could not end if the cancel
    // did not reach the request.
    rig.script.answer = ({ signal }) => new Promise((_, reject) => signal?.addEventListener('abort', reject));
    await rig.begin({});
    await rig.until(() => rig.asked.length > 0);
  },
};

test.each(Object.entries(WAITS))(
  'a cancel during %s ends it at once, and the next import starts clean',
  async (_, reach) => {
    const rig = await startImportRig();
    await reach(rig);
    // Taken just before the cancel. If both are unchanged afterwards, nothing more was sent and
    // the import did not sit out a pacing delay first.
    const [sent, at] = [rig.asked.length, rig.paceClock.elapsed()];
    rig.jobs.cancel();
    expect(await rig.ended()).toMatchObject({ state: 'cancelled', error: '', canRetry: false, awaiting: null });
    expect([rig.asked.length, rig.paceClock.elapsed(), rig.held]).toEqual([sent, at, []]);
    // Polled, because the folder and the recording are given back in the background after the job
    // has already ended.
    await expect.poll(rig.leftovers).toEqual([]);

    // Some of the waits leave behind an answer that refuses or hangs, which would disturb the next
    // import.
    rig.script.answer = () => undefined;
    await rig.begin();
    expect(await rig.until(({ awaiting }) => awaiting)).toMatchObject({ awaiting: 'go', go: null, choose: null });
  },
);

test('an import that does not stop is let go, and its late reports do not reach the next one', async () => {
  const rig = await startImportRig();
  rig.recording.ignoresCancel = true;
  await hangIn(rig, 'reading');
  rig.jobs.cancel();
  // A cancelled import that is still running keeps its place until the waiting time is over.
  expect(await rig.jobs.start('/films/next.mp4')).toEqual({ ok: false, error: 'A video is already being imported.' });
  await rig.clock.advance(8000);
  expect(rig.job().state).toBe('cancelled');

  await rig.begin();
  // Gives the first import time to send its late reports while the second is running. The
  // comparison at the end shows that none of them changed the new job.
  await rig.clock.advance(10_000);
  const next = await rig.until(({ awaiting }) => awaiting === 'go');
  rig.goOn();
  // One folder left means that the old import's has been removed and the new one still has its
  // own.
  await expect.poll(() => rig.jobs.scratchDirs()).toHaveLength(1);
  expect(rig.job()).toEqual(next);
});

/**
 * Two endings that keep the recording and the folder: a refusal with 401, which can be tried
 * again, and a hint that writes some procedures and leaves a rest.
 */
const KEPT: Record<string, (rig: ImportRig) => Promise<unknown>> = {
  paused(rig) {
    rig.script.answer = refuses(401);
    return rig.begin({});
  },
  'partly written': (rig) => rig.begin({ hint: 'printer' }),
};
/**
 * Putting away calls both dismissals, so that one entry serves the paused import as well as the
 * partly written one.
 */
const LETTING_GO: Record<string, (rig: ImportRig) => unknown> = {
  'put away': ({ jobs }) => [jobs.dismissFailed(), jobs.dismissRest()],
  'left for 30 minutes': ({ clock }) => clock.advance(30 * 60_000),
  'there at quit': ({ jobs }) => jobs.shutdown(),
};

for (const [what, reach] of Object.entries(KEPT)) {
  test.each(Object.entries(LETTING_GO))(`a ${what} import that is %s leaves nothing`, async (_, letGo) => {
    const rig = await startImportRig();
    await reach(rig);
    await rig.ended();
    // Makes sure that something is held beforehand; without this the empty list below would prove
    // nothing.
    expect(rig.leftovers()).toEqual([expect.stringMatching(/^ostrel-video-/), 'recording']);
    await letGo(rig);
    await expect.poll(rig.leftovers).toEqual([]);
    expect([rig.job().canRetry, rig.job().result?.rest]).toEqual([false, undefined]);
    expect([(await rig.jobs.retry()).ok, (await rig.jobs.writeMore([1])).ok]).toEqual([false, false]);
  });
}

test.each([...Object.entries(WAITS), ...Object.entries(KEPT)])(
  'when somebody else signs in during %s, nothing of the import is left to show, to send or to try again',
  async (_, reach) => {
    const rig = await startImportRig();
    await reach(rig);
    // The waits leave a running job, while the kept ones must first come to their end.
    if (rig.job().state !== 'running') await rig.ended();
    const sent = rig.asked.length;
    rig.jobs.forget();
    // Read without waiting: forget has to clear the status and tell the page before it returns.
    expect([rig.jobs.status().state, rig.told().state]).toEqual(['idle', 'idle']);
    await expect.poll(rig.leftovers).toEqual([]);
    // Both clocks move on by a minute, so that a timer still pending for a report or a new request
    // would fire and be noticed.
    await Promise.all([rig.clock.advance(60_000), rig.paceClock.advance(60_000)]);
    expect([rig.asked.length, rig.told().state, (await rig.jobs.retry()).ok]).toEqual([sent, 'idle', false]);
  },
);

test('quitting in the middle of a review leaves nothing', async () => {
  const rig = await startImportRig();
  await WAITS['the review']?.(rig);
  expect(await rig.jobs.shutdown()).toHaveLength(1);
  // Not polled, unlike elsewhere: once shutdown resolves, the clean-up must be finished, as the
  // program may end right after.
  expect(rig.leftovers()).toEqual([]);
});

test('a scratch folder that cannot be made refuses this import and not the next', async () => {
  const rig = await startImportRig();
  await rm(rig.temp, { recursive: true });
  await expect(rig.begin()).rejects.toThrow('its temporary folder could not be made');
  expect(rig.jobs.status().state).toBe('idle');
  // With the parent folder back, the next import must succeed, so the failed start may not leave
  // the place taken.
  await mkdir(rig.temp);
  await rig.begin({});
  expect((await rig.ended()).state).toBe('done');
});

test('frequent reports are thinned out, and the last one still reaches the page', async () => {
  const clock = fakeClock();
  const sent: unknown[] = [];
  const herald = createHerald((_, ...[job]) => void sent.push(job), clock);
  const { link } = createRun(newJob('v1', '/a.mp4', clock.now()), herald, clock);
  // The first report goes out at once. The second sets the timer and the third shares it, so two
  // messages arrive, the later one showing 3 of 3.
  for (const done of [1, 2, 3]) link.onProgress({ stage: 'privacy', done, total: 3 });
  await clock.advance(1000);
  expect(sent).toMatchObject([{ scan: { done: 1 } }, { scan: { done: 3, pct: 100, etaMs: 0 } }]);
});

test('the sweep takes only old scratch folders that no running program owns', async () => {
  const dir = tempFolder();
  // Setting the clock ahead makes folders created just now count as old.
  const clock = fakeClock(Date.now() + STALE_MS + 60_000);
  // The first three go: no process number, one above the highest that Linux gives out, and this
  // program's own without being in use. The parent process is another running program, so its
  // folder stays. The name "short" lacks the six characters that the others end in.
  const owners = {
    orphan: 'x',
    killed: 2 ** 22 + 1,
    ownold: process.pid,
    inuse1: process.pid,
    others: process.ppid,
    recent: 0,
    short: 0,
  };
  const at = (name: string) => path.join(dir, `ostrel-video-${name}`);
  for (const [name, pid] of Object.entries(owners)) {
    await mkdir(at(name));
    await writeFile(path.join(at(name), OWNER_FILE), String(pid));
  }
  // Has to follow the loop, since writing the owner file renews the folder's own time.
  await utimes(at('recent'), new Date(clock.now()), new Date(clock.now()));
  await symlink(at('short'), at('linked'));

  await sweepStaleScratch({ dir, keep: () => [at('inuse1')], clock, log() {} });
  // existsSync follows links, so "linked" is listed only if both the link and the folder behind it
  // survived.
  const left = [...Object.keys(owners), 'linked'].filter((name) => existsSync(at(name)));
  expect(left).toEqual(['inuse1', 'others', 'recent', 'short', 'linked']);
});
