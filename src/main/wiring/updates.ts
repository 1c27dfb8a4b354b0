// A release keeps itself up to date.

import { createUpdater } from '../shell/updates/updater.ts';
import { winutil } from '../storage/cloud/winutil.ts';
import type { Core } from './core.ts';

export function wireUpdates(core: Core) {
  const { desktop, gate, accounts, shell } = core;
  const updater = createUpdater({
    ...core,
    guardedHandle: gate.guardedHandle,
    updates: desktop.updates,
    // A function, so that the managed channel is read at the time of asking and not fixed at
    // wiring.
    channelPolicy: () => accounts.managedSettings.channel(),
    verifySignature: winutil.verify,
    hasUnsavedWork: shell.hasUnsavedWork,
  });
  // Has to follow `createUpdater`, whose method it registers to run on managed settings.
  accounts.onManagedSettings(updater.reapplyChannel);
  return updater;
}
