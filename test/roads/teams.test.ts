// Working together in the real program: a team from its founding, what each role may do, and older folders.

import { cpSync, globSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { WRITES } from '../../src/main/gate/write-rules.ts';
import { createAppBridge, createCaptureBridge } from '../../src/shared/bridge-objects.ts';
import { BY_POSITION } from '../../src/shared/capabilities.ts';
import { pngPicture, readSop, writeSop } from '../support/sop-package.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { ADA } from '../support/test-service.ts';
import { foundOrg, person, registerLibrary } from '../support/test-team.ts';
import { answerDialog, changeLocation } from './dialogs.ts';
import { acceptAgreement, signIn, signUp, startSignedIn } from './first-steps.ts';
import { type Computer, newComputer, type Program } from './program.ts';
import { everyTextIn, screenOf, sopNamesIn } from './screen.ts';

const BO = person('bo');

async function restart(program: Program, computer: Computer): Promise<Program> {
  expect([program.faults, await program.quit()]).toEqual([[], 0]);
  return computer.start();
}

test('a team is founded, and a colleague joins, reads, edits without the service, exports under its banner and leaves', async () => {
  const adas = await newComputer();
  const { service } = adas;
  const ada = await adas.start();
  let on = screenOf(ada.page);
  await signUp(ada, service);
  await service.administer(`org create Acme --owner ${ADA.email}`);
  await on.button('Settings').click();
  await on.button('Manage your team').waitFor();
  await on.pick('Organization', 'Acme');
  await on.says('Choose a Acme library below to switch.');
  await on.pick('Library', 'New library…');
  await on.field('Library name').fill('Plant');
  await on.button('Create').click();
  await on.says('Library created. You’re working in it now.');
  await on.button('Settings').click();
  await on.startBlank('Clean the vat');
  await on.button('+ Text').last().click();
  await ada.page.keyboard.type('Stop the line.');
  await on.approve();
  const plant = path.join(adas.home, 'Documents', 'Plant');
  expect([ada.faults, await ada.quit(), await everyTextIn(plant)]).toEqual([[], 0, [['Stop the line.']]]);

  writeFileSync(path.join(service.dataDir, 'logo.png'), pngPicture(120, 40));
  await service.administer('set Acme branding.logo logo.png --locked');
  await service.administer('set Acme branding.sop_banner_text --locked', 'Controlled copy');
  await service.administer(`invite Acme ${BO.email}`);
  await service.addAccount(BO);
  const bos = await newComputer({ service });
  let bo = await bos.start();
  on = screenOf(bo.page);
  await acceptAgreement(bo);
  await signIn(bo, BO, { mayWrite: false });
  await on.button('Settings').click();
  await on.button('Join Acme').waitFor();
  await on.button('Join Acme').click();
  await on.says('You’ve joined Acme.');
  await changeLocation(bo, plant, 'Switch to that library');
  await bo.page.getByRole('img', { name: 'Set by Acme' }).nth(1).waitFor();
  await on.button('Settings').click();
  await on.says('You don’t have a role in this library yet');

  await service.administer(`role Plant ${BO.email} reader`);
  bo = await restart(bo, bos);
  on = screenOf(bo.page);
  await on.says('You’re a Reader in this library');
  await bo.page.getByRole('option', { name: 'Clean the vat' }).click();
  await on.says('Stop the line.');
  expect(await on.button('Edit').count()).toBe(0);

  await service.administer(`role Plant ${BO.email} editor`);
  bo = await restart(bo, bos);
  await expect
    .poll(() => readFileSync(path.join(bos.userData, 'library-roles/roles.json'), 'utf8'))
    .toContain('editor');
  await service.stop();
  bo = await restart(bo, bos);
  on = screenOf(bo.page);
  await on.edit('Clean the vat');
  await bo.page.getByLabel('Step 1 instruction').fill('Stop the line first.');
  await on.saved();
  await on.back();
  expect(await everyTextIn(plant)).toEqual([['Stop the line first.']]);

  const { manifest } = await readSop(path.join(plant, sopNamesIn(plant)[0] ?? ''));
  const exporting = bo.bridge('documentExportHtml', manifest.id);
  await answerDialog(bo, 'Save', (dialog) =>
    expect.poll(() => dialog.getByLabel('Path').inputValue()).toMatch(/html$/),
  );
  const exported = await exporting;
  expect(exported.ok && readFileSync(exported.path, 'utf8')).toMatch(
    /^(?=.*Controlled copy)(?=.*<img[^>]*data:image\/png)/s,
  );

  await service.start();
  await on.button('Settings').click();
  await on.button('Leave organization').click();
  await on.button('Leave Acme').click();
  await on.says('The folder open now isn’t one of this account’s libraries');
  expect([await bo.page.getByRole('img', { name: 'Set by Acme' }).count(), bo.faults]).toEqual([0, []]);
});

/** Where a page finds the way to each channel: the name of a bridge object, and of its member. */
async function membersByChannel(): Promise<Map<string, [object: string, member: string]>> {
  const found = new Map<string, [string, string]>();
  let calling: [string, string];
  const ask = async (channel: string) => found.set(channel, calling);
  const kit = { ask, tell() {}, listen: () => () => {}, publish() {}, pathOfFile: async () => '' };
  for (const [object, bridge] of Object.entries({
    ostrelApp: createAppBridge(kit),
    ostrel: createCaptureBridge(kit),
  })) {
    for (const [member, call] of Object.entries(bridge)) {
      calling = [object, member];
      await Promise.try(() => Reflect.apply(call, null, ['id', {}])).catch(() => {});
    }
  }
  return found;
}

/** Without the event log, in which a sweep may greet at any time. */
function bytesIn(folder: string) {
  const entries = ['**', '.ostrel_library/**'].flatMap((pattern) => globSync(path.join(folder, pattern))).sort();
  return entries
    .filter((entry) => !entry.startsWith(path.join(folder, '.ostrel_library', 'log')))
    .map((entry) => [entry, statSync(entry).isFile() && readFileSync(entry, 'base64')]);
}

test('a role reaches the disk: past the screens, and in the middle of an edit', async () => {
  const computer = await newComputer();
  const { service, library } = computer;
  const { id } = await writeSop(path.join(library, 'Plant', 'vat.ostrel'), {
    title: 'Clean the vat',
    steps: ['Drain.'],
  });
  await registerLibrary(computer, ADA, { members: [[BO, 'editor']] });
  const program = await startSignedIn(computer, BO);
  const { page } = program;
  const on = screenOf(page);

  /** Joining any organisation fetches the roles anew. */
  async function becomes(role: 'reader' | 'contributor') {
    await service.administer(`role Ostrel ${BO.email} ${role}`);
    await service.administer(`invite ${await foundOrg(service, role, ADA)} ${BO.email}`);
    const listed = await program.bridge('invitesMine');
    await program.bridge('inviteAccept', (listed.status === 'ok' && listed.invites[0]?.id) || '');
    await expect.poll(() => program.bridge('libraryCapabilitiesGet')).toMatchObject({ position: role });
  }

  await page.getByRole('treeitem', { name: 'Plant' }).click();
  await on.edit('Clean the vat');
  const before = bytesIn(library);
  // The page's time stands still, so that these words are not saved before the role has changed.
  await page.clock.install();
  await page.clock.pauseAt(Date.now() + 60_000);
  await page.getByLabel('Step 1 instruction').fill('Drain it twice.');
  const members = await membersByChannel();
  for (const role of ['contributor', 'reader'] as const) {
    await becomes(role);
    // Those whose need depends on the SOP are asked about a published one; finalising that changes nothing.
    const forbidden = Object.entries(WRITES).filter(([channel, { action }]) =>
      typeof action === 'string' ? !BY_POSITION[role][action] : channel !== 'document-finalize-version',
    );
    const passed = await page.evaluate(
      async ({ calls, id }) => {
        const replies = calls.map(async ([object = '', member = '']) => {
          const payload = member === 'documentMergeContent' ? { targetId: id } : id;
          return (await Object(window)[object][member](payload, {})).refused ? [] : [member];
        });
        return (await Promise.all(replies)).flat();
      },
      { calls: forbidden.map(([channel]) => members.get(channel) ?? [channel]), id },
    );
    expect([passed, forbidden.length > 15]).toEqual([[], true]);
  }

  await page.clock.resume();
  await on.says('Your role in this library doesn’t let you');
  await on.says('Drain it twice.');
  expect(bytesIn(library)).toEqual(before);
});

test('an older folder is added; restored from a backup it shows the folder check, and the password resets it', async () => {
  const computer = await newComputer();
  await writeSop(path.join(computer.library, 'vat.ostrel'), { title: 'Clean the vat', steps: ['Drain.'] });
  await computer.service.addAccount();
  let program = await computer.start();
  let on = screenOf(program.page);
  await acceptAgreement(program);
  await signIn(program, ADA, { mayWrite: false });
  await on.says(`Signed in as ${ADA.email} · Open folder: Ostrel`);
  await on.button('Add this folder').click();
  await answerDialog(program, 'Add it');
  await on.button('New SOP').first().click({ trial: true });

  const backup = path.join(tempFolder(), 'Ostrel');
  cpSync(computer.library, backup, { recursive: true });
  const libraryId = (await program.bridge('libraryIdentityGet')).id ?? '';
  expect(await program.bridge('libraryProofReset', libraryId, ADA.password)).toEqual({ ok: true });
  expect([program.faults, await program.quit()]).toEqual([[], 0]);
  writeFileSync(path.join(computer.userData, 'storage-config.json'), JSON.stringify({ root: backup }));
  const since = { [libraryId]: Date.now() - 3_600_000 };
  writeFileSync(path.join(computer.userData, 'library-proof', 'state.json'), JSON.stringify({ v: 1, since }));

  program = await computer.start();
  on = screenOf(program.page);
  await on.says('This folder doesn’t match “Ostrel” on your account.');
  await on.button('Reset folder check…').click();
  const password = program.page.getByLabel('Your Ostrel password');
  await password.fill('a guess');
  await password.press('Enter');
  await on.says('That password isn’t right.');
  expect(await password.inputValue()).toBe('');
  await password.fill(ADA.password);
  await on.button('Reset').click();
  await program.page.getByRole('region', { name: 'This library’s folder' }).waitFor({ state: 'detached' });
  expect(program.faults).toEqual([]);
});
