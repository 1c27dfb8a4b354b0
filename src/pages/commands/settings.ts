// Reading the settings, and saving what the user changed: only that, and a second after the last change.

import type { Preferences } from '../../shared/preferences.ts';
import type { App } from './app.ts';

const SAVE_DELAY_MS = 1000;

export const SETTING_IS_LOCKED = 'That setting is set by your organization';

/** A failed reply is no record: what is known stays. */
export async function loadSettings(app: App) {
  const isLatest = app.latest('settings-record');
  const reply = await app.bridge.prefsGet().catch(() => null);
  if (reply?.ok && isLatest()) app.stores.settings.receive(reply.data, reply.managed);
}

export function changeSettings(app: App, changes: Preferences) {
  const isLatest = app.latest('settings-change');
  app.stores.settings.change(changes);
  app.clock.after(SAVE_DELAY_MS, () => isLatest() && void saveSettings(app));
}

/** Changes that could not be saved stay in the patch and go with the next save. */
export async function saveSettings(app: App) {
  const { settings } = app.stores;
  const { patch } = settings.get();
  if (Object.keys(patch).length === 0) return;
  const isLatest = app.latest('settings-record');
  const reply = await app.bridge.prefsSave(patch).catch(() => null);
  if (!reply?.ok) return app.toast(`Your settings couldn’t be saved. ${reply?.error ?? ''}`.trim());
  // After a newer request the patch is simply kept: sending it once more does no harm.
  if (isLatest()) settings.receive(reply.data, reply.managed, patch);
  if (reply.refused?.length) app.toast(SETTING_IS_LOCKED);
}
