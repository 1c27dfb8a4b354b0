// People and organisations at the real service, set up as an administrator and their programs would.

import { randomUUID } from 'node:crypto';
import { mkdirSync, realpathSync } from 'node:fs';
import path from 'node:path';
import { mintSecret, proofsFor, readSecrets } from '../../src/main/accounts/proofs/secrets.ts';
import { mintIdentity, readIdentity } from '../../src/main/storage/identity/identity-file.ts';
import type { LibraryRole } from '../../src/shared/capabilities.ts';
import { fieldsOf, listOf, textOr } from '../../src/shared/plain.ts';
import type { Credentials } from '../../src/shared/requests/accounts.ts';
import { ADA, type TestService } from './test-service.ts';

export const person = (name: string): Credentials => ({ ...ADA, email: `${name}@example.org` });

/** A token of the account, which is made unless the service has it already. */
export const tokenOf = (service: TestService, who: Credentials): Promise<string> =>
  service.logIn(who).catch(() => service.addAccount(who));

/** Answers the organisation's id. */
export async function foundOrg(service: TestService, name: string, owner: Credentials): Promise<string> {
  await tokenOf(service, owner);
  await service.administer(`org create --owner ${owner.email}`, name);
  return /\((.{36})\)$/m.exec(await service.administer('org show', name))?.[1] ?? '';
}

export async function joinOrg(service: TestService, orgId: string, who: Credentials, { admin = false } = {}) {
  const token = await tokenOf(service, who);
  await service.administer(`invite ${orgId} ${who.email}${admin ? ' --admin' : ''}`);
  const invite = listOf((await service.call('GET /invites/mine', { token })).body.invites).at(-1);
  await service.call(`POST /invites/${textOr(fieldsOf(invite).id)}/accept`, { token });
  return token;
}

export interface LibraryToRegister {
  id?: string;
  name?: string;
  /** Without one, the owner's personal organisation. */
  orgId?: string;
  proofs?: string[];
}

/** Answers the library's id. */
export async function registerAtService(service: TestService, owner: Credentials, library: LibraryToRegister = {}) {
  const { id = randomUUID(), name = 'Plant', orgId, proofs = [] } = library;
  const body = { id, name, org_id: orgId, proofs };
  const answer = await service.call('POST /libraries/register', { token: await tokenOf(service, owner), body });
  if (answer.status > 201) throw new Error(`registering answered ${answer.status}: ${JSON.stringify(answer.body)}`);
  return id;
}

export type TeamRole = LibraryRole | 'admin' | 'none';

/** Joins the organisation and gets a role in one of its libraries. */
export async function joinAs(
  service: TestService,
  at: { orgId: string; id: string },
  who: Credentials,
  role: TeamRole,
) {
  await joinOrg(service, at.orgId, who, { admin: role === 'admin' });
  if (role !== 'admin') await service.administer(`role ${at.id} ${who.email} ${role}`);
}

export interface Team {
  name?: string;
  members?: [who: Credentials, role: TeamRole][];
}

/**
 * Makes a folder a library that the service knows, with its identity and its proof, as "Add this folder" would.
 * It is the owner's personal one, or with `team` that of a new organisation. A second account that is given
 * somebody's personal library is linked to it; a team's stays as it is.
 */
export async function registerLibrary(at: { service: TestService; library: string }, owner = ADA, team?: Team) {
  const { service, library } = at;
  mkdirSync(library, { recursive: true });
  if ((await readIdentity(library)).state === 'absent') await mintIdentity(realpathSync(library), new Date(), () => {});
  if ((await readSecrets(library)).state === 'absent') await mintSecret(library, Date.now(), () => {});
  const id = (await readIdentity(library)).id ?? '';

  const token = await tokenOf(service, owner);
  const userId = textOr((await service.call('GET /auth/check', { token })).body.id);
  const orgId = team ? await foundOrg(service, team.name ?? 'Acme', owner) : userId;
  const proofs = proofsFor(id, (await readSecrets(library)).secrets.slice(0, 4));
  await service.call('POST /libraries/register', {
    token,
    body: { id, name: path.basename(library), org_id: orgId, proofs },
  });
  for (const [who, role] of team?.members ?? []) await joinAs(service, { orgId, id }, who, role);
  return { id, orgId };
}
