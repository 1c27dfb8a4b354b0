/*
 * Drives the identity publisher and the identity runs together, on real temporary folders but with
 * a fake clock. Both parts are wired to one changeable open root, so a test can switch libraries
 * while a run is still going. A test starts a run by hand, moves the clock to release the reruns
 * that were planned, and reads the outcome from the publisher's current view. The order in which a
 * test switches the root, advances time and resolves promises is therefore part of what it checks.
 */
import { randomUUID } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { fakeClock } from '../../../../test/support/fake-clock.ts';
import { putFiles, tempFolder } from '../../../../test/support/temp-folder.ts';
import { createIdentityPublisher, type PublisherDeps } from './identity-publisher.ts';
import { createIdentityRuns, type IdentityRunDeps } from './identity-runs.ts';

const IDENTITY = '.ostrel_library/library.json';
const identityOf = (id: string) => JSON.stringify({ id });

/**
 * `deps` is spread after the defaults and handed to both parts, so one override such as `register`
 * or `fetchIdentity` reaches whichever of them uses it.
 */
function program(root: string, deps: Partial<PublisherDeps & IdentityRunDeps> = {}) {
  const open = { root };
  const clock = fakeClock();
  const lines: string[] = [];
  const shared = { clock, getActiveRoot: () => open.root, ...deps };
  const publisher = createIdentityPublisher({ send() {}, ...shared });
  const { runLibraryIdentity } = createIdentityRuns({
    publisher,
    stateDir: tempFolder(),
    log: (line) => lines.push(line),
    trash: (file) => fs.promises.rm(file),
    ...shared,
  });
  /** Lets time pass up to a rerun and waits until that has ended. */
  async function rerunAfter(ms: number) {
    // A run logs its state and then plans the next run without awaiting in between, so once this
    // line is there the next timer is set too. A line like "identity not established (deferred:
    // …)" does not match, because there the word follows a bracket.
    const runs = () => lines.filter((line) => /: (ready|deferred)/.test(line)).length;
    const before = runs();
    // Stopping one millisecond short shows that the rerun does not come early, and that exactly
    // one timer is pending.
    await clock.advance(ms - 1);
    expect(clock.pending()).toBe(1);
    await clock.advance(1);
    await vi.waitUntil(() => runs() > before, { interval: 2 });
  }
  return { open, clock, publisher, rerunAfter, run: (reason = 'startup') => runLibraryIdentity(open.root, reason) };
}

test('an identity that is still in the cloud does not hold up the start, and is looked for until it arrives', async () => {
  const [root, id] = [tempFolder({ [IDENTITY]: '' }), randomUUID()];
  const fetchIdentity = vi.fn(async () => false);
  const { run, rerunAfter, publisher, clock } = program(root, { fetchIdentity });
  await run();
  expect([publisher.current().state, fetchIdentity.mock.calls.length]).toEqual(['deferred', 0]);
  // The waits grow with every deferred run until they reach 300 s, and the wait after that is 300
  // s again.
  for (const seconds of [15, 30, 60, 120, 300]) await rerunAfter(seconds * 1000);

  fetchIdentity.mockImplementation(async () => {
    // The file holds the id in upper case while the published view gives it in lower case. No
    // timer is left afterwards, because this id was read and not minted.
    putFiles(root, { [IDENTITY]: identityOf(id.toUpperCase()) });
    return true;
  });
  await rerunAfter(300_000);
  expect([publisher.current().id, clock.pending()]).toEqual([id, 0]);
});

test('whoever finds their library’s folder empty hears where to look, until they begin anew', async () => {
  const [root, elsewhere] = [tempFolder(), tempFolder()];
  const { run, open, publisher } = program(root);
  // Without an argument the reason is 'startup', which means that nobody has asked for a new
  // library.
  const title = (reason?: string) => run(reason).then(() => publisher.current().notice?.title);
  const isGone = 'Your library isn’t in this folder any more';
  const renameAway = (to: string) => fs.renameSync(path.join(root, '.ostrel_library'), to);
  expect(await title()).toBeUndefined();

  // No run ever looks at this place, so the old id is not known at any other root and the folder
  // counts as emptied.
  renameAway(path.join(tempFolder(), 'renamed'));
  // The first of these runs mints a new id. The later two find that id, and keep the notice
  // because the stored record is marked as emptied and the folder is still empty.
  expect([await title(), await title('post-mint-settle'), await title()]).toEqual([isGone, isGone, isGone]);
  putFiles(root, { 'new.ostrel': '' });
  expect(await title()).toBeUndefined();

  fs.rmSync(path.join(root, 'new.ostrel'));
  renameAway(path.join(elsewhere, '.ostrel_library'));
  open.root = elsewhere;
  // This run has to come before the next one at `root`: it records the moved id at its new place,
  // and so the fresh mint at the old place is taken for a move.
  await run('root-change (move)');
  open.root = root;
  expect(await title()).toBeUndefined();
});

test('a slow run for the library that was left does not push out the open one', async () => {
  const stuck = Promise.withResolvers<boolean>();
  const { run, open, publisher } = program(tempFolder({ [IDENTITY]: '' }), { fetchIdentity: () => stuck.promise });
  // With the reason 'startup' the run would return without fetching, and would never get stuck
  // here.
  const slow = run('deferred-retry');
  open.root = tempFolder();
  const { id } = await run('root-change');
  stuck.resolve(false);
  await slow;
  expect(publisher.current()).toMatchObject({ state: 'ready', id });
});

test('a fresh id in a synced folder is registered only after it has had 15 minutes to lose', async () => {
  const register = vi.fn(async () => 'already' as const);
  const { run, rerunAfter, publisher, clock } = program(path.join(tempFolder({ 'Dropbox/x': '' }), 'Dropbox'), {
    register,
  });
  await run();
  // Minted at 0 s, the id settles at 900 s. Seven reruns 120 s apart reach 840 s, which leaves 60
  // s for the last one.
  for (let rerun = 0; rerun < 7; rerun++) await rerunAfter(120_000);
  expect(register).not.toHaveBeenCalled();
  await rerunAfter(60_000);
  await expect.poll(() => publisher.current().registration).toBe('already');
  expect(clock.pending()).toBe(0);
});

test('the answer to a question of the previous sign-in is dropped', async () => {
  const late = Promise.withResolvers<'elsewhere'>();
  let key = 'ana';
  const { run, publisher, clock } = program(tempFolder({ [IDENTITY]: identityOf(randomUUID()) }), {
    sessionKey: () => key,
    // The question asked for 'ana' stays open until `late` resolves. The run ends all the same,
    // since it does not await the registration.
    register: async () => (key === 'ana' ? late.promise : 'already'),
  });
  await publisher.resetRegistration(key);
  await run();
  key = 'ben';
  await publisher.resetRegistration(key);
  late.resolve('elsewhere');
  await clock.advance(0);
  expect([publisher.current().registration, publisher.registrationKey()]).toEqual(['already', 'ben']);
});

test('a folder inside another library gets no identity, and the person is told why', async () => {
  // The outer library's identity file is empty, yet that folder still counts as a library. The
  // direction mark in its name must not show up in the notice.
  const root = path.join(
    tempFolder({ [`Plant\u202e/${IDENTITY}`]: '', 'Plant\u202e/Lab/x': '' }),
    'Plant\u202e',
    'Lab',
  );
  const { run, publisher } = program(root);
  await run();
  expect(publisher.current()).toMatchObject({
    state: 'refused',
    notice: { title: 'Nested library', detail: expect.stringContaining('inside another Ostrel library (“Plant”)') },
  });
  expect(fs.readdirSync(root)).toEqual(['x']);
});

test('copies that appear beside the library are flagged at the next look, at most once a minute', async () => {
  const id = randomUUID();
  const top = tempFolder({ [`SOPs/${IDENTITY}`]: identityOf(id) });
  const { run, publisher, clock } = program(path.join(top, 'SOPs'));
  await run();
  expect(await publisher.recheck()).toEqual({ checked: true, changed: false });

  // Two of these names are reported. 'Archive' holds the same id under an unlike name, and 'SOPs
  // 2' has a like name but another id; the full stop in the pattern below rules out both.
  for (const name of ['SOPs (old)', 'sops copy', 'Archive']) putFiles(top, { [`${name}/${IDENTITY}`]: identityOf(id) });
  putFiles(top, { [`SOPs 2/${IDENTITY}`]: identityOf(randomUUID()) });
  expect(await publisher.recheck()).toEqual({ checked: false, changed: false });
  await clock.advance(60_000);
  expect(await publisher.recheck()).toEqual({ checked: true, changed: true });
  expect(publisher.current().notice?.detail).toMatch(
    /^Folders next to this library hold copies of it: “SOPs \(old\)”, “sops copy”\./,
  );
});
