// Once for each synced library, the user is told to keep its folder on this computer. The main process knows when.

import type { App } from './app.ts';

/**
 * Listens to both stores, since the root counts as shown only once the licence is accepted and a
 * listing is there. Either change runs the same check.
 */
export function watchKeepDownloaded(app: App): void {
  const { session, library } = app.stores;
  const shownRoot = () => (session.get().eulaAccepted === true ? library.get().listing?.rootName : undefined);
  let askedFor: string | undefined;

  async function ask() {
    const rootName = shownRoot();
    if (rootName === askedFor) return;
    // Set before the first await, so store changes that come while the reply is under way find the
    // same root and return.
    askedFor = rootName;
    // Taken even when no root is shown: leaving a library then outdates a reply still on its way,
    // and `stillApplies` ties an open question to the same check.
    const isLatest = app.latest('keep-downloaded');
    const reply = rootName === undefined ? null : await app.bridge.libraryKeepDownloadedNote().catch(() => null);
    if (!reply?.show || !isLatest()) return;
    await app.ask({
      title: 'Keep this library downloaded',
      description: `In Finder, right-click the “${reply.folder}” folder and choose “Keep Downloaded” (or “Always keep on this device” in OneDrive). Then every SOP opens straight away, even offline, and other computers’ changes arrive in full.`,
      confirmLabel: 'OK',
      hideCancel: true,
      stillApplies: isLatest,
    });
  }

  for (const store of [session, library]) store.subscribe(() => void ask());
}
