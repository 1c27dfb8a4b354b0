// A request belongs to the organisation that was active when it arrived, even if the user switches while it runs.
// The pin follows everything the request starts: awaits, callbacks and timers.

import { AsyncLocalStorage } from 'node:async_hooks';

export type ActiveOrg = () => string | null;

const pin = new AsyncLocalStorage<{ orgId: string | null } | undefined>();

/** The pinned organisation, also when that is none; outside a pin, the one that is active now. */
export function requestOrg(activeOrg: ActiveOrg): string | null {
  const pinned = pin.getStore();
  if (pinned) return pinned.orgId;
  try {
    return activeOrg();
  } catch {
    return null;
  }
}

/** Inside another pin, the outer one holds. */
export function pinActiveOrg<T>(activeOrg: ActiveOrg, work: () => T): T {
  return pin.run({ orgId: requestOrg(activeOrg) }, work);
}

/** For timers that outlive the request that starts them: they must not keep its organisation for ever. */
export function outsideOrgPin<T>(work: () => T): T {
  return pin.run(undefined, work);
}
