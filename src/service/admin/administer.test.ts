/*
 * Runs command lines against a test service and reads their effect back through the routes a
 * member calls, or through the commands that show and list. Each test begins with acme(), which
 * gives a fresh service with an owner, a member and a library. The steps within a test build on
 * one another, so their order matters. Refusals are recognised by a part of their message.
 */
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { pngPicture } from '../../../test/support/sop-package.ts';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import { ADA, startTestService } from '../../../test/support/test-service.ts';
import { foundOrg, joinAs, person, registerAtService } from '../../../test/support/test-team.ts';

/**
 * Ada founds Acme and registers Plant in it, and bo joins as a reader of Plant. Bo's token is
 * fetched before any command runs, so the calls through `bo` show what a command changes for
 * somebody who is already signed in.
 */
async function acme() {
  const service = await startTestService();
  const orgId = await foundOrg(service, 'Acme', ADA);
  const id = await registerAtService(service, ADA, { orgId, name: 'Plant' });
  await joinAs(service, { orgId, id }, person('bo'), 'reader');
  const token = await service.logIn(person('bo'));
  return { service, orgId, id, bo: async (route: string) => (await service.call(route, { token })).body };
}

test('what is set on the command line reaches a member at once, and can be shown and taken back', async () => {
  const { service, id, bo } = await acme();
  writeFileSync(path.join(service.dataDir, 'logo.png'), pngPicture());
  // The library is named by the first eight characters of its id and the member in capitals; both
  // have to be found all the same.
  await service.administer(`role ${id.slice(0, 8)} BO@example.org editor`);
  await service.administer('set acme branding.highlight_color #5ecba1 --locked');
  await service.administer('set Acme branding.sop_banner_text true');
  // A bare file name, which settingOf resolves against the order's cwd.
  await service.administer('set Acme branding.logo logo.png');
  // The library's blank is stored beside the organization's picture and does not replace it: both
  // are expected below, each at its own level.
  await service.administer('set Acme branding.logo --blank --locked --library Plant');
  await service.administer('folder Plant --macos ~/Plant --locked');

  expect((await bo('GET /libraries')).libraries).toMatchObject([{ id, mode: 'managed', role: 'editor' }]);
  // toMatchObject allows further fields in an object but compares the length of an array, so bo
  // has exactly two organizations here. The lock was asked for without naming a system, yet
  // `windows` is false, because no Windows path was given.
  expect((await bo('GET /managed-settings/mine')).orgs).toMatchObject([
    { settings: {}, libraries: [] },
    {
      settings: {
        'branding.highlight_color': { value: '#5ECBA1', locked: true },
        'branding.sop_banner_text': { value: 'true', locked: false },
        'branding.logo': { value: expect.stringMatching(/^data:image\/png/) },
      },
      libraries: [
        {
          library_id: id,
          settings: { 'branding.logo': { value: null, locked: true } },
          storage: { macos: '~/Plant', locked: { macos: true, windows: false } },
        },
      ],
    },
  ]);
  // The s flag lets a dot match line breaks, so this one pattern also checks the order: Plant with
  // its roles, blank logo and folder, and after them the organization's own logo.
  expect(await service.administer('org show Acme')).toMatch(
    /owner +ada@.*Plant \(managed\)\n +editor +bo@.*logo = blank \(locked\).*~\/Plant \(locked\).*logo = a picture/s,
  );

  await service.administer('unset Acme branding.logo --library Plant');
  // Without a path the folder is cleared. With the logo unset too, nothing is left to say about
  // Plant, so it drops out of the managed settings, although bo can still open it until it is
  // removed.
  await service.administer('folder Plant');
  expect((await bo('GET /managed-settings/mine')).orgs).toMatchObject([{}, { libraries: [] }]);
  await service.administer('library Plant remove');
  expect((await bo('GET /libraries')).libraries).toEqual([]);
});

test('a command that cannot be meant is refused with the reason, and changes nothing', async () => {
  const { service } = await acme();
  // Registered without an orgId, so it isn't a team's library; the line about `library Private`
  // needs it.
  await registerAtService(service, ADA, { name: 'Private' });
  await service.signUp(person('unverified'));
  const before = await service.administer('org show Acme');
  // Each key is a whole command line, and its value is a part of the refusal it must meet.
  // `toString` is there because every plain object inherits a property of that name, which must
  // not pass for a setting. `code.key` can be read but holds no picture, so it is the check of the
  // value that refuses it, not the reading.
  const refusals = {
    'org create Two --owner unverified@example.org': 'verify that address',
    'org create acme --owner ada@example.org': 'called Acme already',
    'org show Personal': 'No team’s organization',
    'library Private open': 'No team’s library',
    'member Acme ada@example.org remove': 'another member its owner first',
    'member Acme bo@example.org editor': 'admin, member or remove',
    'org remove Acme': 'still has the library Plant',
    'invite Acme bo@example.org': 'a member of Acme already',
    'invite Acme': 'invite <org> <email>',
    'role Plant bo@example.org editor --locked': 'That command reads',
    'role Plant unverified@example.org editor': 'isn’t a member',
    'set Acme toString 1': 'There is no setting',
    'set Acme branding.highlight_color green': 'takes a colour',
    'set Acme branding.logo code.key': 'takes a PNG or WebP',
    'set Acme branding.logo --blank': 'Add --locked',
    'set Acme ai.step_hints true --locked': 'can’t be locked',
    'set Acme release.channel beta --library Plant': '--library is only for',
    'set Acme release.channel beta --member bo@example.org': 'no other setting is',
    'folder Plant --windows %APPDATA%\\Plant --macos ~/Plant': 'A Windows folder',
    [`org list --data ${tempFolder()}`]: 'No service keeps its data',
  };
  // The second argument of expect puts the command line into the report when one of them fails.
  for (const [line, words] of Object.entries(refusals))
    await expect(service.administer(line), line).rejects.toThrow(words);
  // Compared as text with the listing from before, so a refused command that left a trace in the
  // organization would show.
  expect(await service.administer('org show Acme')).toBe(before);
});

test('a folder that the prompt has replaced by the typist’s own is fixed as it was meant', async () => {
  const { service } = await acme();
  vi.stubEnv('USERPROFILE', 'C:\\Users\\ada');
  vi.stubEnv('OneDrive', 'C:\\Users\\ada\\OneDrive');
  vi.stubEnv('HOME', '/Users/ada');
  const fixed = (line: string) => service.administer(`folder Plant ${line}`);
  // The path lies within both the profile and the OneDrive folder; the longer one has to win, and
  // the different capitals must not matter.
  expect(await fixed('--windows c:\\users\\ada\\OneDrive\\Plant --locked')).toContain('locked: %OneDrive%\\Plant');
  // `C:\Users\adam` begins with the same letters as `C:\Users\ada` but is another folder, so it
  // stays as typed, while the home folder becomes `~`.
  expect(await fixed('--windows C:\\Users\\adam\\Plant --macos /Users/ada/Plant')).toContain(
    'suggested: C:\\Users\\adam\\Plant, ~/Plant',
  );
});

test('an owner who leaves hands the organisation over, and an empty one can be removed', async () => {
  const { service, orgId, bo } = await acme();
  // The name is passed apart from the line, with two spaces in it; the listing below has it with
  // one.
  await service.administer('org rename Acme', 'Acme  Works');
  // The handover has to come first, because an owner can't be removed while nobody else owns the
  // organization.
  await service.administer(`member ${orgId} bo@example.org owner`);
  await service.administer(`member ${orgId} ada@example.org remove`);
  const listed = (await bo('GET /orgs')).orgs;
  expect(listed).toMatchObject([{ personal: true }, { name: 'Acme Works', org_role: 'owner' }]);
  expect(await service.administer(`org show ${orgId}`)).not.toContain('ada@');

  // An organization that still has a library is refused, so Plant goes first.
  await service.administer('library Plant remove');
  await service.administer('org remove', 'acme works');
  expect((await bo('GET /orgs')).orgs).toMatchObject([{ personal: true }]);
});

test('a removed account leaves nothing that signs in, and its address can sign up anew', async () => {
  const { service, orgId } = await acme();
  const token = await service.logIn(person('bo'));
  await registerAtService(service, person('bo'), { name: 'Private' });
  // Leaves a reset letter waiting in the outbox, which the removal has to withdraw.
  await service.call('POST /auth/request-password-reset', { body: person('bo') });
  await expect(service.administer(`account remove ${ADA.email}`)).rejects.toThrow('owns Acme');
  await service.administer('account remove bo@example.org');
  // The old token is unknown and no letter is waiting any more.
  expect([await service.knows(token), service.letters()]).toEqual([false, []]);
  expect(await service.administer('account list')).toBe(ADA.email);
  await service.signUp(person('bo'));
  expect(await service.administer('account list')).toContain('bo@example.org, not verified');
  // Signing up again with the same address doesn't bring the membership back.
  expect(await service.administer(`org show ${orgId}`)).not.toContain('bo@');
});

test('names that users chose cannot steer the terminal, nor pass for one another', async () => {
  const { service, orgId, id } = await acme();
  // The escape character and the line break are dropped, and what remains of the sequence is
  // harmless text: `A[2JB`.
  await registerAtService(service, ADA, { orgId, name: 'A\u001b[2J\nB' });
  expect(await service.administer('org show Acme')).toContain('A[2JB');
  // `plant` and `Plant` count as the same name, so the command must not pick one of them; the
  // refusal gives the ids to choose by.
  await registerAtService(service, ADA, { orgId, name: 'plant' });
  await expect(service.administer('library Plant open')).rejects.toThrow(id);
});
