// The reply to a question that a component asks again whenever something it depends on changes.

import { useEffect, useState } from 'react';

interface Replied<Reply> {
  /** The last reply about this subject; it stays while a newer one is on its way. Null when the request broke. */
  reply: Reply | null | undefined;
  loading: boolean;
}

/** Another `subject` forgets the last reply at once; `again` only asks anew. Late replies are dropped. */
export function useReply<Reply>(
  subject: string,
  ask: () => Promise<Reply>,
  again: readonly unknown[] = [],
): Replied<Reply> {
  const [last, setLast] = useState<{ subject: string; again: readonly unknown[]; reply: Reply | null } | null>(null);
  useEffect(() => {
    let isNewest = true;
    void ask()
      .catch(() => null)
      .then((reply) => isNewest && setLast({ subject, again, reply }));
    return () => {
      isNewest = false;
    };
  }, [subject, ...again]);
  if (last?.subject !== subject) return { reply: undefined, loading: true };
  return { reply: last.reply, loading: again.some((value, at) => value !== last.again[at]) };
}
