// The accounts themselves. Whoever leaves for good should keep neither a sign-in nor the use of the service's AI key.

import { outboxDirOf } from '../data-folder.ts';
import { createOutbox } from '../outbox.ts';
import { createUsers } from '../users.ts';
import { addressNamed, type Named, refused } from './named.ts';
import type { Command } from './order.ts';

export const listAccounts: Command = ({ db }) => {
  const accounts = db.all<{ email: string; emailVerifiedAt: number | null; displayName: string | null }>(
    'SELECT * FROM user ORDER BY email',
  );
  const lines = accounts.map(
    ({ email, emailVerifiedAt, displayName }) =>
      `${email}${displayName ? ` (${displayName})` : ''}${emailVerifiedAt === null ? ', not verified' : ''}`,
  );
  return lines.length > 0 ? lines : ['Nobody has signed up yet.'];
};

/** Also ends every session. Personal libraries are forgotten, so whoever has the folder can add it as their own. */
export const removeAccount: Command = ({ db, now, dataDir }, address) => {
  const user = createUsers(db, now).byEmail(addressNamed(address));
  if (!user) throw refused(`${address} has no account here.`);
  const { id, email } = user;
  const ownedTeam = `
    SELECT id, name FROM member JOIN org ON id = orgId WHERE userId = ? AND role = 'owner' AND NOT personal`;
  const team = db.one<Named>(ownedTeam, id);
  if (team) throw refused(`${email} owns ${team.name}. Make another member its owner first.`);

  db.run('DELETE FROM library WHERE orgId = ?', id);
  db.run('DELETE FROM org WHERE id = ?', id);
  db.run('DELETE FROM invite WHERE email = ?', email);
  db.run('DELETE FROM user WHERE id = ?', id);
  const outbox = createOutbox(outboxDirOf(dataDir), () => {});
  for (const kind of ['verify', 'reset'] as const) outbox.withdraw({ userId: id, kind });
  return [`${email} has no account any more. No file of theirs was touched.`];
};
