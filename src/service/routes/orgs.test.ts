/*
 * Follows invitations and memberships through the service as their users meet them. Administration
 * commands create the invitations and settings, and the routes then list, accept, decline or
 * leave. invited prepares one open admin invitation for Bo and a way to list it afresh, since
 * inviting again changes its id. The last test builds its own team, to show what a departure takes
 * away for good.
 */
import { expect, test } from 'vitest';
import { fakeClock } from '../../../test/support/fake-clock.ts';
import { ADA, startTestService } from '../../../test/support/test-service.ts';
import { foundOrg, joinAs, joinOrg, person, registerAtService, tokenOf } from '../../../test/support/test-team.ts';
import { fieldsOf, listOf } from '../../shared/plain.ts';

const BO = person('bo');
const DAY_MS = 24 * 3_600_000;

async function invited() {
  const clock = fakeClock(Date.now());
  // Nothing scheduled through this clock ever runs. An invitation that is over must therefore be
  // recognised by comparing times, not by a clean-up that happened to fire.
  const service = await startTestService({ clock: { ...clock, after: () => () => {} } });
  const orgId = await foundOrg(service, 'Acme', ADA);
  const token = await tokenOf(service, BO);
  await service.administer(`invite Acme ${BO.email} --admin`);
  const invites = async () => listOf((await service.call('GET /invites/mine', { token })).body.invites).map(fieldsOf);
  return { clock, service, orgId, token, invites, id: (await invites())[0]?.id };
}

test('an invitation is for its addressee alone, and once', async () => {
  const { service, orgId, token, invites, id } = await invited();
  const [invite] = await invites();
  expect(invite).toMatchObject({ org_name: 'Acme', org_role: 'admin', invited_by_name: ADA.email });
  // Both times are in seconds: 14 × 86,400 = 1,209,600. The precision of -1 allows a difference of
  // less than 5 seconds.
  expect(Number(invite?.expires_at) - Number(invite?.created_at)).toBeCloseTo(14 * 86_400, -1);

  const accept = (as: string) => service.call(`POST /invites/${id}/accept`, { token: as });
  // Another user gets the same 404 as for an invitation that doesn't exist, so the answer gives
  // nothing away.
  expect((await accept(await tokenOf(service, person('cy')))).status).toBe(404);
  expect((await accept(token)).body.membership).toEqual({ org_id: orgId, org_name: 'Acme', org_role: 'admin' });
  expect((await accept(token)).status).toBe(404);
  expect((await service.call('GET /orgs', { token })).body.orgs).toMatchObject([{ personal: true }, { org_id: orgId }]);
});

test('an invitation that is declined, replaced or over cannot be accepted', async () => {
  const { clock, service, token, invites, id } = await invited();
  const answer = async (invite: unknown, how: string) =>
    (await service.call(`POST /invites/${invite}/${how}`, { token })).status;
  const inviteAgain = () => service.administer(`invite Acme ${BO.email}`).then(async () => (await invites())[0]?.id);

  // Inviting the same address again replaces the open invitation, so the first id stops working.
  // Declining the second one uses it up as well.
  const second = await inviteAgain();
  expect([await answer(id, 'accept'), await answer(second, 'decline'), await answer(second, 'accept')]).toEqual([
    404, 200, 404,
  ]);
  const third = await inviteAgain();
  // One day beyond the 14 that an invitation lasts.
  await clock.advance(15 * DAY_MS);
  expect([await answer(third, 'accept'), await invites()]).toEqual([404, []]);
});

test('whoever has not verified an address does not learn who invited it', async () => {
  const { service } = await invited();
  await service.administer('invite Acme new@example.org');
  // signUp alone leaves the address unverified, so the list is empty although an invitation is
  // waiting.
  const token = await service.signUp(person('new'));
  expect((await service.call('GET /invites/mine', { token })).body).toMatchObject({
    invites: [],
    email_verification_required: true,
  });
});

test('who leaves takes roles and own settings along; an owner stays', async () => {
  const service = await startTestService();
  const orgId = await foundOrg(service, 'Acme', ADA);
  await joinAs(service, { orgId, id: await registerAtService(service, ADA, { orgId }) }, BO, 'editor');
  await service.administer(`set Acme profile.department Quality --locked --member ${BO.email}`);
  const [ada, bo] = [await service.logIn(), await service.logIn(BO)];
  // Gives the reason for a 409 and the bare status otherwise, because two different refusals share
  // that status.
  const leave = async (token: string, id: unknown = orgId) => {
    const { status, body } = await service.call(`POST /orgs/${id}/leave`, { token });
    return body.error && status === 409 ? body.error : status;
  };
  const fixedFor = async (token: string) => JSON.stringify(await service.call('GET /managed-settings/mine', { token }));

  expect(await fixedFor(bo)).toContain('Quality');
  expect(await fixedFor(ada)).not.toContain('Quality');
  expect(await leave(ada)).toBe('owner_cannot_leave');
  // A personal organisation has the id of its user, which is how it can be named here.
  expect(await leave(bo, (await service.call('GET /auth/check', { token: bo })).body.id)).toBe('personal_org');
  expect([await leave(bo), await leave(bo)]).toEqual([200, 404]);

  // Joining again must not bring anything back. The role and the locked setting were deleted on
  // leaving, not merely hidden while Bo was away.
  await joinOrg(service, orgId, BO);
  expect((await service.call('GET /libraries', { token: bo })).body.libraries).toMatchObject([{ role: null }]);
  expect(await fixedFor(bo)).not.toContain('Quality');
});
