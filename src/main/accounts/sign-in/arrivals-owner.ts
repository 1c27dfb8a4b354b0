// Whose work it is that waits for review or is kept as a copy: the account as the last check described it, and this
// installation, which stands in while nobody is signed in.

import { createHash, randomUUID } from 'node:crypto';
import path from 'node:path';
import { fieldsOf, textOr } from '../../../shared/plain.ts';
import { createStateFile } from '../../kit/state-file.ts';

const MAX_LENGTH = 200;

interface Holder {
  holderId: string | null;
  userId: string | null;
  name: string;
}

const shortTextOrNull = (value: unknown) => (textOr(value).length <= MAX_LENGTH && textOr(value)) || null;

function readHolder(stored: unknown): Holder {
  const { holderId, userId, name } = fieldsOf<Holder>(stored);
  return {
    holderId: /^[0-9a-f-]{36}$/.exec(textOr(holderId))?.[0] ?? null,
    userId: shortTextOrNull(userId),
    name: shortTextOrNull(name) ?? '',
  };
}

/** The names of an owner's folders in a library, the account's first. The salt is the library's id. */
export function ownerKeysFor(owner: {
  userId?: string | null;
  holderId?: string | null;
  salt?: string | null;
}): string[] {
  const { userId, holderId, salt } = owner;
  const digest = (text: string) =>
    createHash('sha256')
      .update(salt ? `${text}|library:${salt}` : text)
      .digest('hex')
      .slice(0, 32);
  return [
    ...(userId ? [`u-${digest(`account:${userId}`)}`] : []),
    ...(holderId ? [`m-${digest(`holder:${holderId}`)}`] : []),
  ];
}

/** `onOtherUser`: somebody signed in over another account's sign-in, without a sign-out between them. */
export function createArrivalsOwner({ stateDir, onOtherUser }: { stateDir: string; onOtherUser(): void }) {
  const file = createStateFile(path.join(stateDir, 'arrivals-holder.json'), { read: readHolder });

  function holder(): Holder {
    if (file.get().holderId === null) void file.set({ ...file.get(), holderId: randomUUID() });
    return file.get();
  }

  function become(userId: string | null, name: string): void {
    const held = holder();
    if (userId !== held.userId || name !== held.name) void file.set({ ...held, userId, name });
  }

  return {
    keys: (salt: string | null) => ownerKeysFor({ ...holder(), salt }),
    legacyKeys: () => ownerKeysFor(holder()),
    name: () => file.get().name,
    /** Also the id of the user's personal organisation, and known without the service. */
    userId: () => file.get().userId,
    /** What an answer leaves out stays, unless it is about another user. */
    noteAuth(account: { user_id?: string; display_name: string | null }): void {
      const held = holder();
      const userId = shortTextOrNull(account.user_id) ?? held.userId;
      const isOther = held.userId !== null && userId !== held.userId;
      become(userId, account.display_name?.slice(0, MAX_LENGTH) || (isOther ? '' : held.name));
      if (isOther) onOtherUser();
    },
    noteSignedOut: () => become(null, ''),
  };
}
