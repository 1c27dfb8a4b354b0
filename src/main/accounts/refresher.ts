// Keeps a list from the service fresh, for the roles and for the managed settings. An answer for a sign-in that is no
// longer the current one changes nothing, and neither does a token that can't be read at the moment.

import type { Clock } from '../../shared/clock.ts';
import type { Answered, Trouble } from './ask-as-user.ts';
import { foldRuns } from './folded-runs.ts';
import type { SessionKey } from './session-key.ts';

const RECHECK_AFTER_MS = Object.freeze({ ok: 5 * 60_000, trouble: 60_000 });

export type Fetched = { status: 'ok'; list: unknown[] } | { status: Trouble };

/** The list under `field`. Here every 403 means that the address is not verified yet. */
export function fetchedList({ status, fields }: Answered, field: string): Fetched {
  const list = fields[field];
  if (status === 401) return { status: 'signed-out' };
  if (status === 403) return { status: 'unverified' };
  return status === 200 && Array.isArray(list) ? { status: 'ok', list } : { status: 'offline' };
}

export interface RefresherDeps {
  clock: Clock;
  sessionKey: SessionKey;
  fetch(): Promise<Fetched>;
  take(fetched: Fetched, sessionKey: string): Promise<void>;
}

export function createRefresher({ clock, sessionKey, fetch, take }: RefresherDeps) {
  let last = { at: Number.NEGATIVE_INFINITY, waitMs: 0 };

  const runs = foldRuns(async (): Promise<Fetched['status']> => {
    const key = sessionKey();
    if (!key) return 'signed-out';
    const fetched = await fetch();
    if (key !== sessionKey()) return 'offline';
    last = { at: clock.elapsed(), waitMs: RECHECK_AFTER_MS[fetched.status === 'ok' ? 'ok' : 'trouble'] };
    await take(fetched, key);
    return fetched.status;
  }, sessionKey);

  return {
    refresh: runs.run,
    /** Null when it is too soon; `waitMs` shortens the usual wait. */
    async recheck(waitMs: number = RECHECK_AFTER_MS.ok) {
      const isTooSoon = clock.elapsed() - last.at < Math.min(waitMs, last.waitMs);
      return runs.underWay() ?? (isTooSoon ? null : runs.run());
    },
  };
}

/** Sends a view only when what `telling` keeps of it differs from the last one sent. */
export function whenChanged<View>(send: (view: View) => void, telling: (view: View) => unknown = (view) => view) {
  let sent: string | undefined;
  return (view: View): void => {
    const text = JSON.stringify(telling(view));
    if (text === sent) return;
    sent = text;
    send(view);
  };
}
