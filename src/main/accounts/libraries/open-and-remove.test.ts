/*
 * Runs the library requests of signed-in users against a test service and real temporary folders,
 * and checks both the replies and what is open afterwards. Most cases start from threeLibraries,
 * which leaves Ada's personal library open with two team libraries closed beside it, and then
 * change one thing at a time. The steps within a test depend on each other: each expectation
 * relies on the library, organisation or folder that the step before has left. One case calls
 * orgLibrariesView directly, with hand-made facts instead of a computer.
 */
import { readdirSync, renameSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { fakeGate } from '../../../../test/support/fake-gate.ts';
import { type Running, teamComputer } from '../../../../test/support/team-computer.ts';
import { tempFolder } from '../../../../test/support/temp-folder.ts';
import { ADA, startTestService } from '../../../../test/support/test-service.ts';
import { foundOrg, person, registerLibrary } from '../../../../test/support/test-team.ts';
import { identityPath } from '../../storage/identity/identity-file.ts';
import { orgLibrariesView } from './org-libraries.ts';

/**
 * Goes through the same two requests as the page: the first offers places, the second adds the
 * library at the default one. A failed step gives an empty id instead of throwing, so it shows up
 * in the later expectations.
 */
async function startLibrary({ ask }: Running, orgId: string, name: string): Promise<string> {
  const offer = await ask('library-new-places', { orgId });
  const reply = await ask('org-libraries-add', {
    orgId,
    source: 'new',
    name,
    placeId: (offer.ok && offer.defaultId) || '',
  });
  return (reply.ok && reply.libraryId) || '';
}

/** Ada has her personal library and two of Acme on her computer; the personal one is open. */
async function threeLibraries() {
  const service = await startTestService();
  const orgId = await foundOrg(service, 'Acme', ADA);
  const computer = teamComputer(service);
  const ada = await computer.signedIn();
  const own = ada.openId();
  // The awaits run in order, so Plant is added after Lab and is the team's last-used library; the
  // first test counts on that.
  const [lab, plant] = [await startLibrary(ada, orgId, 'Lab'), await startLibrary(ada, orgId, 'Plant')];
  // Without an orgId the handler falls back to the personal organisation, which brings Ada's own
  // library back.
  await ada.ask('orgs-select', {});
  const folderOf = (name: string) => path.join(computer.home, 'documents', name);
  return { service, computer, ada, orgId, own, lab, plant, folderOf };
}

test('picking an organisation lands in its last-used library, else asks, and never leaves the wrong one active', async () => {
  const { ada, orgId, own, lab, plant, folderOf } = await threeLibraries();
  const personal = ada.personalOrg();
  expect(ada.openId()).toBe(own);
  // Lab and Plant can both be opened, so their number does not decide; the last-used one does, and
  // that is Plant.
  expect(await ada.ask('orgs-select', { orgId })).toMatchObject({ landing: 'opened', activeOrgId: orgId });
  expect(ada.openId()).toBe(plant);
  // Plant is open by now, so the same pick opens nothing.
  expect(await ada.ask('orgs-select', { orgId })).toMatchObject({ landing: 'stay' });
  expect(await ada.ask('orgs-select', { orgId: 'nobody' })).toMatchObject({
    status: 'unknown-org',
    activeOrgId: orgId,
  });

  // The handler puts the wanted id in lower case before it compares, so an id in capitals finds
  // its row.
  await ada.ask('org-libraries-open', { orgId: personal, libraryId: own.toUpperCase() });
  expect(await ada.ask('org-libraries-forget', { libraryId: plant })).toMatchObject({ ok: true, unlinked: 1 });
  // Plant has been forgotten and Lab is no longer where it was, so no folder is left to open. The
  // picked organisation is then only pending, and the personal one stays active.
  renameSync(folderOf('Lab'), folderOf('Unplugged'));
  expect(await ada.ask('orgs-select', { orgId })).toMatchObject({
    landing: 'choose',
    pendingOrgId: orgId,
    activeOrgId: personal,
  });
  expect(await ada.ask('org-libraries-open', { orgId, libraryId: lab })).toMatchObject({
    error: 'That library isn’t on this computer yet.',
  });
  // Both libraries were made under a folder called documents, so that word in the reply would mean
  // that a path had reached the page.
  expect(JSON.stringify(await ada.ask('org-libraries-list', { orgId }))).not.toContain('documents');
});

test('a download that is cancelled switches neither the library nor the organisation', async () => {
  const { ada, orgId, own, lab, folderOf } = await threeLibraries();
  // An emptied identity file makes the folder count as 'syncing', which is the state that calls
  // for the downloader.
  writeFileSync(identityPath(folderOf('Lab')), '');
  // Registers the handlers a second time on a gate of their own, over the same accounts, so that
  // the downloader can be replaced by one that reports a cancel. The other functions reject, so an
  // attempt to switch could not give the reply expected below.
  const { guardedHandle, ask } = fakeGate();
  const unused = () => Promise.reject(new Error('not meant to be called'));
  ada.accounts.answerLibraryRequests({
    guardedHandle,
    setStorageRoot: unused,
    countLibraryItems: unused,
    documentsDir: '',
    mainWindow: () => null,
    prompts: ada.desktop.prompts,
    markerDownloader: { run: async () => ({ ok: false, canceled: true }) },
  });
  expect(await ask('org-libraries-list', { orgId })).toMatchObject({
    libraries: [{ state: 'syncing' }, { state: 'here' }],
  });
  // A cancel is an ok reply, so ok alone must not be enough to activate the organisation; the next
  // line checks that it was not.
  expect(await ask('org-libraries-open', { orgId, libraryId: lab })).toEqual({ ok: true, canceled: true });
  expect([ada.openId(), ada.accounts.orgPicker.activeOrgId()]).toEqual([own, ada.personalOrg()]);
});

test('on macOS a suggested folder is found by itself, and a locked one is the only one that counts', async () => {
  const service = await startTestService();
  const homedir = tempFolder();
  // The library lies at Plant in the home folder, but this computer has not opened it, so only a
  // suggestion can lead to it.
  const { id, orgId } = await registerLibrary({ service, library: path.join(homedir, 'Plant') }, ADA, {});
  const ada = await teamComputer(service).signedIn(ADA, { system: { platform: 'darwin', homedir } });
  async function suggest(words: string) {
    await service.administer(`folder ${id} ${words}`);
    await ada.catchUp();
    return ada.ask('org-libraries-list', { orgId });
  }

  // A folder suggested for Windows gives no path on macOS, and its lock then has no effect either.
  expect(await suggest('--windows C:\\Plant --locked')).toMatchObject({
    libraries: [{ state: 'not-here', suggested: false }],
  });
  expect(ada.accounts.managedSettings.lockedLibraryPath(id)).toBeNull();
  expect(await suggest('--macos ~/Plant')).toMatchObject({
    libraries: [{ state: 'here', suggested: true, pathLocked: false }],
  });
  expect(await ada.ask('orgs-select', { orgId })).toMatchObject({ landing: 'opened' });
  // Plant is open at this point, yet the lock points to a folder that does not exist. Since a
  // locked path is the only candidate, the row reads 'not-here' in spite of the open copy.
  expect(await suggest('--macos ~/Other --locked')).toMatchObject({
    libraries: [{ state: 'not-here', pathLocked: true }],
  });
  expect(await ada.ask('storage-get-location')).toMatchObject({ pathLocked: true, pathLockedBy: 'Acme' });
});

test('a share is listed without being looked at', async () => {
  const id = crypto.randomUUID();
  const entry = {
    id,
    name: 'Plant',
    mode: 'managed',
    org: { id: 'acme', name: '', role: 'member' },
    role: null,
    linked: false,
  };
  const suggested = [{ orgId: 'acme', orgName: null, libraryId: id, path: '\\\\server\\plant', locked: false }];
  const here = { libraries: [entry], knownRoots: [], suggested, currentRoot: tempFolder(), currentId: null };
  // The platform is passed in, so the path counts as a share on whatever system the test runs.
  expect(await orgLibrariesView('acme', { ...here, platform: 'win32' })).toMatchObject([
    { state: 'network', role: 'reader' },
  ]);
});

test('a personal library goes only when it is closed and nobody is linked, and can then become a team’s', async () => {
  const { service, computer, ada, orgId, own, lab } = await threeLibraries();
  const info = (libraryId: string, who = ada) => who.ask('org-libraries-remove-info', { libraryId });
  const remove = (libraryId = own, confirm = 'Remove') => ada.ask('org-libraries-remove', { libraryId, confirm });
  const bosComputer = teamComputer(service);
  const bo = await bosComputer.signedIn(person('bo'));
  // Bo links himself to Ada's personal library, which is what makes it 'in-use' further down.
  await registerLibrary(computer, person('bo'));
  await bo.catchUp();

  expect([await info(own), await remove()]).toMatchObject([{ kind: 'open-here' }, { status: 'open-here' }]);
  expect([await info(lab), await remove(lab)]).toMatchObject([
    { kind: 'team', manages: true, canForget: true },
    { status: 'not-personal' },
  ]);
  // Opens a team library in place of the personal one. That takes away 'open-here', and the next
  // reason, Bo's link, comes to light.
  await ada.ask('orgs-select', { orgId });
  expect([await info(own), await remove()]).toMatchObject([{ kind: 'in-use' }, { status: 'in-use' }]);
  expect(await info(own, bo)).toMatchObject({ kind: 'linked', lastFolder: null });
  expect(await bo.ask('org-libraries-unlink', { libraryId: own })).toMatchObject({ status: 'unlinked' });
  // The word must match exactly: 'remove' in small letters is answered with 'confirm', and the
  // library is still there for the next step.
  expect([await info(own), await remove(own, 'remove')]).toMatchObject([{ kind: 'remove' }, { status: 'confirm' }]);
  expect([await remove(), await info(own)]).toMatchObject([
    { status: 'removed' },
    { error: 'That library isn’t in your list.' },
  ]);

  const proofs = () => readdirSync(path.join(computer.library, '.ostrel_library', 'proof'));
  expect(proofs()).toHaveLength(1);
  // The dialog now answers with the folder of the removed library, so the same folder is offered
  // to the team. Its second proof file and the log line show that a new proof was made for it.
  ada.desktop.prompts.folder = async () => computer.library;
  expect(await ada.confirming(ada.ask('org-libraries-add', { orgId, source: 'folder' }))).toMatchObject({
    status: 'registered',
  });
  expect([proofs().length, ada.logged.join('\n')]).toEqual([2, expect.stringContaining('replaced on adding: rotated')]);
});
