// A token that this computer no longer uses should stop working at the service too.

import type { Clock } from '../../../shared/clock.ts';
import type { CallService } from '../service-client.ts';
import type { OldTokenSlot } from './auth-storage.ts';

/** The pause before each try. */
const DELAYS_MS = Object.freeze([0, 1000, 3000]);
const TRY_TIMEOUT_MS = 6000;

export type SessionEnder = ReturnType<typeof createSessionEnder>;

export function createSessionEnder({ call, slot, clock }: { call: CallService; slot: OldTokenSlot; clock: Clock }) {
  async function tryEnding(token: string): Promise<boolean> {
    const status = (await call('POST', '/auth/logout', { token, timeoutMs: TRY_TIMEOUT_MS }))?.status;
    // 401: the session was over already.
    const ended = status === 200 || status === 401;
    if (ended && slot.load() === token) slot.clear();
    return ended;
  }

  /** One try for the token that an earlier sign-out could not end. */
  async function endLeftOver(): Promise<void> {
    const token = slot.load();
    if (token) await tryEnding(token);
  }

  async function end(token: string, { once = false } = {}): Promise<boolean> {
    for (const delayMs of once ? [0] : DELAYS_MS) {
      if (delayMs > 0) await new Promise<void>((resolve) => clock.after(delayMs, resolve));
      if (await tryEnding(token)) return true;
    }
    return false;
  }

  /** For a token that this computer has given up: if the service misses it now, it hears at the next start. */
  function endSession(token: string): Promise<boolean> {
    // The slot holds one token: whichever waits there gets its last try.
    void endLeftOver();
    // Put aside first, since people sign out and quit in the same breath.
    slot.save(token);
    return end(token);
  }

  return { end, endSession, endLeftOver };
}
