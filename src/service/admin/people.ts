// Founding an organisation, and saying who belongs to it and may do what.

import { LIBRARY_ROLES } from '../../shared/capabilities.ts';
import { replaceInvisible } from '../../shared/invisible.ts';
import { isOneOf } from '../../shared/plain.ts';
import { shortId } from '../../shared/service-ids.ts';
import type { Database } from '../database.ts';
import { createLibraries } from '../teams/libraries.ts';
import { createOrgs, manages } from '../teams/orgs.ts';
import { createUsers } from '../users.ts';
import { addressNamed, findMember, libraryNamed, memberNamed, orgNamed, refused, teams } from './named.ts';
import type { Command } from './order.ts';

const MAX_NAME_LENGTH = 200;

/**
 * Gives the name as it will be stored. Invisible characters become spaces first, so that the next
 * step folds them into their neighbours and the trim drops them at the ends: “ Blue   Team ”
 * becomes “Blue Team”. The length is measured after that, so 9 counts here, and a name of nothing
 * but spaces is refused as empty.
 */
function nameIn(given: string): string {
  const name = replaceInvisible(given, ' ').replace(/\s+/g, ' ').trim();
  if (!name || name.length > MAX_NAME_LENGTH) throw refused(`A name has 1 to ${MAX_NAME_LENGTH} characters.`);
  return name;
}

/** Whoever types a command twice wants one organisation. */
function demandUnused(db: Database, name: string, ownId?: string): void {
  // Case is ignored because `orgNamed` ignores it too: two teams called “Acme” and “acme” could
  // then be told apart only by id. `ownId` leaves the renamed team itself out, so “acme” can
  // become “Acme”. Without it each team counts.
  const other = teams(db).find((team) => team.id !== ownId && team.name.toLowerCase() === name.toLowerCase());
  if (other) throw refused(`There is an organization called ${other.name} already (${shortId(other.id)}).`);
}

export const foundOrg: Command = ({ db, now, options }, given) => {
  const name = nameIn(given);
  if (!options.owner) throw refused('Say who owns it, with --owner <email>.');
  const owner = createUsers(db, now).byEmail(addressNamed(options.owner));
  // No account and an unverified address get the same refusal, so an organization starts with an
  // owner who has shown that the address is theirs.
  if (!owner?.emailVerifiedAt) throw refused(`${options.owner} has to sign up and verify that address first.`);
  demandUnused(db, name);
  const id = createOrgs(db, now).found(name, owner.id);
  return [`Founded ${name} (${shortId(id)}). Its owner is ${owner.email}.`];
};

export const renameOrg: Command = ({ db }, orgName, given) => {
  // Both may throw, and so may the check below, all before anything is written. `org` keeps the
  // name it was read with, which is why the answer can still give the old one after the update.
  const [org, name] = [orgNamed(db, orgName), nameIn(given)];
  demandUnused(db, name, org.id);
  db.run('UPDATE org SET name = ? WHERE id = ?', name, org.id);
  return [`${org.name} is now called ${name}.`];
};

export const removeOrg: Command = ({ db }, orgName) => {
  const org = orgNamed(db, orgName);
  // One library is enough to refuse, and its name goes into the sentence. Whoever removes an
  // organization has to release its libraries one by one first.
  const library = db.one<{ name: string }>('SELECT name FROM library WHERE orgId = ?', org.id);
  if (library) throw refused(`${org.name} still has the library ${library.name}. See “library <library> remove”.`);
  db.run('DELETE FROM org WHERE id = ?', org.id);
  return [`${org.name} is gone, with its members, invitations and settings.`];
};

export const invite: Command = ({ db, now, options }, orgName, address) => {
  const [org, email] = [orgNamed(db, orgName), addressNamed(address)];
  if (findMember(db, org.id, email)) throw refused(`${email} is a member of ${org.name} already.`);
  createOrgs(db, now).invite(org.id, email, options.admin ? 'admin' : 'member');
  return [`Invited ${email} to ${org.name}. No letter is sent: for 14 days the invitation shows in their Settings.`];
};

export const uninvite: Command = ({ db, now }, orgName, address) => {
  const [org, email] = [orgNamed(db, orgName), addressNamed(address)];
  if (!createOrgs(db, now).endInvite(org.id, email)) throw refused(`${email} has no invitation to ${org.name}.`);
  return [`${email} is no longer invited to ${org.name}.`];
};

export const changeMember: Command = ({ db, now }, orgName, address, change) => {
  // Checked before anything is looked up. It also narrows `change`: once the two branches below
  // have returned, only “admin” and “member” are left for `setRole`.
  if (!isOneOf(['owner', 'admin', 'member', 'remove'], change)) throw refused('Say owner, admin, member or remove.');
  const org = orgNamed(db, orgName);
  const { id, email, role } = memberNamed(db, org.id, address);
  // Applies to each change, “owner” included. An owner can’t be demoted or removed here, so the
  // organization isn’t left without one: the way is to name another member, and `handOver` moves
  // both roles.
  if (role === 'owner') throw refused(`${email} owns ${org.name}. Make another member its owner first.`);
  if (change === 'owner') {
    createOrgs(db, now).handOver(org.id, id);
    return [`${email} now owns ${org.name}. Its owner until now is an admin.`];
  }
  if (change === 'remove') {
    createOrgs(db, now).removeMember(org.id, id);
    return [`${email} no longer belongs to ${org.name}.`];
  }
  createOrgs(db, now).setRole(org.id, id, change);
  return [`${email} is now ${change === 'admin' ? 'an admin' : 'a member'} of ${org.name}.`];
};

export const changeLibrary: Command = ({ db, now }, libraryName, change) => {
  if (!isOneOf(['open', 'managed', 'remove'], change)) throw refused('Say open, managed or remove.');
  const { id, name } = libraryNamed(db, libraryName);
  if (change === 'remove') {
    const owner = createLibraries(db, now).releaseFromTeam(id);
    return [`${name} is no longer a library of the team. Its files are untouched, and only ${owner} can add it again.`];
  }
  // Only the mode is written. The roles given in `libraryRole` are not touched by this statement,
  // whichever way the library is switched.
  db.run('UPDATE library SET mode = ? WHERE id = ?', change, id);
  return [`${name} is now ${change}: ${change === 'open' ? 'every member works in it freely' : 'roles apply'}.`];
};

export const giveRole: Command = ({ db }, libraryName, address, role) => {
  if (role !== 'none' && !isOneOf(LIBRARY_ROLES, role)) throw refused(`Say ${LIBRARY_ROLES.join(', ')} or none.`);
  const library = libraryNamed(db, libraryName);
  // Looked up in the library’s own organization, so somebody from outside it can’t be given a
  // role.
  const member = memberNamed(db, library.orgId, address);
  // Whatever the person had goes first, then the new role is inserted. That leaves one row for a
  // person and a library however often a role is given, and makes “none” simply the deletion
  // without the insert.
  db.run('DELETE FROM libraryRole WHERE libraryId = ? AND userId = ?', library.id, member.id);
  if (role !== 'none') {
    db.run('INSERT INTO libraryRole (libraryId, userId, role) VALUES (?, ?, ?)', library.id, member.id, role);
  }
  return [
    `${member.email} now has ${role === 'none' ? 'no role' : `the role ${role}`} in ${library.name}.`,
    ...(manages(member.role)
      ? [`As ${member.role} of the organization they can do everything there all the same.`]
      : []),
  ];
};
