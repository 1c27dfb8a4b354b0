// The invitations to the signed-in account: listing them, joining and declining. Nothing is kept between two calls.

import { fieldsOf, finiteOrNull, isOneOf, isRecord, textOr } from '../../../shared/plain.ts';
import type { Invite, InviteAnswer, InviteList, InviteMembership } from '../../../shared/requests/organisations.ts';
import type { GuardedHandle } from '../../gate/handle.ts';
import { type AskAsUser, saysOk, troubleOf } from '../ask-as-user.ts';
import { shortText } from './short-text.ts';

/**
 * Takes lower-case hexadecimal digits in groups of 8, 4, 4, 4 and 12. A matching id can go into a
 * request path as it is, since it holds no slash, dot or percent sign.
 */
const INVITE_ID_RE = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;

const isInviteId = (value: unknown): value is string => INVITE_ID_RE.test(textOr(value));
const roleOf = (value: unknown) => (isOneOf(['member', 'admin'], value) ? value : null);

/**
 * Rounds down, so 1700000000.9 gives 1700000000. Zero, negative numbers and whatever finiteOrNull
 * turns into null give null.
 */
function momentOf(value: unknown): number | null {
  const seconds = finiteOrNull(value) ?? 0;
  return seconds > 0 ? Math.floor(seconds) : null;
}

/**
 * Gives null for a row without a usable id, name, role or expiry; listInvites drops that row and
 * keeps the rest. The id is lower-cased first, because INVITE_ID_RE knows no capitals.
 */
function shapeInvite(row: unknown): Invite | null {
  const given = fieldsOf(row);
  const [id, orgName] = [textOr(given.id).toLowerCase(), shortText(given.org_name)];
  const [role, expiresAt] = [roleOf(given.org_role), momentOf(given.expires_at)];
  if (!isInviteId(id) || !orgName || !role || expiresAt === null) return null;
  return {
    id,
    orgName,
    expiresAt,
    role,
    invitedBy: shortText(given.invited_by_name),
    createdAt: momentOf(given.created_at),
  };
}

function shapeMembership(given: unknown): InviteMembership | null {
  if (!isRecord(given)) return null;
  return { orgId: textOr(given.org_id) || null, orgName: shortText(given.org_name), role: roleOf(given.org_role) };
}

async function listInvites(ask: AskAsUser): Promise<InviteList> {
  const { status, fields } = await ask('GET', '/invites/mine');
  // A 200 without an array counts as offline too. This check comes before the one for
  // verification, so an answer that asks for verification needs its array as well.
  if (status !== 200 || !Array.isArray(fields.invites)) return { status: status === 401 ? 'signed-out' : 'offline' };
  if (fields.email_verification_required === true) return { status: 'unverified' };
  return { status: 'ok', invites: fields.invites.map(shapeInvite).filter((invite) => invite !== null) };
}

/**
 * The id is checked before it becomes part of the path; a malformed one is answered as gone
 * without a call.
 */
async function answerInvite(ask: AskAsUser, id: unknown, how: 'accept' | 'decline'): Promise<InviteAnswer> {
  if (!isInviteId(id)) return { status: 'gone' };
  const answer = await ask('POST', `/invites/${id}/${how}`);
  const { status, fields } = answer;
  if (status === 404) return { status: 'gone' };
  if (how === 'decline') return { status: saysOk(answer) ? 'declined' : troubleOf(answer) };
  if (saysOk(answer)) return { status: 'accepted', membership: shapeMembership(fields.membership) };
  // Only accepting gets here, as a decline has returned above. A 409 with another error goes to
  // troubleOf.
  return { status: status === 409 && fields.error === 'already_member' ? 'already-member' : troubleOf(answer) };
}

export function registerInviteRequests(
  guardedHandle: GuardedHandle,
  ask: AskAsUser,
  onMembershipChanged: () => unknown,
) {
  guardedHandle('invites-mine', () => listInvites(ask));
  guardedHandle('invite-decline', (_, payload) => answerInvite(ask, fieldsOf(payload).id, 'decline'));
  guardedHandle('invite-accept', async (_, payload) => {
    const answer = await answerInvite(ask, fieldsOf(payload).id, 'accept');
    // An existing membership counts too, since the lists held here may lack it. The answer does
    // not wait for the callback.
    if (answer.status === 'accepted' || answer.status === 'already-member') void onMembershipChanged();
    return answer;
  });
}
