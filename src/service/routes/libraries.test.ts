/*
 * Exercises the library routes from the side of five callers: a team's owner, admin and member, a
 * linker and a stranger. world builds the same two libraries each time, one of the team and one
 * personal, and hands out callers that attach the right token. Most tests are sequences in which a
 * registration, removal or rotated proof prepares what the next call meets, so their steps can't
 * be reordered freely. Administration commands stand in where a change is made on the service
 * itself.
 */
import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { ADA, startTestService } from '../../../test/support/test-service.ts';
import { foundOrg, joinOrg, person, registerAtService, tokenOf } from '../../../test/support/test-team.ts';

/**
 * Proofs are 64 characters in lower case; the upper-case form is refused further down. Long runs
 * of one letter are also easy to search for in stored files and logs.
 */
const [RIGHT, WRONG, NEXT] = ['a'.repeat(64), 'b'.repeat(64), 'c'.repeat(64)];

/** Ada owns the organisation Acme with one library, and a personal library that one other account has linked. */
async function world() {
  const service = await startTestService();
  const orgId = await foundOrg(service, 'Acme', ADA);
  const team = await registerAtService(service, ADA, { orgId, proofs: [RIGHT] });
  const own = await registerAtService(service, ADA, { proofs: [RIGHT] });
  // One matching proof among those sent is enough for a link, so the wrong one in front does no
  // harm.
  await registerAtService(service, person('linker'), { id: own, proofs: [WRONG, RIGHT] });
  const tokens = {
    owner: await service.logIn(),
    admin: await joinOrg(service, orgId, person('admin'), { admin: true }),
    member: await joinOrg(service, orgId, person('member')),
    linker: await tokenOf(service, person('linker')),
    stranger: await tokenOf(service, person('stranger')),
  };
  const as = (who: keyof typeof tokens, route: string, body?: object) =>
    service.call(route, { token: tokens[who], body });
  // Folds an answer into one line, such as '409 registered_to_another_org member', so that one
  // comparison covers the status, the reason and the hint about membership.
  async function register(who: keyof typeof tokens, fields: object) {
    const { status, body } = await as(who, 'POST /libraries/register', { name: 'Plant', ...fields });
    return `${status} ${body.status ?? body.code ?? body.error}${body.member_of_owner ? ' member' : ''}`;
  }
  return { service, orgId, team, own, as, register };
}

test('what each caller gets from a team’s library and from a personal one', async () => {
  const { team, own, as } = await world();
  // The new proof equals the one already set, so a rotate or reset that succeeds leaves the later
  // callers with a proof that still matches. No removal in the table succeeds either, which keeps
  // both libraries there to the end.
  const body = { proofs: [RIGHT], new_proof: RIGHT, current_password: ADA.password, confirm: 'Remove' };
  const answered: Record<string, string> = {};
  for (const route of [
    'GET ',
    'GET /remove',
    'POST /remove',
    ...['check', 'prove', 'rotate', 'reset'].map((end) => `POST /proof/${end}`),
  ]) {
    // Ten statuses for each route: the five callers on the team's library, then the same five on
    // the personal one.
    const statuses = [];
    for (const id of [team, own]) {
      for (const who of ['owner', 'admin', 'member', 'linker', 'stranger'] as const) {
        const isGet = route.startsWith('GET');
        // Replacing the one space puts the id into the path: 'POST /remove' becomes 'POST
        // /libraries/<id>/remove', and 'GET ' becomes 'GET /libraries/<id>'.
        statuses.push((await as(who, route.replace(' ', ` /libraries/${id}`), isGet ? undefined : body)).status);
      }
    }
    answered[route] = statuses.join(' ');
  }
  // A 404 goes to callers who don't see the library, and to those who see it but aren't linkers at
  // prove. A 403 goes to those who see it without the standing for the route. The personal owner
  // gets 409 at removal because a linker still uses the library.
  expect(answered).toEqual({
    'GET ': '200 200 200 404 404 200 404 404 200 404',
    'GET /remove': '403 403 403 404 404 200 404 404 403 404',
    'POST /remove': '403 403 403 404 404 409 404 404 403 404',
    'POST /proof/check': '200 200 200 404 404 200 404 404 200 404',
    'POST /proof/prove': '404 404 404 404 404 404 404 404 200 404',
    'POST /proof/rotate': '200 200 403 404 404 200 404 404 403 404',
    'POST /proof/reset': '200 200 403 404 404 200 404 404 403 404',
  });
});

test('registering follows the first rule that fits', async () => {
  const { service, orgId, team, own, register } = await world();
  // Registered without a proof, so a link to it later has nothing to be checked against.
  const bare = await registerAtService(service, ADA);
  const id = randomUUID();

  expect(await register('member', { id, org_id: orgId })).toMatch(/^403 Only an owner/);
  expect(await register('stranger', { id, org_id: orgId })).toMatch(/^403 Only an owner/);
  expect(await register('admin', { id, org_id: orgId, known_only: true })).toBe('409 proof_first');
  // The id is sent in upper case here and in lower case by the owner next; 'already' shows that
  // both name one library.
  expect(await register('admin', { id: id.toUpperCase(), org_id: orgId })).toBe('201 registered');
  expect(await register('owner', { id, org_id: orgId })).toBe('200 already');
  // An existing link is recognised before proofs are looked at, so sending none is fine.
  expect(await register('linker', { id: own })).toBe('200 linked');
  expect(await register('stranger', { id: own, proofs: [WRONG] })).toBe('409 proof_mismatch');
  expect(await register('stranger', { id: bare, proofs: [RIGHT] })).toBe('409 proof_not_ready');
  // Even the right proof opens no link to a team's library. The member gets the same refusal,
  // marked as belonging to the team that has it.
  expect(await register('stranger', { id: team, proofs: [RIGHT] })).toBe('409 registered_to_another_org');
  expect(await register('member', { id: team, proofs: [RIGHT] })).toBe('409 registered_to_another_org member');
  expect(await register('admin', { id: own, org_id: orgId, proofs: [RIGHT] })).toBe('409 registered_to_another_org');

  // The setting bars Acme's members from personal libraries. The stranger isn't in Acme and can
  // still link one.
  await service.administer('set Acme library.personal_disallowed true');
  expect(await register('member', { id: randomUUID() })).toBe('403 personal_libraries_disallowed');
  expect(await register('stranger', { id: own, proofs: [RIGHT] })).toBe('201 linked');
});

test('a removed library is in no list, and only its account can add it back, also to a team', async () => {
  const { orgId, own, as, register } = await world();
  expect((await as('owner', `GET /libraries/${own}/remove`)).body).toMatchObject({
    removable: false,
    reason: 'in_use',
  });
  // The link has to go before the owner can remove the library. Unlinking twice is harmless and
  // reports false the second time.
  expect((await as('linker', `POST /libraries/${own}/unlink`)).body.unlinked).toBe(true);
  expect((await as('linker', `POST /libraries/${own}/unlink`)).body.unlinked).toBe(false);
  // The confirmation word is compared exactly, capital letter included.
  expect((await as('owner', `POST /libraries/${own}/remove`, { confirm: 'remove' })).status).toBe(400);
  expect((await as('owner', `POST /libraries/${own}/remove`, { confirm: 'Remove' })).body.removed).toBe(true);

  expect((await as('owner', 'GET /libraries')).body.libraries).toHaveLength(1);
  // Having linked the library before gives no claim to it once it is removed, even with the right
  // proof.
  expect(await register('linker', { id: own, proofs: [RIGHT] })).toBe('409 library_released');
  const back = { id: own, org_id: orgId, known_only: true };
  expect(await register('owner', { ...back, proofs: [WRONG] })).toBe('409 proof_first');
  // The matching proof must be the one that is stored, not the first one sent. The member's check
  // with RIGHT on the next line shows that it was.
  expect(await register('owner', { ...back, proofs: [WRONG, RIGHT] })).toBe('201 registered');
  expect((await as('member', `POST /libraries/${own}/proof/check`, { proofs: [RIGHT] })).body.match).toBe(true);
  expect((await as('owner', 'GET /auth/check')).body.first_run_pending).toBe(false);
});

test('a library that is taken from a team falls to nobody who has its folder, only back to the team’s owner', async () => {
  const { service, orgId, team, as, register } = await world();
  // A role and a setting are tied to the library first, so that the removal has something to clear
  // away with it.
  await service.administer(`role ${team} ${person('member').email} editor`);
  await service.administer(`set Acme branding.sop_banner_text Plant --library ${team}`);
  expect(await service.administer(`library ${team} remove`)).toContain(`only ${ADA.email}`);

  for (const who of ['member', 'stranger'] as const) {
    expect(await register(who, { id: team, proofs: [RIGHT] })).toBe('409 library_released');
  }
  // An admin of the same team is refused too: what counts is the account the library was released
  // by, not the role.
  expect(await register('admin', { id: team, org_id: orgId, proofs: [RIGHT] })).toBe('409 library_released');
  expect((await as('member', 'GET /libraries')).body.libraries).toEqual([]);
  expect((await as('member', 'GET /managed-settings/mine')).body.orgs).toMatchObject([{}, { libraries: [] }]);

  await service.administer('org remove Acme');
  // With the organisation gone, the owner can still take the library back, now as a personal one
  // since no org_id is sent. known_only passes because the old proof is still kept.
  expect(await register('owner', { id: team, known_only: true, proofs: [RIGHT] })).toBe('201 registered');
  await service.administer(`account remove ${ADA.email}`);
});

test('a linker sees the library as his own, and has to prove it again after its proof has changed', async () => {
  const { service, own, as } = await world();
  const { id: userId } = (await as('linker', 'GET /auth/check')).body;
  const listed = async () => (await as('linker', 'GET /libraries')).body.libraries;
  // The linker sees his own account as the library's organisation, not Ada's.
  expect(await listed()).toMatchObject([{ linked: true, org: { id: userId }, proof: { set: true, proved: true } }]);

  const rotate = (proof: string) =>
    as('owner', `POST /libraries/${own}/proof/rotate`, { proofs: [proof], new_proof: NEXT });
  // Rotating takes the current proof, so the wrong one changes nothing. Afterwards the old proof
  // no longer counts for the linker, who has to send the new one.
  expect([(await rotate(WRONG)).status, (await rotate(RIGHT)).status]).toEqual([409, 200]);
  expect((await as('linker', `POST /libraries/${own}/proof/prove`, { proofs: [RIGHT] })).status).toBe(409);
  expect(await listed()).toMatchObject([{ proof: { proved: false } }]);
  await as('linker', `POST /libraries/${own}/proof/prove`, { proofs: [NEXT] });
  expect(await listed()).toMatchObject([{ proof: { proved: true } }]);

  // Read as latin1, each byte becomes one character, so binary content can be searched as text.
  // The write-ahead log is included because recent writes may not have reached the main database
  // file yet.
  const kept = ['service.db', 'service.db-wal'].map((name) => readFileSync(path.join(service.dataDir, name), 'latin1'));
  expect([...kept, ...service.logged].join()).not.toMatch(/a{64}|c{64}/);
  expect(service.logged.join()).not.toContain(own);
});

test('a proof is set only by a manager, and only where none is', async () => {
  const { service, orgId, own, as } = await world();
  // Registered without a proof, so there is one to set.
  const id = await registerAtService(service, ADA, { orgId });
  const set = async (who: 'admin' | 'member' | 'linker', proof: string, library = id) =>
    (await as(who, 'POST /libraries/proofs', { proofs: [{ id: library, proof }] })).body.results;

  expect(await set('member', WRONG)).toEqual([{ id, status: 'not_found' }]);
  expect(await set('linker', WRONG, own)).toEqual([{ id: own, status: 'not_found' }]);
  expect(await set('admin', RIGHT)).toEqual([{ id, status: 'set' }]);
  // A second proof doesn't replace the first; the answer says whether it matches. The next line
  // shows that RIGHT is still the one kept.
  expect(await set('admin', WRONG)).toEqual([{ id, status: 'already', match: false }]);
  expect(await set('admin', RIGHT)).toEqual([{ id, status: 'already', match: true }]);
});

test('wrong passwords at a reset count with those at the sign-in', async () => {
  const { service, team, as } = await world();
  const reset = () =>
    as('owner', `POST /libraries/${team}/proof/reset`, { new_proof: NEXT, current_password: 'a guess' });
  expect(await reset()).toEqual({ status: 401, body: { error: expect.stringContaining('password') } });
  // Nine more guesses make ten with the one above, which locks the sign-in even for the right
  // password. The session that is already open keeps working.
  for (let guess = 0; guess < 9; guess++) await reset();
  expect((await service.call('POST /auth/login', { body: ADA })).status).toBe(429);
  expect((await as('owner', `POST /libraries/${team}/proof/check`, { proofs: [RIGHT] })).body.match).toBe(true);
});

test('a body of the wrong form is refused, never tripped over', async () => {
  const { team, as } = await world();
  const library = { id: randomUUID(), name: 'Plant' };
  // Each registration case spoils one field of an otherwise valid body: the name is one character
  // over 255, and five proofs are one more than allowed.
  const cases: [string, object][] = [
    ...[
      { id: 7 },
      { name: 'x'.repeat(256) },
      { name: {} },
      { org_id: [] },
      { known_only: 'yes' },
      { proofs: Array(5).fill(RIGHT) },
    ].map((wrong): [string, object] => ['register', { ...library, ...wrong }]),
    ['proofs', { proofs: Array(51).fill({ id: team, proof: RIGHT }) }],
    ['proofs', { proofs: [null] }],
    [`${team}/proof/check`, { proofs: [RIGHT.toUpperCase()] }],
    [`${team}/proof/rotate`, { proofs: [RIGHT], new_proof: [RIGHT] }],
    [`${team}/proof/reset`, { current_password: ADA.password }],
  ];
  // The route's end is passed as the message, so a failure tells which case it was.
  for (const [end, body] of cases) expect((await as('owner', `POST /libraries/${end}`, body)).status, end).toBe(400);
});
