// Finds what a command names. Personal organisations and their libraries are their owner's alone, and are never found.

import type { OrgRole } from '../../shared/capabilities.ts';
import { codedError } from '../../shared/errors.ts';
import { shortId } from '../../shared/service-ids.ts';
import type { Database } from '../database.ts';
import { emailOf } from '../users.ts';

export interface Named {
  id: string;
  name: string;
}

export const refused = (sentence: string): Error => codedError('EUSAGE', sentence);

/** By its id, the first 8 characters of that, or its name. An id wins: anybody can call a library after another's id. */
function oneOf<Row extends Named>(rows: Row[], what: string, given: string): Row {
  const wanted = given.trim().toLowerCase();
  const byId = rows.filter(({ id }) => id === wanted || shortId(id) === wanted);
  const [found, ...others] = byId.length > 0 ? byId : rows.filter(({ name }) => name.toLowerCase() === wanted);
  if (!found) throw refused(`No team’s ${what} is called “${given}”. See “org list” and “org show”.`);
  if (others.length === 0) return found;
  throw refused(
    `More than one ${what} is called “${given}”. Give its id: ${[found, ...others].map(({ id }) => id).join(', ')}`,
  );
}

export const teams = (db: Database): Named[] => db.all('SELECT id, name FROM org WHERE NOT personal ORDER BY name, id');

export const orgNamed = (db: Database, given: string): Named => oneOf(teams(db), 'organization', given);

/** Among the libraries of all teams, or of one. */
export function libraryNamed(db: Database, given: string, orgId: string | null = null): Named & { orgId: string } {
  const ofTeams = `
    SELECT library.id, library.name, orgId FROM library JOIN org ON org.id = orgId
    WHERE NOT personal AND orgId = ifnull(?, orgId)`;
  return oneOf(db.all<Named & { orgId: string }>(ofTeams, orgId), 'library', given);
}

export function addressNamed(given: string): string {
  const email = emailOf(given);
  if (!email) throw refused(`“${given}” doesn’t look like an email address.`);
  return email;
}

export function findMember(db: Database, orgId: string, given: string) {
  const member = 'SELECT id, email, role FROM member JOIN user ON id = userId WHERE orgId = ? AND email = ?';
  return db.one<{ id: string; email: string; role: OrgRole }>(member, orgId, addressNamed(given));
}

export function memberNamed(db: Database, orgId: string, given: string) {
  const member = findMember(db, orgId, given);
  if (!member) throw refused(`${given} isn’t a member of that organization. Invite them, and wait until they join.`);
  return member;
}
