// Which organisation is active: the one picked under this sign-in, else the personal one. Opening a library picks
// its organisation. The pick outlives a restart, also without a network, but not a new sign-in.

import path from 'node:path';
import { fieldsOf } from '../../../shared/plain.ts';
import type { OrgEntry, OrgPickerSnapshot } from '../../../shared/requests/organisations.ts';
import { isOrgId } from '../../../shared/service-ids.ts';
import { createStateFile } from '../../kit/state-file.ts';
import type { SessionKey } from '../session-key.ts';
import type { FetchedOrgs } from './orgs-client.ts';

export interface OrgPickerDeps {
  stateDir: string;
  sessionKey: SessionKey;
  fetch(): Promise<FetchedOrgs>;
  /** Another organisation has become the active one. */
  onChange(): void;
}

/**
 * A choice is tied to the sign-in it was made under, by the session key of that time.
 */
interface Pick {
  tokenHash: string;
  orgId: string;
}

function readPick(stored: unknown): Pick | null {
  const { v, tokenHash, orgId } = fieldsOf(stored);
  return v === 1 && typeof tokenHash === 'string' && isOrgId(orgId) ? { tokenHash, orgId } : null;
}

export const managesOrg = ({ role }: OrgEntry): boolean => role === 'owner' || role === 'admin';

export const orgLabel = ({ personal, name }: OrgEntry): string => (personal ? 'Personal' : name);

export type OrgPicker = ReturnType<typeof createOrgPickerSession>;

/**
 * The stored pick, the fetched list and the pending organisation each carry the key of their
 * sign-in and are read through ifCurrent, so what belongs to another account counts as absent even
 * before noteToken clears it.
 */
export function createOrgPickerSession({ stateDir, sessionKey, fetch, onChange }: OrgPickerDeps) {
  const pick = createStateFile(path.join(stateDir, 'org-picker.json'), {
    read: readPick,
    write: (picked) => ({ v: 1, ...picked }),
  });
  let listed: { tokenHash: string; orgs: readonly OrgEntry[]; byId: Map<string, OrgEntry> } | null = null;
  /** The open library's organisation, while no list holds it yet. */
  let pending: Pick | null = null;
  // The active organisation that onChange last heard of. It starts as null, so a stored pick is
  // announced once after a restart.
  let announced: string | null = null;
  // Questions are numbered as they are asked. If 2 is taken before 1 arrives, taken is 2 and
  // answer 1 is dropped.
  const lists = { asked: 0, taken: 0 };

  // While signed out the key is null, which equals no stored hash, so nothing is current.
  const ifCurrent = <Held extends { tokenHash: string }>(held: Held | null) =>
    held && held.tokenHash === sessionKey() ? held : null;
  const orgs = () => ifCurrent(listed)?.orgs ?? [];
  const org = (orgId: unknown) => (typeof orgId === 'string' && ifCurrent(listed)?.byId.get(orgId)) || null;
  const personalOrgId = () => orgs().find(({ personal }) => personal)?.orgId ?? null;

  function selectedOrgId(): string | null {
    const orgId = ifCurrent(pick.get())?.orgId ?? null;
    // Without a list the pick is believed, which keeps it through an offline start. Once a list is
    // there, a pick that it lacks counts as none, and activeOrgId falls back to the personal one.
    return ifCurrent(listed) && !org(orgId) ? null : orgId;
  }

  const activeOrgId = () => selectedOrgId() ?? personalOrgId();

  const snapshot = (status: OrgPickerSnapshot['status']): OrgPickerSnapshot => ({
    status,
    orgs: orgs(),
    selectedOrgId: selectedOrgId(),
    activeOrgId: activeOrgId(),
  });

  function announce(): void {
    if (activeOrgId() === announced) return;
    // Set before the callback, so that an announce from inside onChange finds nothing new.
    announced = activeOrgId();
    onChange();
  }

  // An explicit choice ends the wait for a library's organisation. The change is announced before
  // the write has finished; the promise is for callers that want to wait for it.
  function choose(chosen: Pick | null): Promise<boolean> {
    pending = null;
    const storing = chosen ? pick.set(chosen) : pick.remove();
    announce();
    return storing;
  }

  function noteLibraryOrg(orgId: string): void {
    const tokenHash = sessionKey();
    if (!tokenHash || !isOrgId(orgId)) return;
    // Also when a list is known: it may be older than the membership.
    pending = org(orgId) ? null : { tokenHash, orgId };
    if (!pending && orgId !== activeOrgId()) void choose({ tokenHash, orgId });
  }

  function take(fetched: FetchedOrgs, tokenHash: string): void {
    if (fetched.status === 'signed-out') listed = null;
    if (fetched.status === 'ok') {
      listed = { tokenHash, orgs: fetched.orgs, byId: new Map(fetched.orgs.map((entry) => [entry.orgId, entry])) };
      const waiting = ifCurrent(pending);
      pending = null;
      // The wait ends with this list: an organisation that it holds is picked, one that it lacks
      // is forgotten until noteLibraryOrg is called again.
      if (waiting && org(waiting.orgId)) noteLibraryOrg(waiting.orgId);
    }
    announce();
  }

  async function list(): Promise<OrgPickerSnapshot> {
    const [tokenHash, number] = [sessionKey(), ++lists.asked];
    const fetched = await fetch();
    // The account changed during the fetch, so the answer belongs to somebody else and only the
    // present state is returned.
    if (tokenHash !== sessionKey()) return snapshot('cached');
    // An older question's answer may still lack the organisation that was just joined.
    if (tokenHash && fetched.status !== 'offline' && number > lists.taken) {
      lists.taken = number;
      take(fetched, tokenHash);
    }
    // The status is that of this fetch, while the organisations may come from a newer answer or,
    // when offline, from an earlier one.
    return snapshot(fetched.status);
  }

  /** Null picks none, so that the personal one is active. */
  async function select(orgId: string | null): Promise<OrgPickerSnapshot> {
    const tokenHash = sessionKey();
    if (!tokenHash) return snapshot('signed-out');
    // With no current list every id is unknown, so list has to succeed before an organisation can
    // be selected.
    if (orgId !== null && !org(orgId)) return snapshot('unknown-org');
    await choose(orgId === null ? null : { tokenHash, orgId });
    return snapshot('ok');
  }

  function noteToken(): void {
    listed = ifCurrent(listed);
    pending = ifCurrent(pending);
    // Removes the stored pick when it belongs to another sign-in, and also when nobody is signed
    // in.
    if (pick.get() && !ifCurrent(pick.get())) void pick.remove();
    announce();
  }

  return {
    list,
    select,
    noteLibraryOrg,
    noteToken,
    org,
    activeOrgId,
    personalOrgId,
    current: () => snapshot('cached'),
  };
}
