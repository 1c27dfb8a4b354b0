/*
 * Runs whole programs on simulated computers against a test service and checks which rights,
 * active organisation, branding and files come out. A shared setup gives Bo a role in a library of
 * Acme, and a second helper gathers the standing that many tests compare before and after a
 * disturbance. Replies are replaced or held back on the program's line, and time is moved by hand.
 * In the tests about late replies the order counts: the service must have answered before the
 * account or role changes, and the reply is released afterwards.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { pngPicture } from '../../../../test/support/sop-package.ts';
import { type Running, teamComputer } from '../../../../test/support/team-computer.ts';
import { ADA, startTestService } from '../../../../test/support/test-service.ts';
import {
  foundOrg,
  joinOrg,
  person,
  registerLibrary,
  type TeamRole,
  tokenOf,
} from '../../../../test/support/test-team.ts';

const [BO, CY] = [person('bo'), person('cy')];
/**
 * The banner a user has set personally; it has to come back once the organisation's lock is gone.
 */
const OWN_BRANDING = { documentBranding: { sopBannerText: 'Mine' } };

/** Bo's computer, with a library of Acme open. Acme locks its banner and its logo. */
async function acme(role: TeamRole = 'editor') {
  const service = await startTestService();
  const computer = teamComputer(service);
  const { id, orgId } = await registerLibrary(computer, ADA, { members: [[BO, role]] });
  // The picture has to be in the data folder before the command below names it.
  writeFileSync(path.join(service.dataDir, 'logo.png'), pngPicture());
  await service.administer('set Acme branding.sop_banner_text Controlled --locked');
  await service.administer('set Acme branding.logo logo.png --locked');
  const logos = () => (existsSync(branding) ? readdirSync(branding) : []);
  const branding = path.join(computer.userData, 'branding');
  return { service, computer, id, orgId, logos };
}

/**
 * When the preferences can't be read, branding is false and not undefined, so a failed request
 * can't pass for an account without branding.
 */
async function standingOf({ ask, rights, accounts }: Running) {
  const prefs = await ask('prefs-get');
  return {
    rights: rights(),
    activeOrgId: accounts.orgPicker.activeOrgId(),
    branding: prefs.ok && prefs.data.documentBranding,
  };
}

// The standing is compared twice after the offline start: once as restored from disk, and once
// after a check and a catch-up that could not reach the service. Creating a folder then shows that
// the restored editor role also counts for writing.
test('without the service, a restart has the same rights, locks, logo and organisation', async () => {
  const { computer, orgId } = await acme();
  const online = await computer.signedIn(BO);
  const before = await standingOf(online);
  expect(before).toEqual({
    rights: 'editor (library-role)',
    activeOrgId: orgId,
    branding: { sopBannerText: 'Controlled', logoPath: expect.stringMatching(/org-logo-\w{16}\.png$/) },
  });
  await online.stop();

  const offline = await computer.start({ offline: true });
  expect(await standingOf(offline)).toEqual(before);
  await offline.ask('auth-check');
  await offline.catchUp();
  expect(await standingOf(offline)).toEqual(before);
  expect(await offline.ask('folder-create', { parentRel: '', name: 'Line 2' })).toMatchObject({ ok: true });
});

// Bo is a reader here, so that a right wrongly granted would show as well as one wrongly taken.
test('a failing, refusing, broken or hanging service takes no right away and grants none', async () => {
  const bo = await (await acme('reader')).computer.signedIn(BO);
  const before = await standingOf(bo);
  // The first body is well formed and empty, but comes with a 500, so it must not be taken for an
  // empty list. The last two come with a 200 and can't be used: one is no JSON, the other has a
  // number in place of the list.
  for (const [status, body] of [
    [500, '{"libraries":[],"orgs":[]}'],
    [403, '{}'],
    [200, '<html>'],
    [200, '{"libraries":7}'],
  ] as const) {
    const untap = bo.line.tap(/^/, async () => new Response(body, { status }));
    await bo.ask('auth-check');
    await bo.catchUp();
    untap();
    expect(await standingOf(bo), `${status} ${body}`).toEqual(before);
  }
  // These requests never settle, so only the program's own time limit can end the refresh. Moving
  // the timers by 8000 ms has to be enough for that.
  bo.line.tap(/^/, () => new Promise(() => {}));
  const refreshing = bo.accounts.roles.refresh();
  await bo.timers.advance(8000);
  expect([await refreshing, await standingOf(bo)]).toEqual(['offline', before]);
});

test('a key store that is locked at one start does not cost the next, offline one its rights and locks', async () => {
  const { computer } = await acme();
  const first = await computer.signedIn(BO);
  const before = await standingOf(first);
  await first.stop();

  // The same computer and files, with a vault that says it is not available.
  const locked = await computer.start({ vault: { ...computer.vault, available: () => false } });
  await locked.ask('auth-check');
  await Promise.all([locked.accounts.roles.refresh(), locked.catchUp()]);
  // The locked start gives no more than reading. What matters is that it leaves the caches alone,
  // which the next start, with the usual vault and no service, depends on.
  expect(locked.rights()).toBe('reader (registration-unsettled)');
  await locked.stop();
  expect(await standingOf(await computer.start({ offline: true }))).toEqual(before);
});

// Each case holds back one kind of reply. The two library patterns don't overlap: the first ends
// after the word, the second needs a slash and at least one more character.
test.each([
  ['roles', /^GET \/libraries$/],
  ['lookup', /^GET \/libraries\/./],
  ['organisations', /^GET \/orgs$/],
  ['settings', /^GET \/managed-settings/],
])('the last account’s late %s change nothing for the next one', async (_, routes) => {
  const { service, computer, logos } = await acme();
  await tokenOf(service, CY);
  const program = await computer.start();
  await program.ask('auth-check');
  const late = program.line.hold(routes);
  await program.ask('auth-login', BO);
  // Waits until the service has answered for Bo, so that the held reply carries his data and not a
  // refusal.
  await late.answered;
  await program.signIn(CY);
  const before = await standingOf(program);
  expect(before).toEqual({
    rights: 'reader (not-added-to-an-org)',
    activeOrgId: program.personalOrg(),
    branding: undefined,
  });

  // Emptied after Cy's sign-in, so that any event found below was caused by the late reply.
  program.events.length = 0;
  late.release();
  await program.catchUp();
  expect([await standingOf(program), logos(), program.events]).toEqual([before, [], []]);
});

test('a late refusal of the old token does not empty the new account’s list', async () => {
  const { service, computer } = await acme();
  const program = await computer.signedIn(ADA);
  // Signs in once more as Ada and ends her other sessions with the new token, so the program's own
  // token is refused from here on.
  await service.call('POST /auth/sign-out-others', { token: await service.logIn() });
  const held = [/^GET \/libraries$/, /^GET \/orgs$/, /^GET \/managed/].map(program.line.hold);
  const { roles, orgPicker, managedSettings } = program.accounts;
  const asking = Promise.all([roles.refresh(), orgPicker.list(), managedSettings.refresh()]);
  // All three refusals exist before Bo signs in; they are released only when his standing has been
  // noted.
  await Promise.all(held.map(({ answered }) => answered));
  await program.signIn(BO);
  const before = await standingOf(program);

  for (const { release } of held) release();
  await asking;
  // The two organisations are Bo's personal one and Acme. An emptied list would give 0.
  expect([await standingOf(program), orgPicker.current().orgs.length]).toEqual([before, 2]);
});

test('after a sign-out no cache and no logo comes back, and the library is not free for all', async () => {
  const { service, computer, logos } = await acme();
  // Two gates: asked opens when a conversion has begun, converted lets it finish. The sign-out is
  // placed between them.
  const [asked, converted] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  let isSlow = false;
  async function convertLogo(bytes: Uint8Array) {
    if (isSlow) await Promise.all([asked.resolve(), converted.promise]);
    return bytes;
  }
  const bo = await computer.signedIn(BO, { convertLogo });
  // Set only after the sign-in, so that the first logo is converted without waiting. The new
  // picture differs in size and therefore needs a conversion of its own.
  isSlow = true;
  writeFileSync(path.join(service.dataDir, 'logo.png'), pngPicture(9, 9));
  await service.administer('set Acme branding.logo logo.png');
  const refreshing = bo.accounts.managedSettings.refresh();
  await asked.promise;
  await bo.ask('auth-logout');
  // The conversion ends after the sign-out, which is the moment when a logo or a settings file
  // could be written again.
  converted.resolve();
  await refreshing;

  const kept = [
    'library-roles/device.json',
    'library-roles/roles.json',
    'managed-settings/settings.json',
    'org-picker.json',
  ];
  // Of the four files only the first, device.json, may stay. Without a role and without the rest,
  // the library is still limited to reading and does not become open to everybody.
  await expect.poll(() => kept.filter((file) => existsSync(path.join(computer.userData, file)))).toEqual([kept[0]]);
  expect([logos(), bo.rights()]).toEqual([[], 'reader (registration-unsettled)']);
  expect(bo.accounts.managedSettings.view()).toEqual({ orgId: null, orgName: null, fields: {} });
});

test('a role that changes while a refresh is under way is fetched by one more', async () => {
  const { service, computer, id } = await acme();
  const bo = await computer.signedIn(BO);
  // The held reply was made before the role changed, so it still says editor.
  const late = bo.line.hold(/^GET \/libraries$/);
  void bo.accounts.roles.refresh();
  await late.answered;
  await service.administer(`role ${id} ${BO.email} reader`);
  // The held request has been sent already and is not counted. The two refreshes asked for during
  // it must share a single new request, hence the 1 below.
  bo.line.sent.length = 0;
  const asking = [bo.accounts.roles.refresh(), bo.accounts.roles.refresh()];
  late.release();
  await Promise.all(asking);
  expect([bo.rights(), bo.line.sent.length]).toEqual(['reader (library-role)', 1]);

  // Straight after a refresh a recheck finds nothing due and gives null; five minutes later it
  // asks again.
  expect(await bo.accounts.roles.recheck()).toBeNull();
  computer.skip(5 * 60_000);
  expect(await bo.accounts.roles.recheck()).toBe('ok');
});

test('whoever comes back from asking for a role has it', async () => {
  const { service, computer, id } = await acme('none');
  const bo = await computer.signedIn(BO);
  await service.administer(`role ${id} ${BO.email} editor`);
  // Moves the clock on by half a minute, so that the check counts as a return after some time
  // away.
  computer.skip(30_000);
  await bo.ask('auth-check');
  await expect.poll(bo.rights).toBe('editor (library-role)');
});

// There is no auth-check here: the timers alone have to bring both changes, each within a quarter
// of an hour.
test('a lock and a lost membership also reach a window that nobody comes back to', async () => {
  const { service, computer } = await acme();
  const bo = await computer.signedIn(BO);
  await service.administer('set Acme branding.sop_banner_text Obsolete --locked');
  await bo.timers.advance(15 * 60_000);
  await expect.poll(() => standingOf(bo)).toMatchObject({ branding: { sopBannerText: 'Obsolete' } });

  await service.administer(`member Acme ${BO.email} remove`);
  await bo.timers.advance(15 * 60_000);
  await expect.poll(bo.rights).toBe('reader (not-added-to-an-org)');
});

test('in a registered library a window focus costs three calls, and tells the page nothing', async () => {
  const bo = await (await acme()).computer.signedIn(BO);
  // The calls and events of the sign-in are dropped, so that only the two focuses are counted.
  bo.line.sent.length = bo.events.length = 0;
  // What the first focus sets off late falls into the second.
  for (const _focus of [1, 2]) {
    await bo.ask('auth-check');
    await bo.accounts.managedSettings.recheck();
  }
  const calls = ['GET /auth/check', 'GET /orgs', 'GET /managed-settings/mine'];
  expect(bo.line.sent.map(({ route }) => route)).toEqual([...calls, ...calls]);
  expect(bo.events).toEqual([]);
});

test('who joins with the team’s folder open gets its locks; who leaves gets their own settings back', async () => {
  const { service, computer, id, orgId, logos } = await acme();
  const cy = await computer.signedIn(CY);
  await cy.ask('prefs-save', OWN_BRANDING);
  await service.administer(`invite Acme ${CY.email}`);
  const listed = await cy.ask('invites-mine');
  // With no invitation listed the id is empty, which the program answers as gone, so the
  // expectation on the next line fails.
  const invite = { id: (listed.status === 'ok' && listed.invites[0]?.id) || '' };
  expect(await cy.ask('invite-accept', invite)).toMatchObject({ status: 'accepted', membership: { orgId } });
  // Accepting has used the invitation up, so declining it afterwards finds nothing.
  expect(await cy.ask('invite-decline', invite)).toEqual({ status: 'gone' });
  await vi.waitUntil(() => cy.accounts.managedSettings.view().fields['documentBranding.logoPath']);
  const { branding, ...standing } = await standingOf(cy);
  expect(standing).toEqual({ rights: 'reader (member-without-role)', activeOrgId: orgId });

  // Sends the locked values back unchanged beside a new colour. That is no attempt to change a
  // lock, so nothing may be reported as refused.
  expect(
    await cy.ask('prefs-save', { documentBranding: { ...branding, highlightColor: '#112233' } }),
  ).not.toHaveProperty('refused');
  expect(
    await cy.ask('prefs-save', { documentBranding: { sopBannerText: 'Unlocked', highlightColor: '#112233' } }),
  ).toMatchObject({
    refused: ['branding.sop_banner_text'],
    data: { documentBranding: { sopBannerText: 'Controlled' } },
  });
  // Neither the organisation's values nor the refused one may reach the user's own file; otherwise
  // they would outlast the membership.
  expect(readFileSync(path.join(computer.userData, 'prefs.json'), 'utf8')).not.toMatch(/Controlled|org-logo|Unlocked/);

  await service.administer(`library ${id} open`);
  await cy.catchUp();
  expect(cy.rights()).toBe('ungoverned (open-library)');
  // The reply already names the personal organisation, because leaving waits for the lists to be
  // fetched again.
  expect(await cy.ask('org-leave', { orgId })).toMatchObject({ ok: true, activeOrgId: cy.personalOrg() });
  expect(await standingOf(cy)).toMatchObject({
    rights: 'reader (not-added-to-an-org)',
    branding: OWN_BRANDING.documentBranding,
  });
  expect(logos()).toEqual([]);
});

test('a logo that the decoder refuses costs only the logo, and is made when it can be', async () => {
  const { computer } = await acme();
  const convertLogo = vi.fn(async (_: Uint8Array): Promise<Uint8Array> => Promise.reject(new Error('damaged')));
  const bo = await computer.signedIn(BO, { convertLogo });
  // The banner of the same settings still applies; only the logo path is missing.
  expect((await standingOf(bo)).branding).toEqual({ sopBannerText: 'Controlled' });

  const clean = pngPicture(3, 3);
  convertLogo.mockResolvedValue(clean);
  bo.line.cut();
  await bo.catchUp();
  // The setting holds the path of the converted file, whose bytes must be those the decoder
  // returned.
  expect(readFileSync(`${bo.accounts.managedSettings.view().fields['documentBranding.logoPath']?.value}`)).toEqual(
    clean,
  );
});

test('an organisation that allows no personal libraries leaves only its own to add to', async () => {
  const service = await startTestService();
  await joinOrg(service, await foundOrg(service, 'Acme', ADA), BO);
  await service.administer('set Acme library.personal_disallowed true');
  const bo = await teamComputer(service).signedIn(BO);
  expect(bo.rights()).toBe('reader (not-added-to-an-org)');
  expect(await bo.ask('library-access-info')).toMatchObject({ email: BO.email, addTo: null });
  expect(await bo.ask('org-libraries-list', {})).toMatchObject({
    canAdd: true,
    addBlocked: expect.stringContaining('doesn’t allow'),
  });
  // The personal organisation is named outright, so this shows that the request itself is barred
  // and not merely left out of the offer.
  expect(await bo.ask('org-libraries-add', { orgId: bo.personalOrg(), source: 'current' })).toMatchObject({
    status: 'barred',
  });
});
