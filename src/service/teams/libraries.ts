// The libraries that the service knows, and how each stands to a user. It knows no folder and never sees a secret:
// of the proof that ties a library to its folder it keeps only a hash.

import { createHash, timingSafeEqual } from 'node:crypto';
import type { LibraryRole, OrgRole } from '../../shared/capabilities.ts';
import type { Database } from '../database.ts';

export interface Library {
  id: string;
  orgId: string;
  /** Whether that organisation is somebody's personal one. */
  personal: 0 | 1;
  proofHash: string | null;
  releasedBy: string | null;
}

/** A library as one user sees it. A linked one shows the linker's personal organisation, and so the role "owner". */
export interface SeenLibrary {
  id: string;
  name: string;
  mode: 'open' | 'managed';
  proofHash: string | null;
  orgId: string;
  orgName: string;
  orgRole: OrgRole;
  role: LibraryRole | null;
  linked: 0 | 1;
  provedAt: number | null;
}

export type Libraries = ReturnType<typeof createLibraries>;

const SEEN = `
  SELECT library.id, library.name, mode, proofHash, org.id AS orgId, org.name AS orgName, member.role AS orgRole,
    libraryRole.role, FALSE AS linked, NULL AS provedAt
  FROM member JOIN org ON org.id = member.orgId JOIN library ON library.orgId = org.id
    LEFT JOIN libraryRole ON libraryId = library.id AND libraryRole.userId = member.userId
  WHERE member.userId = ? AND releasedBy IS NULL
  UNION ALL
  SELECT library.id, library.name, mode, proofHash, org.id, org.name, 'owner', NULL, TRUE, provedAt
  FROM libraryLink JOIN library ON library.id = libraryId JOIN org ON org.id = userId
  WHERE userId = ? AND releasedBy IS NULL`;

const hashOf = (proof: string) => createHash('sha256').update(proof).digest('hex');

export function anyProofMatches({ proofHash }: Pick<Library, 'proofHash'>, proofs: readonly string[]): boolean {
  if (proofHash === null) return false;
  return proofs.filter((proof) => timingSafeEqual(Buffer.from(hashOf(proof)), Buffer.from(proofHash))).length > 0;
}

export function createLibraries(db: Database, now: () => number) {
  return {
    byId: (id: string) =>
      db.one<Library>('SELECT library.*, personal FROM library JOIN org ON org.id = orgId WHERE library.id = ?', id),
    seenBy: (userId: string) => db.all<SeenLibrary>(SEEN, userId, userId),
    oneSeenBy: (userId: string, id: string) =>
      db.one<SeenLibrary>(`SELECT * FROM (${SEEN}) WHERE id = ?`, userId, userId, id),

    /** Also in place of a released one. Managed, since "open" would take the management from its owner as well. */
    add({ id, orgId, name }: { id: string; orgId: string; name: string }, proof: string | undefined): void {
      db.atomically(() => {
        const replace = `REPLACE INTO library (id, orgId, name, mode, proofHash) VALUES (?, ?, ?, 'managed', ?)`;
        db.run(replace, id, orgId, name, proof === undefined ? null : hashOf(proof));
        db.run('UPDATE user SET hadPersonalLibrary = TRUE WHERE id = ?', orgId);
      });
    },
    /**
     * Gives a team's library to the team's owner, as one that they have removed: were it forgotten, anybody who has the
     * folder could add it as their own. Roles, settings and links go with the old row. Answers the owner's address.
     */
    releaseFromTeam(id: string): string | undefined {
      const owner = `
        SELECT user.id, email FROM library JOIN member USING (orgId) JOIN user ON user.id = userId
        WHERE library.id = ? AND role = 'owner'`;
      const found = db.one<{ id: string; email: string }>(owner, id);
      const replace = `
        REPLACE INTO library (id, orgId, name, mode, proofHash, releasedBy)
        SELECT id, ?1, name, mode, proofHash, ?1 FROM library WHERE id = ?2`;
      if (found) db.run(replace, found.id, id);
      return found?.email;
    },
    release: (id: string, userId: string) => db.run('UPDATE library SET releasedBy = ? WHERE id = ?', userId, id),

    /** What the links proved was the old one. */
    setProof(id: string, proof: string): void {
      db.atomically(() => {
        db.run('UPDATE library SET proofHash = ? WHERE id = ?', hashOf(proof), id);
        db.run('UPDATE libraryLink SET provedAt = NULL WHERE libraryId = ?', id);
      });
    },

    /** Links the user, or notes that a linked one has shown the folder's proof again. */
    noteProved: (id: string, userId: string) =>
      db.run('REPLACE INTO libraryLink (libraryId, userId, provedAt) VALUES (?, ?, ?)', id, userId, now()),
    unlink: (id: string, userId: string) =>
      db.run('DELETE FROM libraryLink WHERE libraryId = ? AND userId = ?', id, userId) > 0,
    hasLinkers: (id: string) => db.one('SELECT 1 FROM libraryLink WHERE libraryId = ?', id) !== null,
  };
}
