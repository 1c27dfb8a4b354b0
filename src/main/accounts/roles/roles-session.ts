// The one source of truth for which libraries the signed-in account may see, and what it may do in the open one.
// It is asked before every write, and answers from memory.

import {
  afterMove,
  type CapabilitiesView,
  capabilitiesFor,
  type LibraryEntry,
  NOT_FOREIGN,
  type RegistrationState,
} from '../../../shared/capabilities.ts';
import type { Clock } from '../../../shared/clock.ts';
import type { LibraryIdentityView } from '../../../shared/library-identity.ts';
import { isOneOf } from '../../../shared/plain.ts';
import type { AskAsUser } from '../ask-as-user.ts';
import { createRefresher, type Fetched, fetchedList, whenChanged } from '../refresher.ts';
import { sessionKeyOf } from '../session-key.ts';
import { sanitizeLibraries } from './library-list.ts';
import { createRolesFiles, isDefinitive, type RolesCache } from './roles-cache.ts';

/** How old the list may be when the user comes back to the window: a role may just have been given, or taken away. */
const FRESH_FOR_MS = 1000;

export interface RolesDeps {
  stateDir: string;
  getToken(): string | null;
  ask: AskAsUser;
  clock: Clock;
  send(view: CapabilitiesView): void;
  /** A library has left the account's list. */
  onAccessLost(): void;
  /** The open library was said to be the user's, and the list does not hold it. */
  onOpenUnlisted(): void;
}

interface OpenLibrary {
  id: string | null;
  registration: RegistrationState | null;
  /** The sign-in under which the service gave that registration. */
  registrationKey: string | null;
  hasMoved: boolean;
}

export type RolesSession = ReturnType<typeof createRolesSession>;

export function createRolesSession(deps: RolesDeps) {
  const { ask, clock } = deps;
  const { cache, device } = createRolesFiles(deps.stateDir);
  const sessionKey = sessionKeyOf('ostrel-roles:', deps.getToken);
  const sendIfChanged = whenChanged(deps.send, (view) => ({ ...view, fetchedAt: null }));
  const publish = () => sendIfChanged(current());
  let open: OpenLibrary = { id: null, registration: null, registrationKey: null, hasMoved: false };
  let found: { cache: RolesCache | null; id: string | null; entry: LibraryEntry | null } | null = null;

  function usable(): RolesCache | null {
    const held = cache.get();
    return held && held.tokenHash === sessionKey() ? held : null;
  }

  const liveRegistration = () =>
    open.registration !== null && open.registrationKey === sessionKey() ? open.registration : null;

  function laneFacts(): { entry: LibraryEntry | null; registration: RegistrationState | null } {
    const [held, live] = [usable(), liveRegistration()];
    if (found?.cache !== held || found.id !== open.id) {
      found = { cache: held, id: open.id, entry: held?.libraries.find(({ id }) => id === open.id) ?? null };
    }
    const remembered = open.id === null ? undefined : held?.registrations[open.id];
    return { entry: found.entry, registration: isDefinitive(live) ? live : (remembered ?? live) };
  }

  function current(): CapabilitiesView {
    const held = usable();
    const { entry, registration } = laneFacts();
    const rolesKnown = held !== null;
    const standing = { library: entry, registration, rolesKnown, rolesEverFetched: device.get() };
    const rights = capabilitiesFor(standing);
    const fetchedAt = held?.fetchedAt ?? null;
    return { libraryId: open.id, rolesKnown, fetchedAt, ...(open.hasMoved ? afterMove(rights) : rights) };
  }

  async function takeList(libraries: readonly LibraryEntry[], tokenHash: string): Promise<void> {
    const before = usable();
    const listed = new Set(libraries.map(({ id }) => id));
    const live = liveRegistration();
    const isOutdated = (id: string, word: unknown) => !listed.has(id) && isOneOf(NOT_FOREIGN, word);
    const said = { ...before?.registrations, ...(open.id !== null && isDefinitive(live) && { [open.id]: live }) };
    const registrations = Object.fromEntries(Object.entries(said).filter(([id, word]) => !isOutdated(id, word)));
    const lost = before?.libraries.filter(({ id }) => !listed.has(id)) ?? [];
    // Whoever is put out of an organisation was a "member-of-owner" until now.
    const openIsUnlisted = open.id !== null && (isOutdated(open.id, live) || lost.some(({ id }) => id === open.id));

    if (lost.length > 0) deps.onAccessLost();
    const marking = device.get() || device.set(true);
    const storing = cache.set({ tokenHash, fetchedAt: clock.now(), libraries, registrations });
    publish();
    await Promise.all([marking, storing]);
    if (openIsUnlisted) deps.onOpenUnlisted();
  }

  async function forget(): Promise<void> {
    // Asked first, since the cache file may be all that tells so.
    device.get();
    const removing = cache.remove();
    publish();
    await removing;
  }

  async function take(fetched: Fetched, key: string): Promise<void> {
    if (fetched.status === 'ok') await takeList(sanitizeLibraries(fetched.list), key);
    else if (fetched.status === 'signed-out') await forget();
    else publish();
  }

  const fetch = async () => fetchedList(await ask('GET', '/libraries'), 'libraries');
  const { refresh, recheck } = createRefresher({ clock, sessionKey, fetch, take });

  function noteIdentity({ id, registration, movedTo }: LibraryIdentityView, registrationKey: string | null): void {
    const switched = id !== open.id;
    open = { id, registration, registrationKey, hasMoved: movedTo !== null };
    const [held, live] = [usable(), liveRegistration()];
    if (id !== null && held && isDefinitive(live) && held.registrations[id] !== live) {
      void cache.set({ ...held, registrations: { ...held.registrations, [id]: live } });
    }
    publish();
    if (switched && id !== null) void refresh();
  }

  /** With null, the user has signed out. */
  async function noteToken(token: string | null): Promise<void> {
    if (token === null) return forget();
    publish();
    if (!usable()) await refresh();
    else void recheck(FRESH_FOR_MS);
  }

  return {
    current,
    laneFacts,
    sessionKey,
    refresh,
    recheck,
    noteIdentity,
    noteToken,
    libraries: (): readonly LibraryEntry[] => usable()?.libraries ?? [],
    /** The organisation of the open library. */
    activeOrgId: (): string | null => laneFacts().entry?.org.id ?? null,
    activeLibraryId: (): string | null => (usable() ? open.id : null),
  };
}
