// Checking for a newer release, fetching it and restarting into it. The events tell how each step goes.

import { finiteOrNull, textOr } from '../../shared/plain.ts';
import { DID_NOT_WORK } from '../../shared/reply.ts';
import { type ReleaseChannel, releaseChannelOf, SET_BY_ORGANIZATION } from '../../shared/requests/updates.ts';
import { answerOf } from './answer-of.ts';
import type { App } from './app.ts';
import { holdsUnbuiltWork } from './capture/ending.ts';
import { keepTyped } from './capture/typed.ts';
import { leavePlace } from './leave.ts';
import { changeSettings, SETTING_IS_LOCKED, saveSettings } from './settings.ts';
import { runsOn } from './under-way.ts';

const LONG_TOAST_MS = 6000;

/**
 * Each event type puts the store into one state. A progress event without a usable percent counts
 * as 0, so the state has a number in every case.
 */
export function followUpdates({ bridge, stores: { update } }: App) {
  bridge.onUpdateEvent(({ type, ...event }) => {
    const version = textOr(event.version);
    if (type === 'update-checking') update.enter('checking');
    if (type === 'update-available') update.enter('available', { version });
    if (type === 'update-not-available') update.enter('not-available');
    if (type === 'update-download-progress') update.enter('downloading', { percent: finiteOrNull(event.percent) ?? 0 });
    if (type === 'update-downloaded') update.enter('downloaded', { version });
    if (type === 'update-error') update.enter('error', { message: textOr(event.message) });
  });
}

export async function checkForUpdates({ bridge, stores: { update } }: App) {
  update.enter('checking');
  const reply = await answerOf(bridge.checkForUpdates(), DID_NOT_WORK);
  // A good reply changes nothing here: `checking` stays until an event brings the result.
  if (!reply.ok) update.enter('error', { message: reply.error });
}

export async function downloadUpdate({ bridge, stores: { update }, toast }: App) {
  update.enter('downloading', { percent: 0 });
  const reply = await answerOf(bridge.downloadUpdate(), DID_NOT_WORK);
  if (reply.ok) return;
  update.enter('error', { message: reply.error });
  // The top bar's button only goes away.
  toast(reply.error);
}

/** The main process only knows that something would be lost. */
function whyNotNow(app: App): string | null {
  // The first reason that applies is the one told, so a build in progress comes before unbuilt
  // work, and that before an export, import or move.
  if (app.stores.capture.get().processing) return 'Your SOP is still being built. Restart once it’s ready.';
  if (holdsUnbuiltWork(app)) return 'Your new SOP isn’t built yet. Finish or discard it under New SOP, then restart.';
  return runsOn(app) ? 'An export or an import is still under way. Restart once it’s finished.' : null;
}

/** Whatever is open is saved and left first. */
export async function installUpdate(app: App) {
  // The order matters: the user can still refuse to leave the open place, which ends the attempt,
  // and typed text is kept before anything is judged as lost.
  app.stores.overlays.close();
  if (!(await leavePlace(app))) return;
  await keepTyped(app);
  const reason = whyNotNow(app);
  if (reason) return app.toast(reason, LONG_TOAST_MS);
  // Sends the waiting patch now, because the restart could come before the one-second save timer
  // fires.
  await saveSettings(app);
  const reply = await answerOf(app.bridge.installUpdate(), DID_NOT_WORK);
  if (!reply.ok) app.toast(reply.error);
}

export async function chooseReleaseChannel(app: App, releaseChannel: ReleaseChannel) {
  // Read before the change below overwrites it, since a refusal needs it to go back.
  const before = releaseChannelOf(app.stores.settings.get().prefs.releaseChannel);
  const isLatest = app.latest('release-channel');
  changeSettings(app, { releaseChannel });
  const reply = await answerOf(app.bridge.setUpdateChannel(releaseChannel), DID_NOT_WORK);
  // If a second choice follows while the first is still being answered, a late failure of the
  // first must not undo the second.
  if (reply.ok || !isLatest()) return;
  // Goes through the same patch, so the earlier value also replaces the refused one in what is
  // saved.
  changeSettings(app, { releaseChannel: before });
  app.toast(reply.error === SET_BY_ORGANIZATION ? SETTING_IS_LOCKED : reply.error);
}
