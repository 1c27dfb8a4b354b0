// Whose sign-in this is, as the service last said it: a start without the service signs new work with the same name.

import path from 'node:path';
import { fieldsOf, textOr, textOrNull } from '../../../shared/plain.ts';
import type { KnownAccount, Profile } from '../../../shared/requests/accounts.ts';
import { createStateFile } from '../../kit/state-file.ts';
import { sessionKeyOf } from '../session-key.ts';

interface Known {
  session: string;
  account: KnownAccount;
}

/**
 * A record whose session or email comes out empty counts as none at all. The other fields may be
 * missing without costing the rest.
 */
function readKnown(stored: unknown): Known | null {
  const { session, account } = fieldsOf(stored);
  const { id, user_id, email, display_name, department } = fieldsOf<KnownAccount>(account);
  if (!textOr(session) || !textOr(email)) return null;
  const person = { display_name: textOrNull(display_name), department: textOrNull(department) };
  return {
    session: textOr(session),
    account: { id: textOr(id), user_id: textOr(user_id), email: textOr(email), ...person },
  };
}

export function createKnownAccount(stateDir: string, getToken: () => string | null) {
  const file = createStateFile(path.join(stateDir, 'account.json'), { read: readKnown, mode: 0o600 });
  const sessionKey = sessionKeyOf('ostrel-account:', getToken);

  /** Null for any other sign-in than the one that it was told for. */
  const get = (): KnownAccount | null => {
    const known = file.get();
    // Compared at each reading, so a record left over from another sign-in goes unseen even while
    // it is still on disk.
    return known && known.session === sessionKey() ? known.account : null;
  };

  function note({ id, user_id, email, display_name, department }: KnownAccount): void {
    const session = sessionKey();
    // Picked by name, so whatever else the caller's object carries stays out of the file. The
    // order matches readKnown: the next step compares JSON texts, and another order would make an
    // unchanged account look new.
    const account = { id, user_id, email, display_name, department };
    // After a new sign-in get() gives null, so even the same account is news and is stored under
    // the new session.
    const isNews = JSON.stringify(account) !== JSON.stringify(get());
    if (session && isNews) void file.set({ session, account });
  }

  return {
    get,
    note,
    noteProfile(profile: Profile): void {
      const account = get();
      if (account) note({ ...account, ...profile });
    },
    forget: () => void file.remove(),
  };
}
