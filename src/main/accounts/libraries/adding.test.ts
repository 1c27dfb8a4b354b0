/*
 * Runs whole programs against a test service and checks how libraries come to be added, unasked on
 * a first run or at the user's wish. Each test starts its own service and computers, drives them
 * through the requests that the pages use, and answers the questions that come up. Results are
 * read from three sides: the reply, the rights the program then has, and the requests that went
 * over its line. That line can also be tapped or held, which lets a test lose an answer or slip a
 * change into a wait.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { writeSop } from '../../../../test/support/sop-package.ts';
import { type Running, teamComputer } from '../../../../test/support/team-computer.ts';
import { tempFolder } from '../../../../test/support/temp-folder.ts';
import { ADA, startTestService } from '../../../../test/support/test-service.ts';
import { foundOrg, person, registerLibrary, tokenOf } from '../../../../test/support/test-team.ts';
import { fieldsOf } from '../../../shared/plain.ts';
import { identityPath } from '../../storage/identity/identity-file.ts';
import { mintSecret, proofsFor, readSecrets } from '../proofs/secrets.ts';
import { folderNameOf } from '../short-path.ts';

const BO = person('bo');
/**
 * Anchored at both ends, so other routes under /libraries, such as the proof check, are not
 * counted.
 */
const REGISTER = /^POST \/libraries\/register$/;

const addCurrent = (program: Running, orgId = program.personalOrg()) =>
  program.ask('org-libraries-add', { orgId, source: 'current' });
/**
 * Looks at what was sent and not at replies, which is how a test can show that a refusal came
 * before any registration.
 */
const registrations = ({ line }: Running) => line.sent.filter(({ route }) => REGISTER.test(route));

/** Ada is signed in, with a folder open that holds an SOP and is nobody's library. */
async function olderFolder() {
  // The SOP is written before the program starts, so the folder is no empty one when the first
  // sign-in looks at it.
  const service = await startTestService();
  const computer = teamComputer(service);
  await writeSop(path.join(computer.library, 'pump.ostrel'), { title: 'Start the pump' });
  return { service, computer, ada: await computer.signedIn() };
}

test.each([
  ['its own disk', undefined],
  ['a folder that a cloud syncs', 'Dropbox'],
])('a new account on %s can write as soon as its check has answered', async (_, synced) => {
  const service = await startTestService();
  await service.addAccount();
  // In the first row synced is undefined, so teamComputer gets no folder and uses its own. In the
  // second the path has a “Dropbox” part.
  const ada = await teamComputer(service, synced && path.join(tempFolder(), synced, 'SOPs')).start();
  await ada.ask('auth-login', ADA);
  await ada.ask('auth-check');
  // The empty list of questions matters as much as the rights: the library was added without
  // asking.
  expect([ada.rights(), ada.questions]).toEqual(['owner (org-owner)', []]);
});

test('a service that does not say whether an account is new decides nothing, and the next answer counts', async () => {
  const service = await startTestService();
  await service.addAccount();
  const ada = await teamComputer(service).start();
  // Passes the real answer on without its first_run_pending field. The function that tap returns
  // takes the tap off again, so the second check sees the field.
  const answerAsBefore = ada.line.tap(/^GET \/auth\/check$/, async (pass) => {
    const { first_run_pending: _, ...account } = fieldsOf(await (await pass()).json());
    return Response.json(account);
  });
  await ada.ask('auth-login', ADA);
  await ada.ask('auth-check');
  // Proves that the missing field led to no attempt at all, not to one that was refused.
  expect(registrations(ada)).toEqual([]);
  answerAsBefore();
  await ada.ask('auth-check');
  expect(ada.rights()).toBe('owner (org-owner)');
});

test('no folder is added unasked that holds SOPs, was made elsewhere, or is an invited person’s', async () => {
  const { service, computer, ada } = await olderFolder();
  await foundOrg(service, 'Acme', ADA);
  await service.administer(`invite Acme ${BO.email}`);
  const elsewhere = teamComputer(service);
  await (await elsewhere.start()).stop();
  // One program for each reason, in the order of the title: Ada's folder holds an SOP, Bo is
  // invited to Acme, and Cy opens a folder that another computer made into a library.
  const programs = [
    ada,
    await teamComputer(service).signedIn(BO),
    await teamComputer(service, elsewhere.library).signedIn(person('cy')),
  ];

  expect(programs.map(({ rights }) => rights())).toEqual(Array(3).fill('reader (not-added-to-an-org)'));
  expect(programs.flatMap(registrations)).toEqual([]);
  expect(readFileSync(path.join(computer.userData, 'first-run-library.json'), 'utf8')).toContain(
    'not-created:holds-sops',
  );
});

test('the open folder is added after a question that says what it holds, and not without a yes', async () => {
  const { ada } = await olderFolder();
  // Not awaited yet, since the reply cannot come until the question is answered; awaiting here
  // would hang the test.
  const declined = addCurrent(ada);
  await expect
    .poll(() => ada.questions)
    .toMatchObject([
      {
        message: 'Add “Ostrel” to your libraries?',
        detail: expect.stringMatching(/holds 1 SOP\.\n\nYou’re signed in as ada@/),
      },
    ]);
  // Button 1 is Cancel. The reply is still ok, marked as canceled, and no registration went out.
  ada.questions.pop()?.answer(1);
  expect([await declined, registrations(ada)]).toEqual([{ ok: true, canceled: true }, []]);

  expect(await ada.confirming(addCurrent(ada))).toEqual({ ok: true, status: 'registered', libraryId: ada.openId() });
  expect(ada.rights()).toBe('owner (org-owner)');
});

/**
 * One change for each thing that an add depends on: who is signed in, what the identity file says,
 * and which folder is open.
 */
const CHANGES: Record<string, (program: Running) => Promise<unknown>> = {
  account: ({ ask }) => ask('auth-login', BO),
  'identity file': async ({ root }) => writeFileSync(identityPath(root()), JSON.stringify({ id: randomUUID() })),
  // Opens another folder by way of an add of its own, so registrations for that folder can appear
  // on the same line.
  async root(program) {
    program.desktop.prompts.folder = async () => tempFolder();
    await program.ask('org-libraries-add', { orgId: program.personalOrg(), source: 'folder' });
  },
};

// Three changes at two waits make six cases. The first wait comes before anything is sent, the
// second after the first registration has gone out.
test.each(
  Object.keys(CHANGES).flatMap((what) => [
    [what, 'the question'],
    [what, 'the first answer'],
  ]),
)('nothing is added when the %s changes during %s', async (what, wait) => {
  const { service, ada } = await olderFolder();
  await tokenOf(service, BO);
  // Kept from before the change, because afterwards openId may name another library.
  const id = ada.openId();
  const change = () => CHANGES[what]?.(ada);
  let reply: unknown;
  if (wait === 'the question') reply = await ada.confirming(addCurrent(ada), change);
  else {
    // Holds back the service's answer to the first registration. The change is made once that
    // answer exists, and then it is let through, so the program learns of both in a fixed order.
    const late = ada.line.hold(REGISTER);
    const adding = ada.confirming(addCurrent(ada));
    await late.answered.then(change).then(late.release);
    reply = await adding;
  }
  expect(reply).toMatchObject({ ok: false, status: expect.stringMatching(/^(changed|settling)$/) });
  // Counts just the bodies with the old id, which leaves out the other folder's add. A change
  // during the question means none was sent; during the first answer, the one already under way
  // and no second.
  expect(registrations(ada).filter(({ body }) => body.includes(id))).toHaveLength(wait === 'the question' ? 0 : 1);
});

test.each([
  ['its answer is lost', true],
  ['the program ends before it is sent', false],
])('a registration can be made again when %s', async (_, arrives) => {
  const { service, computer, ada } = await olderFolder();
  // Registrations with known_only go through, so the break hits the one that carries a new proof.
  // With arrives true the service handles it before the error is thrown; otherwise it hears
  // nothing. The program sees “offline” both times.
  ada.line.tap(REGISTER, async (pass, body) => {
    if (body.includes('known_only')) return pass();
    if (arrives) await pass();
    throw new Error('the line went dead');
  });
  expect(await ada.confirming(addCurrent(ada))).toMatchObject({ ok: false, status: 'offline' });
  await ada.stop();

  // A fresh start on the same computer has nothing in memory from the first try, so the second add
  // has to manage with what was saved.
  const again = await computer.start();
  await again.ask('auth-check');
  await again.catchUp();
  expect(await again.confirming(addCurrent(again))).toMatchObject({ ok: true });
  const [id, token] = [again.openId(), await service.logIn()];
  const body = { proofs: proofsFor(id, (await readSecrets(computer.library)).secrets) };
  // One library, not two: where the first registration did arrive, repeating it must not list the
  // folder twice. The check after it shows that the service holds a proof matching the secrets in
  // the folder.
  expect((await service.call('GET /libraries', { token })).body.libraries).toHaveLength(1);
  expect((await service.call(`POST /libraries/${id}/proof/check`, { token, body })).body.match).toBe(true);
});

test('a library is linked also when its proof lies behind many that were never accepted', async () => {
  const service = await startTestService();
  const computer = teamComputer(service);
  await registerLibrary(computer);
  // Five more secrets, each given a later time than the last, none of which the service was told
  // about. The accepted one is therefore the oldest, and an add that offered just the newest would
  // fail.
  for (let later = 1; later <= 5; later++) await mintSecret(computer.library, Date.now() + later, () => {});
  const bo = await computer.signedIn(BO);
  expect(await bo.confirming(addCurrent(bo))).toMatchObject({ ok: true, status: 'linked' });
  expect(bo.rights()).toBe('ungoverned (linked-personal-library)');
});

test('a new library is made in a place, opened and added, and its organisation becomes the active one', async () => {
  const service = await startTestService();
  const orgId = await foundOrg(service, 'Acme', ADA);
  const computer = teamComputer(service);
  const ada = await computer.signedIn();
  const offer = await ada.ask('library-new-places', { orgId });
  const placeId = (offer.ok && offer.defaultId) || '';
  const create = (name: string, place = placeId) =>
    ada.ask('org-libraries-add', { orgId, source: 'new', name, placeId: place });

  expect(await ada.ask('library-new-preview', { name: 'Ostrel', placeId })).toMatchObject({
    problem: expect.stringContaining('already a folder'),
  });
  expect(await create(' ')).toEqual({ ok: false, error: 'Give the library a name.' });
  // 90 characters, but 270 bytes in UTF-8 at three bytes each, so the limit has to be met in bytes
  // and not in characters.
  expect(await create('手'.repeat(90))).toMatchObject({ error: expect.stringContaining('too long') });
  // A real path in place of an id that was offered: a page cannot name a folder of its own
  // choosing.
  expect(await create('Plant', computer.home)).toMatchObject({ error: expect.stringContaining('isn’t available') });
  // Picks the open library itself as the place, so a folder made there would be nested inside it.
  ada.desktop.prompts.folder = async () => computer.library;
  const picked = await ada.ask('library-new-pick');
  expect(await create('Plant', picked.ok ? picked.place?.id : '')).toMatchObject({
    error: expect.stringContaining('inside another'),
  });
  // The refusal must leave no folder behind in the open library.
  expect(existsSync(path.join(computer.library, 'Plant'))).toBe(false);

  expect(await create('../Plant: 1')).toMatchObject({ ok: false });
  // The slash becomes a dash, so the name makes one folder, “Plant-1”, and not a folder within
  // another.
  expect(await create('Plant/1')).toMatchObject({ ok: true, status: 'registered' });
  expect([ada.root(), ada.accounts.orgPicker.activeOrgId()]).toEqual([
    path.join(computer.home, 'documents', 'Plant-1'),
    orgId,
  ]);
  expect(await service.administer('org show Acme')).toContain('Plant-1 (managed)');
});

test('a picked folder of another organisation is opened, and refused in plain words', async () => {
  const service = await startTestService();
  const library = path.join(tempFolder(), 'Theirs');
  // Bo registers the library, so it belongs to an organisation that Ada is not in.
  await registerLibrary({ service, library }, BO, {});
  const ada = await teamComputer(service).signedIn();
  const add = (folder: string) => {
    ada.desktop.prompts.folder = async () => folder;
    return ada.ask('org-libraries-add', { orgId: ada.personalOrg(), source: 'folder' });
  };
  mkdirSync(path.join(library, 'Inner'));
  expect(await add(path.join(library, 'Inner'))).toMatchObject({ error: expect.stringContaining('can’t be nested') });
  expect(await ada.confirming(add(library))).toMatchObject({ ok: false, status: 'elsewhere' });
  // The refusal comes after the switch: Bo's folder stays open for Ada, without the right to
  // create an SOP in it.
  expect([ada.root(), ada.accounts.roles.current().can.createSop]).toEqual([library, false]);
});

test('the top of a drive has a name', () => {
  // These roots have no last path part to serve as a name, so the drive letter or a general word
  // stands in; “/srv/Plant” shows the ordinary case.
  expect(['S:\\', 's:', '/', '/srv/Plant'].map(folderNameOf)).toEqual(['Drive S', 'Drive S', 'Library', 'Plant']);
});
