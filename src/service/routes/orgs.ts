// What a user asks about their organisations: which they are in, what those fix for them, joining and leaving.

import { type Answer, done, inSeconds, type Records, refusal, type UserCall } from '../call.ts';

const NO_SUCH_INVITE = refusal(404, 'This invitation is no longer available.');

export function listOrgs({ orgs }: Records, { user }: UserCall): Answer {
  const listed = orgs.membershipsOf(user.id);
  return done({
    orgs: listed.map(({ id, name, role, personal }) => ({
      org_id: id,
      name,
      org_role: role,
      personal: personal === 1,
    })),
  });
}

export function listManagedSettings({ orgs, settings }: Records, { user }: UserCall): Answer {
  const listed = orgs.membershipsOf(user.id);
  // What is fixed can differ between members of one organisation, so the settings are asked for by
  // organisation and user together.
  return done({
    orgs: listed.map(({ id, name }) => ({ org_id: id, org_name: name, ...settings.forMember(id, user.id) })),
  });
}

export function leaveOrg({ orgs }: Records, { user, id }: UserCall): Answer {
  const membership = orgs.membership(id, user.id);
  if (!membership) return refusal(404, 'You aren’t a member of that organization.');
  // Tested before the role, so that a personal organisation is refused for what it is, whatever
  // role its user holds there.
  if (membership.personal) return refusal(409, 'personal_org');
  if (membership.role === 'owner') return refusal(409, 'owner_cannot_leave');
  orgs.removeMember(id, user.id);
  return done();
}

/** Anybody can sign up under any address; only who has verified it learns who invited it. */
export function listInvites({ orgs }: Records, { user }: UserCall): Answer {
  if (user.emailVerifiedAt === null) return done({ invites: [], email_verification_required: true });
  const invites = orgs.invitesTo(user.email).map((invite) => ({
    id: invite.id,
    org_name: invite.orgName,
    org_role: invite.role,
    invited_by_name: invite.inviter,
    created_at: inSeconds(invite.createdAt),
    expires_at: inSeconds(invite.expiresAt),
  }));
  return done({ invites });
}

/**
 * Searches just the open invitations to the caller's own address. The id of somebody else's finds
 * nothing and ends nothing. An invitation is ended by organisation and address, and the one found
 * is handed back so that the caller can still read its role.
 */
function takeInvite({ orgs }: Records, { user, id }: UserCall) {
  const invite = orgs.invitesTo(user.email).find((open) => open.id === id);
  if (invite) orgs.endInvite(invite.orgId, user.email);
  return invite;
}

export function acceptInvite(records: Records, call: UserCall): Answer {
  // Ending the invitation and adding the member belong together, so they run as one unit. The
  // invitation is taken first, which is why accepting twice gives 404 and not 'already_member'.
  return records.atomically(() => {
    const invite = takeInvite(records, call);
    if (!invite) return NO_SUCH_INVITE;
    const { orgId, orgName, role } = invite;
    if (records.orgs.membership(orgId, call.user.id)) return refusal(409, 'already_member');
    records.orgs.addMember(orgId, call.user.id, role);
    return done({ membership: { org_id: orgId, org_name: orgName, org_role: role } });
  });
}

/**
 * Declining uses the invitation up just as accepting does, but adds no member.
 */
export const declineInvite = (records: Records, call: UserCall): Answer =>
  takeInvite(records, call) ? done() : NO_SUCH_INVITE;
