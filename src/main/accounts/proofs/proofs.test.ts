/*
 * Runs the proofs' rules end to end: simulated computers open real library folders and talk to a
 * test service, while a fake clock skips minutes or days. Most tests sign a user in, change the
 * folder or the service's answers, let the pending work finish and then look at the view, the
 * secrets on disk or the requests sent. Two computers given the same folder stand for a synced
 * library, and a copied folder for one that has gone its own way. Order matters throughout, since
 * a copy holds only the secrets that existed when it was made and a grace period starts with the
 * first look.
 */
import { cpSync, globSync, mkdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { fakeClock } from '../../../../test/support/fake-clock.ts';
import { type Running, teamComputer } from '../../../../test/support/team-computer.ts';
import { tempFolder } from '../../../../test/support/temp-folder.ts';
import { ADA, startTestService } from '../../../../test/support/test-service.ts';
import { person, registerAtService, registerLibrary } from '../../../../test/support/test-team.ts';
import { mintIdentity, readIdentity } from '../../storage/identity/identity-file.ts';
import { noteKnownRoot } from '../../storage/identity/known-roots.ts';
import { writeMovedMark } from '../../storage/identity/moved-mark.ts';
import { createProofLocations } from './proof-locations.ts';
import { mintSecret, proofDir, readSecrets } from './secrets.ts';

const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;

/**
 * Uses Ada's right password unless a test passes another one.
 */
const reset = ({ ask, openId }: Running, password = ADA.password) =>
  ask('library-proof-reset', { libraryId: openId(), password });
/**
 * Waits for the work under way first; otherwise the view could be from before the latest look at
 * the folder.
 */
const viewOf = ({ ask, catchUp }: Running) => catchUp().then(() => ask('library-proof-get'));

async function adasLibrary() {
  const service = await startTestService();
  const computer = teamComputer(service);
  return { service, computer, ada: await computer.signedIn() };
}

function copyOf(library: string, to = path.join(tempFolder(), 'Backup')): string {
  cpSync(library, to, { recursive: true });
  return to;
}

test('after a reset a copy links nobody, and its owner is told once that has lasted; a synced computer never is', async () => {
  const { service, computer, ada } = await adasLibrary();
  // Copied before the reset, so the copy has the old secret and lacks the one that the service
  // accepts afterwards. The synced computer opens the original folder and sees both.
  const copy = copyOf(computer.library);
  const [withCopy, synced] = [teamComputer(service, copy), teamComputer(service, computer.library)];
  const onSynced = await synced.signedIn();
  expect(await reset(ada)).toEqual({ ok: true });

  const thief = await teamComputer(service, copy).signedIn(person('bo'));
  const adding = thief.ask('org-libraries-add', { orgId: thief.personalOrg(), source: 'current' });
  expect(await thief.confirming(adding)).toMatchObject({ status: 'proof-mismatch' });

  const first = await withCopy.signedIn();
  // One minute short of the 30 that a mismatch must last.
  withCopy.skip(29 * MINUTE_MS);
  expect(await viewOf(first)).toEqual({ kind: 'none' });
  // The restart shows that the time is kept on disk: 29 minutes before it and 1 after it make the
  // 30, and exactly 30 is enough.
  await first.stop();
  withCopy.skip(MINUTE_MS);
  const second = await withCopy.start();
  expect(await viewOf(second)).toMatchObject({ kind: 'mismatch', missing: false, place: copy });
  // Without a connection the check answers 'unknown', which leaves the notice as it was instead of
  // taking it back.
  second.line.cut();
  expect((await viewOf(second)).kind).toBe('mismatch');

  await viewOf(onSynced);
  // Two days are beyond both grace periods, so 'none' here means that the folder matches, not that
  // the time is still running.
  synced.skip(2 * DAY_MS);
  expect(await viewOf(onSynced)).toEqual({ kind: 'none' });
});

test('a folder without secrets is reported after a day, and the password resets it', async () => {
  const { computer, ada } = await adasLibrary();
  rmSync(proofDir(computer.library), { recursive: true });
  // This look finds no secrets and starts the 24 hours; without it the skipped time would not
  // count.
  await viewOf(ada);
  computer.skip(DAY_MS - MINUTE_MS);
  expect(await viewOf(ada)).toEqual({ kind: 'none' });
  computer.skip(MINUTE_MS);
  expect(await viewOf(ada)).toMatchObject({ kind: 'mismatch', missing: true });

  // The password is judged only after a secret has been made, so this failed try leaves one in the
  // folder.
  expect(await reset(ada, 'a guess')).toEqual({
    ok: false,
    status: 'wrong-password',
    error: 'That password isn’t right.',
  });
  expect(await reset(ada)).toEqual({ ok: true });
  // One secret, not two: no time has passed since the wrong password, so the second try takes the
  // secret that the first one made.
  expect([(await readSecrets(computer.library)).secrets.length, await viewOf(ada)]).toEqual([1, { kind: 'none' }]);
});

test('secrets that wrong passwords left behind raise no alarm on another computer, and keep no link from being proved', async () => {
  const { service, computer, ada } = await adasLibrary();
  await registerLibrary(computer, person('bo'));
  await reset(ada);
  for (let tries = 0; tries < 5; tries++) {
    // Longer than the ten minutes in which a repeated try reuses its secret, so each wrong
    // password leaves a new one behind.
    computer.skip(11 * MINUTE_MS);
    await reset(ada, 'a guess');
  }
  // One from the first sign-in, one from the reset and five from the guesses: 1 + 1 + 5 = 7.
  expect((await readSecrets(computer.library)).secrets).toHaveLength(7);

  const other = teamComputer(service, computer.library);
  const onOther = await other.signedIn();
  other.skip(DAY_MS);
  // Forgets the requests of the sign-in, so that the count below covers only the look that
  // follows.
  onOther.line.sent.length = 0;
  expect(await viewOf(onOther)).toEqual({ kind: 'none' });
  expect(onOther.line.sent.filter(({ route }) => route.endsWith('/check'))).toHaveLength(1);

  // Bo's link has to be proved from a folder in which five of the seven secrets were never
  // accepted by the service.
  const bo = await teamComputer(service, computer.library).signedIn(person('bo'));
  expect(bo.accounts.roles.libraries()).toMatchObject([{ linked: true, proof: { proved: true } }]);
});

test.each<[string, (folder: string) => void]>([
  ['a link', (folder) => symlinkSync(tempFolder(), folder)],
  ['half synced', (folder) => putInto(folder, '0123456789abcdef.json', '{"v":1,"sec')],
  ['still in iCloud', (folder) => putInto(folder, '.0123456789abcdef.json.icloud', '')],
  ['of a newer format', (folder) => putInto(folder, '0123456789abcdef.json', '{"v":2}')],
  ['spelled in capitals', (folder) => mkdirSync(folder.replace(/proof$/, 'Proof'))],
])('a proof folder that is %s gets no new secret and raises no alarm', async (_, spoil) => {
  const { computer, ada } = await adasLibrary();
  // The folder must be gone first, because the link and the new folders are created under the same
  // name.
  rmSync(proofDir(computer.library), { recursive: true });
  spoil(proofDir(computer.library));
  await viewOf(ada);
  // Long enough for a folder without secrets to be reported. That it isn't shows that a folder
  // which can't be read whole doesn't count as empty.
  computer.skip(2 * DAY_MS);
  // The view is taken before the reset. 'no-folder' comes back before any reset request is sent,
  // even though the password is right.
  expect([await viewOf(ada), await reset(ada)]).toMatchObject([{ kind: 'none' }, { status: 'no-folder' }]);
});

function putInto(folder: string, name: string, content: string): void {
  mkdirSync(folder);
  writeFileSync(path.join(folder, name), content);
}

test('no secret is in a request, a log, a state file or the service’s data', async () => {
  const { service, computer, ada } = await adasLibrary();
  await reset(ada);
  await ada.catchUp();
  const files = [computer.userData, service.dataDir].flatMap((folder) => globSync(path.join(folder, '**')));
  // Read as latin1, each byte becomes one character, so files that are not text can be searched as
  // well.
  const stored = files.filter((file) => statSync(file).isFile()).map((file) => readFileSync(file, 'latin1'));
  const everything = JSON.stringify([ada.line.sent, ada.logged, ada.events, service.logged, stored]);
  const { secrets } = await readSecrets(computer.library);
  // Guards against a search that proves nothing: there must be two secrets to look for, and the
  // library's id, which is expected in the data, must be found.
  expect([secrets.length, everything.includes(ada.openId())]).toEqual([2, true]);
  for (const { secret } of secrets) expect(everything).not.toContain(secret);
});

/** A library from before there were proofs, which this computer made. */
async function withoutProof() {
  const service = await startTestService();
  const computer = teamComputer(service);
  const ada = await computer.start();
  // Registered at the service directly while Ada is not signed in, so no proof goes along. Each
  // test signs her in when its folders are ready.
  await registerAtService(service, ADA, { id: ada.openId() });
  // A function, because the value changes during a test and has to be read anew each time.
  const isSet = () => ada.accounts.roles.libraries()[0]?.proof?.set;
  return { service, computer, ada, isSet };
}

test('a library without a proof gets one only from a folder that this computer trusts, and the user says which', async () => {
  const { service, computer, ada, isSet } = await withoutProof();
  // The copy is opened on another computer, which neither made the library nor knew it earlier.
  // Signing in there must not create a secret.
  const stranger = await teamComputer(service, copyOf(computer.library)).signedIn();
  expect((await readSecrets(stranger.root())).state).toBe('absent');

  // Lies beside the library, where the search for duplicates looks. It has to exist before the
  // sign-in, or the open folder would be the only one and no question would come up.
  copyOf(computer.library, `${computer.library} copy`);
  await ada.signIn();
  // Two folders hold the library, but only the trusted one is offered, so the list has a single
  // entry with key 0.
  expect([await viewOf(ada), isSet()]).toMatchObject([{ kind: 'ask', folders: [{ key: 0, open: true }] }, false]);
  const choose = (key: number) => ada.ask('library-proof-choose', { libraryId: ada.openId(), key });
  // Key 1 stands for no offered folder and is refused; key 0 is the open folder.
  expect([await choose(1), await choose(0)]).toMatchObject([{ ok: false }, { ok: true }]);
  expect([await ada.ask('library-proof-get'), isSet()]).toEqual([{ kind: 'none' }, true]);
});

test('the folder that a library has left is none to choose from', async () => {
  const [left, library, stateDir, identityDir] = [tempFolder(), tempFolder(), tempFolder(), tempFolder()];
  const { id } = await mintIdentity(library, new Date(), () => {}).then(() => readIdentity(library));
  if (!id) throw new Error('the library has no identity');
  // Copied after the identity was minted, so both folders carry the same id.
  cpSync(library, left, { recursive: true });
  const seen = { id, minted: true, emptied: false, at: '2026-01-01' };
  // Both must be on record before the first claim, because that claim takes over the known folders
  // as trusted, and it does so only once.
  for (const root of [left, library]) await noteKnownRoot(identityDir, { root, ...seen });
  const locations = createProofLocations({ stateDir, identityDir, log() {}, clock: fakeClock() });
  expect(await locations.claim(id, library)).toMatchObject({ status: 'ask' });
  // The mark takes the old folder out of the search. One folder remains, so the same claim now
  // needs no choice.
  await writeMovedMark(left, { to: library, copied: new Map() });
  expect(await locations.claim(id, library)).toEqual({ status: 'one', root: library });
});

test('a copy is trusted no more when the key store is unlocked only after it was opened', async () => {
  const { service, computer } = await withoutProof();
  const other = teamComputer(service, copyOf(computer.library));
  const unlocked = Promise.withResolvers<void>();
  // Unlocking hangs until the test resolves it, which happens only after the start, when the copy
  // is already open.
  other.vault.unlock = () => unlocked.promise;
  const ada = await other.start();
  unlocked.resolve();
  await ada.signIn();
  expect((await readSecrets(ada.root())).state).toBe('absent');
});

test('a service that wants a fresh sign-in gets one prompt, at a quiet moment, and none for a week after one', async () => {
  const { computer, ada } = await withoutProof();
  const results = [{ id: ada.openId(), status: 'sign_in_again' }];
  // Answers each batch of proofs with a wish for a fresh sign-in, however often it is sent.
  ada.line.tap(/^POST \/libraries\/proofs$/, async () => Response.json({ results }));
  const prompts = () => ada.events.filter(([event]) => event === 'auth-required').length;
  await ada.signIn();
  // Still within the week after the sign-in, so the refusal must not lead to a prompt.
  computer.skip(6 * DAY_MS);
  await ada.catchUp();
  expect(prompts()).toBe(0);

  let isBusy = true;
  ada.accounts.busyWhile(() => isBusy);
  // The seventh day is reached, but the app is busy, so the prompt has to wait.
  computer.skip(DAY_MS);
  await ada.catchUp();
  await ada.timers.advance(10_000);
  expect(prompts()).toBe(0);
  // The flag is read through the callback, so the next ten seconds find the app idle and the
  // prompt comes.
  isBusy = false;
  await ada.timers.advance(10_000);
  await ada.catchUp();
  // The refused tries have not piled up secrets: there is one prompt and still one secret.
  expect([prompts(), (await readSecrets(computer.library)).secrets.length]).toEqual([1, 1]);
});

test('among very many secrets the remembered one is still read, and a sync’s second copy counts once', async () => {
  const library = tempFolder();
  // An empty folder gets no secret, so the test makes the proof folder and its files by hand.
  expect(await mintSecret(library, 0, () => {})).toBeNull();
  mkdirSync(proofDir(library), { recursive: true });
  const put = (name: string, letter: string) =>
    writeFileSync(path.join(proofDir(library), name), JSON.stringify({ v: 1, secret: letter.padEnd(43, '_') }));
  for (let number = 0; number < 40; number++) put(`${`${number}`.padStart(16, '0')}.json`, `${number}`);
  // Holds the same secret as number 0, under the kind of name that a sync gives to a second copy.
  put('0000000000000000 (conflict).JSON', '0');
  put('ffffffffffffffff.json', 'kept');

  const { secrets } = await readSecrets(library, ['ffffffffffffffff.json']);
  // There are 42 files with 41 different secrets, more than are read. The remembered file sorts
  // last by name and would be the first to miss out, yet it is among the 31.
  expect([secrets.length, secrets.at(-1)?.name]).toEqual([31, 'ffffffffffffffff.json']);
});
