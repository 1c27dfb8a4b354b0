// Lets many callers that miss a document in the id index share one rebuild, and keeps rebuilds apart.

export const DEFAULT_MIN_INTERVAL_MS = 2000;

export interface RefreshGate {
  /** True when a refresh ran or was joined, false when the last one began too recently. */
  run(): Promise<boolean>;
}

export function createRefreshGate({
  refresh,
  minIntervalMs = DEFAULT_MIN_INTERVAL_MS,
  // Not the wall clock: one that is set back would block rebuilds until it has caught up.
  now = () => performance.now(),
}: {
  refresh: () => Promise<unknown>;
  minIntervalMs?: number;
  now?: () => number;
}): RefreshGate {
  let inFlight: Promise<boolean> | null = null;
  let startedAt = Number.NEGATIVE_INFINITY;

  return {
    async run() {
      if (inFlight) return inFlight;
      if (now() - startedAt < minIntervalMs) return false;
      startedAt = now();
      const ended = () => {
        inFlight = null;
        return true;
      };
      inFlight = Promise.try(refresh).then(ended, ended);
      return inFlight;
    },
  };
}
