// Keeps an event that nobody listens to yet for the first one who does.

import type { BridgeKit } from '../../shared/bridge-kit.ts';

/** A newer event takes the place of one that is still waiting. */
export function holdingUntilHeard(kit: BridgeKit, event: string): BridgeKit {
  const listeners = new Set<{ run(payload: unknown): void }>();
  let waiting: { payload: unknown } | null = null;

  function deliver(): void {
    if (!waiting || listeners.size === 0) return;
    const { payload } = waiting;
    waiting = null;
    for (const { run } of [...listeners]) run(payload);
  }

  kit.listen(event, (payload) => {
    waiting = { payload };
    deliver();
  });

  return {
    ...kit,
    listen(channel, run) {
      if (channel !== event) return kit.listen(channel, run);
      const listener = { run };
      listeners.add(listener);
      // Not at once: whoever subscribes has not finished setting up.
      queueMicrotask(deliver);
      return () => void listeners.delete(listener);
    },
  };
}
