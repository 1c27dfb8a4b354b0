// The service's calls about the organisations that a user is in.

import { ORG_ROLES } from '../../../shared/capabilities.ts';
import { fieldsOf, isOneOf } from '../../../shared/plain.ts';
import type { OrgEntry } from '../../../shared/requests/organisations.ts';
import { isOrgId } from '../../../shared/service-ids.ts';
import type { AskAsUser } from '../ask-as-user.ts';
import { shortText } from './short-text.ts';

/**
 * Only 'ok' carries a list, which may be empty. A caller has to tell "in no organisation" from
 * "could not ask" by the status.
 */
export type FetchedOrgs = { status: 'ok'; orgs: OrgEntry[] } | { status: 'signed-out' | 'offline' };

/**
 * Answers a list of one or none, so that flatMap in fetchMyOrgs drops a row with a bad id or an
 * unknown role and keeps the others.
 */
function orgsIn(row: unknown): OrgEntry[] {
  const { org_id: orgId, org_role: role, name, personal, active } = fieldsOf(row);
  if (!isOrgId(orgId) || !isOneOf(ORG_ROLES, role)) return [];
  return [
    { orgId, name: shortText(name) ?? 'Organization', role, personal: personal === true, active: active === true },
  ];
}

export async function fetchMyOrgs(ask: AskAsUser): Promise<FetchedOrgs> {
  const { status, fields } = await ask('GET', '/orgs');
  if (status === 200 && Array.isArray(fields.orgs)) return { status: 'ok', orgs: fields.orgs.flatMap(orgsIn) };
  return { status: status === 401 ? 'signed-out' : 'offline' };
}

export async function leaveOrg(ask: AskAsUser, { orgId }: OrgEntry) {
  const { status, fields } = await ask('POST', `/orgs/${orgId}/leave`);
  if (status === 200) return 'left';
  if (status === 404) return 'gone';
  // Both refusals come as 409 and differ only in the error field. A 409 with another error falls
  // through to 'offline'.
  if (status === 409 && fields.error === 'owner_cannot_leave') return 'owner';
  if (status === 409 && fields.error === 'personal_org') return 'personal';
  return status === 401 ? 'signed-out' : 'offline';
}
