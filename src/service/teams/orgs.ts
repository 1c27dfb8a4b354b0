// Organisations, who belongs to them, and who is invited to.

import { randomUUID } from 'node:crypto';
import type { OrgRole } from '../../shared/capabilities.ts';
import type { Database } from '../database.ts';

/**
 * Fourteen days, or 1,209,600,000 ms. It is added to `now()`, so that clock has to count in
 * milliseconds.
 */
const INVITE_LIFE_MS = 14 * 24 * 3_600_000;

/**
 * Ownership can't be given by an invite or by `setRole`; it passes through `handOver`, which
 * demotes the old owner as well.
 */
export type InvitedRole = Exclude<OrgRole, 'owner'>;

export interface Membership {
  id: string;
  name: string;
  personal: 0 | 1;
  role: OrgRole;
}

export interface OpenInvite {
  id: string;
  orgId: string;
  orgName: string;
  role: InvitedRole;
  inviter: string | null;
  createdAt: number;
  expiresAt: number;
}

export type Orgs = ReturnType<typeof createOrgs>;

export const manages = (role: OrgRole | undefined): boolean => role === 'owner' || role === 'admin';

/**
 * Ends inside its WHERE clause, so that callers can append an ORDER BY or a further AND. The
 * user's id fills the first placeholder, so whatever a caller adds is bound after it.
 */
const MEMBERSHIPS = 'SELECT id, name, personal, role FROM member JOIN org ON id = orgId WHERE userId = ?';

export function createOrgs(db: Database, now: () => number) {
  const addMember = (orgId: string, userId: string, role: OrgRole) =>
    db.run('INSERT INTO member (orgId, userId, role) VALUES (?, ?, ?)', orgId, userId, role);

  return {
    addMember,
    membershipsOf: (userId: string) => db.all<Membership>(`${MEMBERSHIPS} ORDER BY personal DESC, name, id`, userId),
    membership: (orgId: string, userId: string) => db.one<Membership>(`${MEMBERSHIPS} AND id = ?`, userId, orgId),

    found(name: string, ownerId: string): string {
      const id = randomUUID();
      // Both rows or neither. `invite` copies the owner's row, so an organisation without one
      // could invite nobody.
      db.atomically(() => {
        db.run('INSERT INTO org (id, name, personal) VALUES (?, ?, FALSE)', id, name);
        addMember(id, ownerId, 'owner');
      });
      return id;
    },

    setRole: (orgId: string, userId: string, role: InvitedRole) =>
      db.run('UPDATE member SET role = ? WHERE orgId = ? AND userId = ?', role, orgId, userId),

    /** The owner until now stays as an admin. */
    handOver(orgId: string, userId: string): void {
      db.atomically(() => {
        // The demotion has to come first: after the promotion it would match the new owner too and
        // leave none. `userId` must already be a member, because an UPDATE adds no row.
        db.run(`UPDATE member SET role = 'admin' WHERE orgId = ? AND role = 'owner'`, orgId);
        db.run(`UPDATE member SET role = 'owner' WHERE orgId = ? AND userId = ?`, orgId, userId);
      });
    },

    /** Whoever comes back starts with nothing: the roles go too, and with the row the member's own settings. */
    removeMember(orgId: string, userId: string): void {
      db.atomically(() => {
        // `libraryRole` is tied to a library rather than an organisation, so the subquery keeps
        // the user's roles in other organisations' libraries.
        const roles =
          'DELETE FROM libraryRole WHERE userId = ? AND libraryId IN (SELECT id FROM library WHERE orgId = ?)';
        db.run(roles, userId, orgId);
        db.run('DELETE FROM member WHERE orgId = ? AND userId = ?', orgId, userId);
      });
    },

    /** In the owner's name; it replaces an earlier one to this address. */
    invite(orgId: string, email: string, role: InvitedRole): void {
      // The SELECT reads the owner's member row, which supplies `orgId` and `invitedBy`; with no
      // such row nothing is inserted.
      const replace = `
        REPLACE INTO invite (id, orgId, email, role, invitedBy, createdAt, expiresAt)
        SELECT ?, orgId, ?, ?, userId, ?, ? FROM member WHERE orgId = ? AND role = 'owner'`;
      db.run(replace, randomUUID(), email, role, now(), now() + INVITE_LIFE_MS, orgId);
    },

    invitesTo(email: string): OpenInvite[] {
      // The LEFT JOIN keeps an invite whose inviter has no user row, with `inviter` null. An
      // invite that expires exactly now is already left out.
      const open = `
        SELECT invite.*, org.name AS orgName, ifnull(user.displayName, user.email) AS inviter
        FROM invite JOIN org ON org.id = orgId LEFT JOIN user ON user.id = invitedBy
        WHERE invite.email = ? AND expiresAt > ? ORDER BY invite.createdAt`;
      return db.all<OpenInvite>(open, email, now());
    },

    /** False when there was none. */
    endInvite: (orgId: string, email: string) =>
      db.run('DELETE FROM invite WHERE orgId = ? AND email = ?', orgId, email) > 0,
  };
}
