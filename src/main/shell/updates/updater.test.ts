// The updater on the runtime's real component, against a signed feed on this computer.

import { spawn } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import { appendFileSync, existsSync, statSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { fakeGate } from '../../../../test/support/fake-gate.ts';
import { fakeRun } from '../../../../test/support/fake-run.ts';
import { tempFolder } from '../../../../test/support/temp-folder.ts';
import { type Publication, startUpdateFeed } from '../../../../test/support/update-feed.ts';
import { readRelease } from '../../../desktop/updates/release.ts';
import { createUpdates } from '../../../desktop/updates/updates.ts';
import { isNewer } from '../../../desktop/updates/versions.ts';
import type { Preferences } from '../../../shared/preferences.ts';
import { NOT_PACKAGED, type ReleaseChannel } from '../../../shared/requests/updates.ts';
import { makeVerifier } from './update-signature.ts';
import { createUpdater } from './updater.ts';

// With spy set, Vitest leaves the real spawn in place and only records its calls, so one test can
// really run the fetched installer while another asserts that nothing was started.
vi.mock('node:child_process', { spy: true });

/**
 * Builds a started updater with a fake gate and a fake clock, but with the real createUpdates and
 * fetch against a local feed. The updater reads unsaved, lockedTo and prefs through closures over
 * now, so a test can still change them after start by assigning to now.
 */
async function release({ platform = process.platform, packaged = true, prefs = {} as Preferences } = {}) {
  const feed = await startUpdateFeed(platform);
  const [gate, run, folder] = [fakeGate(), fakeRun(), path.join(tempFolder(), 'updates')];
  const now = { prefs, unsaved: false, lockedTo: null as ReleaseChannel | null, lastAct: () => {} };
  const described = readRelease(packaged ? feed.releaseFile : '', run.log);
  // Nothing quits here: the last act is kept on now, and the result is true because Object.assign
  // yields the object. A test calls now.lastAct() to play the moment of quitting.
  const quitThen = vi.fn((lastAct: () => void) => Boolean(Object.assign(now, { lastAct })));
  const updater = createUpdater({
    ...gate,
    run,
    updates: described
      ? createUpdates({ release: described, version: '1.2.3', folder, fetch, platform, quitThen })
      : undefined,
    preferences: { getPreferences: () => now.prefs },
    channelPolicy: () => ({ channel: now.lockedTo ?? 'stable', locked: now.lockedTo !== null }),
    verifySignature: async () => null,
    hasUnsavedWork: () => now.unsaved,
  });
  updater.start();
  // The answer is the download's alone: a refused check shows only in the download that follows
  // it.
  const fetchUpdate = () => gate.ask('updates-check').then(() => gate.ask('updates-download'));
  return { ...gate, ...updater, feed, run, now, quitThen, fetchUpdate, installer: path.join(folder, 'setup.sh') };
}

test('an update is found by itself, but fetched and installed only when asked and when nothing is unsaved', async () => {
  const { feed, run, now, events, ask, installer, quitThen } = await release();
  feed.publish();
  await run.clock.advance(5000);
  await expect.poll(() => events.at(-1)).toEqual(['update-available', { version: '99.0.0' }]);
  expect(existsSync(installer)).toBe(false);
  await ask('updates-download');
  expect(events.slice(-2).flat()).toEqual([
    'update-download-progress',
    { percent: 100 },
    'update-downloaded',
    { version: '99.0.0' },
  ]);
  // No permission bit may be left for the group or for others: a folder of mode 0o700 gives 0
  // here, one of 0o755 would give 0o055.
  expect(statSync(path.dirname(installer)).mode & 0o077).toBe(0);

  now.unsaved = true;
  expect([(await ask('updates-install')).ok, quitThen.mock.calls]).toEqual([false, []]);
  now.unsaved = false;
  // The reply comes before anything is installed; the installer starts only in the last act and
  // runs as its own process, hence the poll.
  expect(await ask('updates-install')).toEqual({ ok: true });
  now.lastAct();
  await expect.poll(feed.installed).toBe('stable --silent --restart');
});

// Each case departs from an honest publication in one point. 1.2.3-beta.1 is older than the
// running 1.2.3, because a trial precedes its release. The added # makes the file longer, while
// exec has as many letters as echo, so only a check of the content can tell that file apart.
test.each<[string, Publication]>([
  ['somebody else’s signature', { signedWith: generateKeyPairSync('ed25519').privateKey }],
  ['another channel’s record', { record: { channel: 'beta' } }],
  ['another system’s record', { record: { platform: 'aix' } }],
  ['an older version', { record: { version: '1.2.3-beta.1' } }],
  ['a name that leads elsewhere', { record: { file: '../setup.sh' } }],
  ['a longer file', { served: (honest) => `${honest}#` }],
  ['an altered file', { served: (honest) => honest.replace('echo', 'exec') }],
])('%s is neither kept nor run', async (_, publication) => {
  const { feed, fetchUpdate, ask, installer, quitThen } = await release();
  feed.publish(publication);
  expect([await fetchUpdate(), await ask('updates-install')]).toMatchObject([{ ok: false }, { ok: false }]);
  expect([existsSync(installer), quitThen.mock.calls]).toEqual([false, []]);
});

test('a file swapped after the download is not run, even at the last moment', async () => {
  const { feed, fetchUpdate, ask, installer, now } = await release();
  feed.publish();
  await fetchUpdate();
  appendFileSync(installer, '#');
  expect(await ask('updates-install')).toMatchObject({ ok: false, error: expect.stringContaining('has changed') });

  // The second round changes the file later, after the install was asked for but before the last
  // act, so the check made on asking cannot catch it.
  await fetchUpdate();
  await ask('updates-install');
  appendFileSync(installer, '#');
  // The spy is shared by the whole file, and spawns recorded in an earlier test could otherwise
  // count here.
  vi.mocked(spawn).mockClear();
  now.lastAct();
  expect(spawn).not.toHaveBeenCalled();
});

// The rig's verifySignature answers null, so there is no report to judge, and that counts as a
// refusal.
test('Windows keeps no installer whose code signature could not be checked', async () => {
  const { feed, fetchUpdate, installer } = await release({ platform: 'win32' });
  feed.publish();
  expect(await fetchUpdate()).toMatchObject({ error: expect.stringContaining('could not be checked') });
  expect(existsSync(installer)).toBe(false);
});

test('a beta is forgotten when the organisation locks the stable channel, and cannot be chosen again', async () => {
  const { feed, fetchUpdate, ask, now, events, reapplyChannel } = await release({ prefs: { releaseChannel: 'beta' } });
  feed.publish({ channel: 'beta' });
  expect(await fetchUpdate()).toEqual({ ok: true });
  // Pointing at the channel already in use must keep the fetched update, so the last event stays
  // update-downloaded.
  reapplyChannel();
  expect(events.at(-1)?.[0]).toBe('update-downloaded');

  // reapplyChannel takes the channel from the preferences and asks the policy only whether it can
  // be read, so both change together here.
  Object.assign(now, { lockedTo: 'stable', prefs: { releaseChannel: 'stable' } });
  reapplyChannel();
  expect(events.at(-1)?.[0]).toBe('update-not-available');
  expect(await ask('updates-set-channel', 'beta')).toEqual({
    ok: false,
    error: 'set_by_organization',
    channel: 'stable',
    locked: true,
    applied: true,
  });
  expect([await ask('updates-install'), await fetchUpdate()]).toMatchObject([{ ok: false }, { ok: false }]);
});

test('a checkout never checks, and a release not by itself when that is turned off', async () => {
  const [checkout, quiet] = [await release({ packaged: false }), await release({ prefs: { autoCheckUpdates: false } })];
  // In both cases start returns before it sets the timer: one has no updates, the other has the
  // preference at false.
  expect([checkout.run.clock.pending(), quiet.run.clock.pending()]).toEqual([0, 0]);
  expect(await checkout.ask('updates-check')).toEqual({ ok: false, error: NOT_PACKAGED });
  expect(await checkout.ask('updates-set-channel', 'beta')).toEqual({ ok: true, channel: 'beta', applied: false });
});

test('a feed that anybody on the way could answer makes no release', () => {
  const publicKey = generateKeyPairSync('ed25519').publicKey.export({ type: 'spki', format: 'pem' });
  const releaseAt = (feed: string) =>
    readRelease(path.join(tempFolder({ r: JSON.stringify({ feed, publicKey }) }), 'r'), () => {});
  expect([releaseAt('https://example.org/feed/')?.feed, releaseAt('http://example.org')]).toEqual([
    'https://example.org/feed',
    null,
  ]);
});

test('versions are ordered by their numbers, and a trial comes before its release', () => {
  // For each version, exactly those listed after it must count as newer, so an equal one does not.
  // beta.2 before beta.11 shows that parts are compared as numbers, and latest, which is no
  // version, is newer than none.
  const rising = ['1.2.3', '1.10.0-beta', '1.10.0-beta.2', '1.10.0-beta.11', '1.10.0-rc.1', '1.10.0', '2.0.0'];
  for (const [at, version] of rising.entries()) {
    expect([...rising, 'latest'].filter((other) => isNewer(other, version))).toEqual(rising.slice(at + 1));
  }
});

const SIGNER = 'CN="Ostrel, Inc.", O=Ostrel, S=Oregon';

// The first report passes although its path differs in case and slashes, ST replaces S and the
// fields are in another order. The fifth puts all its fields inside one quoted CN, so they must be
// parsed with their quotes, not searched for as text.
test.each([
  [{ path: 'c:/UPDATES/setup.exe', subject: 'CN="Ostrel, Inc.", ST=Oregon, O=Ostrel' }, null],
  [{ valid: false }, 'is not valid (code 0)'],
  [{ path: '' }, 'did not match'],
  [{ subject: `${SIGNER}, OU=Interns` }, 'someone else'],
  [{ subject: 'CN="Ostrel, Inc., O=Ostrel, S=Oregon"' }, 'someone else'],
  [{ issuer: 'CN=Trusty Code CA 7, O=Other' }, 'expected authority'],
  [{ issuer: 'O=Trusty' }, 'expected authority'],
])('a signature report with %o is refused as: %s', async (differences, refusal) => {
  const file = 'C:\\updates\\setup.exe';
  const report = {
    valid: true,
    code: '0',
    subject: SIGNER,
    issuer: 'CN=Trusty Code CA 7, O=Trusty',
    path: file,
    ...differences,
  };
  const expected = {
    signer: SIGNER,
    publishers: ['Ostrel, Inc.'],
    issuer: { organization: 'Trusty', namePattern: '^Trusty Code CA \\d+$' },
  };
  expect(
    await makeVerifier(
      async () => report,
      expected,
      () => {},
    )(file),
  ).toEqual(refusal && expect.stringContaining(refusal));
});
