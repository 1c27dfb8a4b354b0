// What the user's organisations fix for them: fetched for all at once, kept for when the service is out of reach,
// and applied for the active organisation and the open library. Every read of the preferences asks here, from memory.

import path from 'node:path';
import type { Clock } from '../../../shared/clock.ts';
import { fieldsOf, finiteOrNull, type PlainRecord } from '../../../shared/plain.ts';
import type { Preferences } from '../../../shared/preferences.ts';
import type { ManagedSettingsView } from '../../../shared/requests/accounts.ts';
import { isOrgId } from '../../../shared/service-ids.ts';
import { isPathLocked } from '../../../shared/storage-suggestion.ts';
import { createStateFile } from '../../kit/state-file.ts';
import { platformPathOf } from '../../storage/location/suggested-folder.ts';
import type { AskAsUser } from '../ask-as-user.ts';
import { createRefresher, type Fetched, fetchedList, whenChanged } from '../refresher.ts';
import type { SessionKey } from '../session-key.ts';
import { type ConvertLogo, createLogoFiles } from './logo-files.ts';
import { type ManagedOrg, personalLibrariesBarred, sanitizeOrgs } from './managed-orgs.ts';
import {
  channelPolicy,
  effectivePrefs,
  type Fixed,
  filterPrefsUpdate,
  fixedChannel,
  managedView,
  settingsForLibrary,
} from './overlay.ts';

/**
 * One shared array, because active compares the organisations by identity. A new empty array on
 * each call would make it work everything out again every time.
 */
const NONE: readonly ManagedOrg[] = Object.freeze([]);

export interface ManagedSettingsDeps {
  userDataDir: string;
  sessionKey: SessionKey;
  ask: AskAsUser;
  clock: Clock;
  getActiveOrgId(): string | null;
  getActiveLibraryId(): string | null;
  getOwnChannel(): string | undefined;
  convertLogo: ConvertLogo;
  send(view: ManagedSettingsView): void;
  /** Which system's folders apply; this one's by default. */
  system?: Parameters<typeof platformPathOf>[1];
}

/** Where an organisation expects one of its libraries on this system. Null: the path can't be formed here. */
export interface SuggestedFolder {
  orgId: string;
  orgName: string | null;
  libraryId: string;
  path: string | null;
  locked: boolean;
}

/**
 * Anything but version 1 with a text tokenHash counts as no cache. The organisations are sanitized
 * again, since the file may hold anything, and an unreadable time becomes 0, the oldest.
 */
function readCache(stored: unknown) {
  const { v, tokenHash, fetchedAt, orgs } = fieldsOf(stored);
  if (v !== 1 || typeof tokenHash !== 'string') return null;
  return { tokenHash, fetchedAt: finiteOrNull(fetchedAt) ?? 0, orgs: sanitizeOrgs(orgs) };
}

/**
 * A null or malformed id gives no header at all, so only text that passes isOrgId reaches the
 * request.
 */
export const activeOrgHeaders = (orgId: string | null): Record<string, string> =>
  isOrgId(orgId) ? { 'X-Ostrel-Org': orgId } : {};

export type ManagedSettings = ReturnType<typeof createManagedSettingsSession>;

/**
 * Holds the settings of one session at a time. A refresh runs fetch and then take, which stores
 * the list and publishes the view; reads go through allOrgs and active and never wait for the
 * service.
 */
export function createManagedSettingsSession(deps: ManagedSettingsDeps) {
  const { userDataDir, sessionKey, ask, clock, getActiveOrgId, system } = deps;
  const cache = createStateFile(path.join(userDataDir, 'managed-settings', 'settings.json'), {
    read: readCache,
    // Writes the version that readCache demands, so the two must change together.
    write: (held) => ({ v: 1, ...held }),
    mode: 0o600,
  });
  const logos = createLogoFiles(path.join(userDataDir, 'branding'), deps.convertLogo);
  const sendIfChanged = whenChanged(deps.send);
  const publish = () => sendIfChanged(view());
  // The last result of active, with the three inputs it was worked out from in "to".
  let applying: { to: unknown[]; org: ManagedOrg | null; fixed: Fixed[]; onChannel: ManagedOrg[] } | null = null;

  // Held settings count only for the session that fetched them. After a change of account the old
  // ones vanish from every read at once, even while they are still in the cache.
  function allOrgs(): readonly ManagedOrg[] {
    const held = cache.get();
    return held && held.tokenHash === sessionKey() ? held.orgs : NONE;
  }

  /** Worked out once for each organisation and library. */
  function active() {
    const to = [allOrgs(), getActiveOrgId(), deps.getActiveLibraryId()] as const;
    // The inputs are compared with ===, so a newly stored list counts as a change even if its
    // contents are equal.
    if (applying?.to.every((was, at) => was === to[at])) return applying;
    const [orgs, orgId, libraryId] = to;
    const org = orgs.find(({ org_id }) => org_id === orgId) ?? null;
    const fixed = org ? settingsForLibrary(org, libraryId, logos.fileOf) : [];
    // The organisations with a channel setting are kept from the whole list, as one that isn't
    // active can still decide. The decision itself waits for fixedOver, because it depends on the
    // channel passed there.
    applying = { to: [...to], org, fixed, onChannel: orgs.filter(({ settings }) => settings['release.channel']) };
    return applying;
  }

  function fixedOver(ownChannel: string | undefined): Fixed[] {
    const { org, fixed, onChannel } = active();
    return [...fixed, ...fixedChannel(channelPolicy(ownChannel, onChannel, org?.org_id ?? null))];
  }

  const view = () => managedView(active().org, fixedOver(deps.getOwnChannel()));

  async function forget(): Promise<void> {
    // The removal is only started here, so the view goes out without waiting for the disk.
    const removing = cache.remove();
    publish();
    await Promise.all([removing, logos.keepOnlyThoseOf(allOrgs)]);
  }

  /** The locks hold before the logos are made: a slow or bad picture costs nothing but itself. */
  async function take(fetched: Fetched, tokenHash: string): Promise<void> {
    if (fetched.status === 'signed-out') return forget();
    // With a status other than 'ok' nothing is stored and the held settings stay in force; storing
    // is then false, which Promise.all accepts.
    const storing =
      fetched.status === 'ok' && cache.set({ tokenHash, fetchedAt: clock.now(), orgs: sanitizeOrgs(fetched.list) });
    publish();
    // The test is asked again for each logo, so the work ends once the session is no longer the
    // one that fetched the list.
    await logos.prepareLogos(allOrgs(), () => tokenHash === sessionKey());
    await Promise.all([storing, logos.keepOnlyThoseOf(() => cache.get()?.orgs ?? NONE)]);
    // A logo counts only once its file exists, and the files aren't among the inputs that active
    // compares. Without this reset the second publish would still show the view without the new
    // logos.
    applying = null;
    publish();
  }

  async function fetch(): Promise<Fetched> {
    return fetchedList(
      await ask('GET', '/managed-settings/mine', { headers: activeOrgHeaders(getActiveOrgId()) }),
      'orgs',
    );
  }
  const { refresh, recheck } = createRefresher({ clock, sessionKey, fetch, take });

  // Covers the libraries of all held organisations, not just the active one.
  const suggestedFolders = (): SuggestedFolder[] =>
    allOrgs().flatMap(({ org_id, org_name, libraries }) =>
      libraries.map(({ library_id, storage }) => ({
        orgId: org_id,
        orgName: org_name || null,
        libraryId: library_id,
        path: platformPathOf(storage, system),
        locked: isPathLocked(storage, system?.platform ?? process.platform),
      })),
    );

  return {
    refresh,
    recheck,
    view,
    suggestedFolders,
    /** The active organisation or the open library may have changed. */
    noteActiveLibrary: publish,
    /** With null, the user has signed out. */
    async noteToken(token: string | null): Promise<void> {
      if (token === null) return forget();
      // Goes out before the fetch, so the view already fits the new session while the service is
      // being asked.
      publish();
      await refresh();
    },
    // The channel comes from the preferences passed in, not from getOwnChannel, so the result fits
    // exactly the record that is being read or saved.
    effective: (own: Preferences) => effectivePrefs(own, fixedOver(own.releaseChannel)),
    filterUpdate: (own: Preferences, updates: PlainRecord) =>
      filterPrefsUpdate(own, updates, fixedOver(own.releaseChannel)),
    channel: () => channelPolicy(deps.getOwnChannel(), allOrgs(), getActiveOrgId()),
    personalLibrariesBarred: (personalOrgId: string) => personalLibrariesBarred(allOrgs(), personalOrgId),
    // Null means that no organisation locks this library's place. A result whose path is null
    // means a lock whose folder can't be formed on this system.
    lockedLibraryPath: (libraryId: string): Pick<SuggestedFolder, 'path' | 'orgName'> | null =>
      suggestedFolders().find((folder) => folder.locked && folder.libraryId === libraryId.toLowerCase()) ?? null,
  };
}
