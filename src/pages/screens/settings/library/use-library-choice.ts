// What the Organization and Library sections share while the panel is open: the account's organisations,
// the one being looked at, where the open library lives, and how the last step went.

import { useEffect, useEffectEvent, useState } from 'react';
import type { OrgPickerSnapshot } from '../../../../shared/requests/organisations.ts';
import type { StorageLocation } from '../../../../shared/requests/storage.ts';
import { useApp } from '../../../commands/context.ts';
import { useReply } from '../../../commands/use-reply.ts';
import { useStore } from '../../../state/store.ts';
import type { SettingOutcome } from '../Rows.tsx';

export type LibraryChoice = ReturnType<typeof useLibraryChoice>;

/** Asked again whenever the library, the rights in it or the organisation's locks may have changed. */
function useLocation(): StorageLocation | null {
  const { bridge, stores } = useApp();
  const changes = useStore(stores.overlays, ({ libraryChanges }) => libraryChanges);
  const capabilities = useStore(stores.library, (library) => library.capabilities);
  const managed = useStore(stores.settings, (settings) => settings.managed);
  const { reply } = useReply('location', bridge.storageGetLocation, [changes, capabilities, managed]);
  return reply?.ok ? reply : null;
}

export function useLibraryChoice() {
  const app = useApp();
  const managedOrgId = useStore(app.stores.settings, ({ managed }) => managed?.orgId);
  const [snapshot, setSnapshot] = useState<OrgPickerSnapshot | null>(null);
  /** An organisation that the user picked, whose library is still to be chosen. */
  const [pickedOrgId, setPickedOrgId] = useState<string | null>(null);
  const [busy, setBusy] = useState(false);
  const [message, setMessage] = useState<SettingOutcome | null>(null);

  async function reloadOrgs() {
    const isLatest = app.latest('settings-orgs');
    const reply = await app.bridge.orgsList().catch(() => null);
    if (reply && isLatest()) setSnapshot(reply);
  }

  const reload = useEffectEvent(reloadOrgs);
  useEffect(() => void reload(), [managedOrgId]);
  useEffect(
    () =>
      app.bridge.onOrgPickerChanged((pushed) => {
        setSnapshot((held) => (pushed.orgs.length > 0 || !held ? pushed : { ...pushed, orgs: held.orgs }));
        setPickedOrgId((picked) => (picked === pushed.activeOrgId ? null : picked));
      }),
    [app],
  );

  /** One step of either section. `work` answers with what to say; `whenBroken` is said when its request fails. */
  async function step(whenBroken: string, work: () => Promise<SettingOutcome | null>) {
    setBusy(true);
    setMessage(null);
    setMessage(await work().catch((): SettingOutcome => ({ kind: 'err', text: whenBroken })));
    setBusy(false);
  }

  const orgs = snapshot?.orgs ?? [];
  const withId = (id: string | null | undefined) => orgs.find(({ orgId }) => orgId === id);
  const activeOrg = withId(snapshot?.activeOrgId) ?? orgs.find(({ personal }) => personal) ?? orgs[0];
  const viewedOrg = withId(pickedOrgId) ?? activeOrg;
  return {
    orgs,
    activeOrg,
    viewedOrg,
    pickedOrgId,
    setPickedOrgId,
    setSnapshot,
    reloadOrgs,
    location: useLocation(),
    busy,
    message,
    setMessage,
    step,
  };
}
