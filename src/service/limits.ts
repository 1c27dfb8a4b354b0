// Slows down whoever guesses or floods. The counts live in memory: only the service's owner can restart it.

const MINUTE_MS = 60_000;

interface Attempt {
  at: number;
  forgiven: boolean;
}

/** After `most` attempts within `spanMs`, a key has to wait that long from its last one. */
function createLimit(most: number | ((key: string) => number), spanMs: number, now: () => number) {
  const mostOf = typeof most === 'number' ? () => most : most;
  const attempts = new Map<string, Attempt[]>();
  const heldAgainst = (key: string) => (attempts.get(key) ?? []).filter(({ forgiven }) => !forgiven);
  const isRecent = ({ at }: Attempt) => now() - at < spanMs;

  function waitOf(key: string): number {
    const last = heldAgainst(key)[mostOf(key) - 1];
    return last ? last.at + spanMs - now() : 0;
  }

  return {
    /** Counts one attempt against every key and answers 0; or counts nothing and answers the milliseconds to wait. */
    take(...keys: string[]): number {
      const waitMs = Math.max(0, ...keys.map(waitOf));
      if (waitMs > 0) return waitMs;
      const attempt = { at: now(), forgiven: false };
      for (const key of keys) attempts.set(key, [...heldAgainst(key).filter(isRecent), attempt]);
      return 0;
    },

    /** Takes back this key's attempts, also from the other keys that they counted against. */
    forgive(key: string): void {
      for (const attempt of heldAgainst(key)) attempt.forgiven = true;
    },

    sweep(): void {
      for (const key of attempts.keys()) if (!heldAgainst(key).some(isRecent)) attempts.delete(key);
    },
  };
}

export type Limits = ReturnType<typeof createLimits>;

export function createLimits(now: () => number) {
  return {
    /** Per account and per sender. Senders have more room here and below: a whole class may sit behind one address. */
    wrongPasswords: createLimit((key) => (key.includes('@') ? 10 : 60), 15 * MINUTE_MS, now),
    signUps: createLimit(30, 15 * MINUTE_MS, now),
    lettersPerSender: createLimit(30, 15 * MINUTE_MS, now),
    lettersPerMinute: createLimit(1, MINUTE_MS, now),
    /** Every new code brings new tries, so this is what keeps six digits from being guessed in time. */
    lettersPerHour: createLimit(5, 60 * MINUTE_MS, now),
    boardPosts: createLimit(5, 60 * MINUTE_MS, now),
    /** Per user: whoever runs the service pays for each. */
    modelRequests: createLimit(60, MINUTE_MS, now),
  };
}
