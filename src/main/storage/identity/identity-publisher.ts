// Holds the open library's identity, tells everybody of each change, and keeps its registration up to date.
// A generation number stands in for a lock: an answer to a question asked before the last change is dropped.

import path from 'node:path';
import type { RegistrationState } from '../../../shared/capabilities.ts';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { type LibraryIdentityView, RETRY_STATES } from '../../../shared/library-identity.ts';
import { isOneOf } from '../../../shared/plain.ts';
import { type FlaggedIdentity, PENDING_VIEW, rendererIdentity } from './identity-view.ts';
import { locationFlags } from './location-flags.ts';

const RECHECK_INTERVAL_MS = 60_000;

export interface PublisherDeps {
  send(view: LibraryIdentityView): void;
  getActiveRoot(): string;
  /** Asks the service about a library. Without it no registration is ever asked. */
  register?: (library: { id: string; name: string }) => Promise<RegistrationState>;
  sessionKey?: () => string | null;
  flags?: typeof locationFlags;
  clock?: Clock;
}

interface Published {
  root: string;
  result: FlaggedIdentity;
  view: LibraryIdentityView;
  /** The sign-in under which the registration was asked. */
  key: string | null;
}

interface Rechecked {
  checked: boolean;
  changed: boolean;
}

/**
 * The registration is left out, so two views that differ in it alone count as equal here.
 */
const flagsText = ({ duplicates, nesting, movedTo }: LibraryIdentityView) =>
  JSON.stringify([duplicates, nesting, movedTo]);
const isUnsettled = ({ registration }: LibraryIdentityView) =>
  registration === null || isOneOf(RETRY_STATES, registration);

export function createIdentityPublisher(deps: PublisherDeps) {
  const { register, sessionKey = () => null, flags = locationFlags, clock = systemClock } = deps;
  const holds = new Map<string, number>();
  let last: Published | null = null;
  let generation = 0;
  // Undefined means that no key was seen yet, while null is a session without one. The first key
  // therefore doesn't count as a change.
  let seenKey: string | null | undefined;
  // Lets the first recheck through, whatever the clock shows.
  let recheckedAt = Number.NEGATIVE_INFINITY;
  let rechecking: Promise<Rechecked> | null = null;

  const isActive = (root: string) => path.resolve(root) === path.resolve(deps.getActiveRoot());
  // A hold needs no release: it lapses when the clock reaches its time, and a root without one
  // compares with 0.
  const isHeld = (root: string) => clock.now() < (holds.get(path.resolve(root)) ?? 0);
  // After a switch of library, the old result stays in last but is no longer shown: the pending
  // view stands in until the new root is published.
  const current = (): LibraryIdentityView => (last && isActive(last.root) ? last.view : PENDING_VIEW);

  /** A slow run may end after the library was changed; its result must not push out the open library's. */
  function publish(
    root: string,
    result: FlaggedIdentity,
    answer: RegistrationState | null = null,
    key: string | null = null,
  ) {
    if (!isActive(root)) return;
    last = { root, result, view: rendererIdentity(result, answer), key };
    // Makes every question still under way stale. Publishing a result without an answer also
    // clears the registration shown so far.
    generation++;
    deps.send(last.view);
  }

  // Gives null if there is no service or the root is on hold. Otherwise the answer comes back even
  // when stale, but is then not published: asked at generation 4 and answered at 5, it leaves the
  // view alone.
  async function ask(root: string, id: string): Promise<{ answer: RegistrationState; stale: boolean } | null> {
    if (!register || isHeld(root)) return null;
    const [askedAt, key] = [generation, sessionKey()];
    const answer = await register({ id, name: path.basename(root) }).catch((): RegistrationState => 'offline');
    const stale = generation !== askedAt;
    // The same answer under the same key is not sent again. A new key is published even with the
    // same answer, so that registrationKey stays right.
    if (!stale && last?.root === root && (last.view.registration !== answer || last.key !== key)) {
      publish(root, last.result, answer, key);
    }
    return { answer, stale };
  }

  async function syncRegistration(root: string, id: string): Promise<RegistrationState | null> {
    return (await ask(root, id))?.answer ?? null;
  }

  async function resetRegistration(key: string | null): Promise<RegistrationState | null> {
    const changed = seenKey !== undefined && seenKey !== key;
    seenKey = key;
    // Needed even if nothing is published below, so that an answer asked under the earlier key is
    // dropped.
    if (changed) generation++;
    if (!last?.view.id) return null;
    const { root, result, view } = last;
    if (!changed && !isOneOf(RETRY_STATES, view.registration)) return null;
    // Clears the old answer before asking, so that the registration of the earlier sign-in is not
    // shown while the service is slow.
    if (view.registration !== null) publish(root, result);
    return syncRegistration(root, last.view.id);
  }

  async function lookAgain({ root, view }: Published): Promise<boolean> {
    if (view.id && isUnsettled(view) && (await ask(root, view.id))?.stale) return false;
    // Read after the registration was asked, because publishing that answer raises the generation,
    // and this look would otherwise discard itself.
    const lookedAt = generation;
    const found = await flags({ root, id: view.id });
    if (generation !== lookedAt || !last) return false;
    // Built on the last result as it is now, not on the one passed in, and just the location flags
    // are replaced.
    const result = { ...last.result, ...found };
    // Changed speaks of the flags alone: a new registration may have been published above, and
    // this still gives false.
    if (flagsText(rendererIdentity(result)) === flagsText(last.view)) return false;
    publish(root, result, last.view.registration, last.key);
    return true;
  }

  async function recheck({ minIntervalMs = RECHECK_INTERVAL_MS } = {}): Promise<Rechecked> {
    // Callers that come during a look share its promise and outcome, whatever interval they ask
    // for.
    if (rechecking) return rechecking;
    // After a look at 5,000 ms, the default interval turns calls away until 65,000 ms. Passing 0
    // looks again at once.
    const tooSoon = clock.elapsed() - recheckedAt < minIntervalMs;
    if (!last || !isActive(last.root) || tooSoon) return { checked: false, changed: false };
    // Set before the look begins, so one that fails also uses up the interval.
    recheckedAt = clock.elapsed();
    rechecking = lookAgain(last)
      .catch(() => false)
      .then((changed) => {
        rechecking = null;
        return { checked: true, changed };
      });
    return rechecking;
  }

  return {
    publish: (root: string, result: FlaggedIdentity): void => publish(root, result),
    current,
    // A later call replaces the earlier time, even with a sooner one.
    holdRegistration: (root: string, untilMs: number): void => void holds.set(path.resolve(root), untilMs),
    isRegistrationHeld: (): boolean => isHeld(deps.getActiveRoot()),
    syncRegistration,
    resetRegistration,
    registrationKey: (): string | null => last?.key ?? null,
    recheck,
  };
}

export type IdentityPublisher = ReturnType<typeof createIdentityPublisher>;
