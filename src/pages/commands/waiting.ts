// What has to wait while a build holds the page, and giving up the wait for an SOP that is still in the cloud.

import { untilStore } from '../state/store.ts';
import type { App } from './app.ts';
import { beginMove, readerBack } from './leave.ts';

/** Those who wait go on in the order in which they came. */
export const whenBuildLetsGo = (app: App): Promise<void> =>
  untilStore(app.stores.overlays, ({ build }) => build === 'hidden');

export function cancelSopDownload(app: App) {
  const { library, openSop, reader } = app.stores;
  const { hydratingId } = library.get();
  if (hydratingId === null) return;
  library.setHydrating(null);
  // A reader that has nothing to show yet goes back, and cancels the download as it does.
  const isShown = openSop.get().activeId !== null || reader.get().shownId === hydratingId;
  if (app.stillOpen(hydratingId) && !isShown) return void readerBack(app);
  beginMove(app);
  app.bridge.documentLoadCancel(hydratingId).catch(() => {});
}
