// From the page's first moment to a library on screen; the same road is taken again after every sign-in.

import { mayTakeOver, readAgreement, takeAuthCheck } from './account.ts';
import type { App } from './app.ts';
import { refreshLibrary } from './library.ts';
import { loadSettings } from './settings.ts';

const RETRY_MS = 3000;

/** A record that the main process pushes meanwhile is newer, and wins. */
async function loadCapabilities(app: App) {
  const isLatest = app.latest('capabilities');
  const capabilities = await app.bridge.libraryCapabilitiesGet().catch(() => null);
  if (isLatest()) app.stores.library.setCapabilities(capabilities);
}

/** Goes on trying until it succeeds, the user is signed out, or a newer attempt begins. */
async function connect(app: App, failureLabel: string) {
  const { session } = app.stores;
  const isLatest = app.latest('start');
  const check = await app.bridge.authCheck().catch(() => null);
  if (!isLatest()) return;
  // A check that fails says nothing about the account, and the main process still guards every request.
  if (!check) session.signedIn(null);
  else if (!(await mayTakeOver(app, check)) || !takeAuthCheck(app, check)) return session.endLoading(false);

  try {
    await app.bridge.apiHealth();
    await Promise.all([refreshLibrary(app), loadSettings(app), loadCapabilities(app)]);
    if (isLatest()) session.endLoading(true);
  } catch (error) {
    if (!isLatest()) return;
    console.error(failureLabel, error);
    session.endLoading(false);
    app.clock.after(RETRY_MS, () => isLatest() && void connect(app, failureLabel));
  }
}

/** The settings are read at once too: the gates already wear the user's theme. */
export async function appStartup(app: App) {
  await Promise.all([readAgreement(app), loadSettings(app), connect(app, 'Init failed:')]);
}

export function retryConnection(app: App): Promise<void> {
  app.stores.session.beginLoading();
  return connect(app, 'Init failed:');
}

/** After a sign-in, a new account, or a confirmed address. */
export function postSignInLoad(app: App): Promise<void> {
  app.stores.session.beginLoading();
  return connect(app, 'Post-auth load failed:');
}
