// When the open library is brought down from the cloud, and the requests that follow and stop that.

import { type Cancel, systemClock } from '../../../shared/clock.ts';
import type { GuardedHandle, SendEvent } from '../../gate/handle.ts';
import { outsideOrgPin } from '../../gate/org-pin.ts';
import type { Storage } from '../storage.ts';
import { createLibraryDownloader, type DownloaderDeps } from './library-download.ts';
import { createMarkerDownloader, downloadLibraryIdentity } from './marker-download.ts';

/**
 * Counted from the latest change, because scheduleAfterChange drops the timer of the one before:
 * changes at 0 s, 4 s and 9 s lead to one download, at 19 s.
 */
const DOWNLOAD_AFTER_CHANGE_MS = 10_000;

export interface CloudDownloadsDeps extends Omit<DownloaderDeps, 'send' | 'onFinished'> {
  guardedHandle: GuardedHandle;
  send: SendEvent;
  storage: Pick<Storage, 'resolution'> & {
    identity: { current(): { state: string } };
    establishIdentity(reason: string): Promise<unknown>;
  };
  refreshIdIndex(): Promise<unknown>;
}

export function createCloudDownloads(deps: CloudDownloadsDeps) {
  const { guardedHandle, send, storage, clock = systemClock } = deps;
  const markerDownloader = createMarkerDownloader(deps);
  const downloader = createLibraryDownloader({
    ...deps,
    // These replacements must stay below the spread: deps.send takes a channel name first, while
    // the downloader calls its send with a status alone.
    send: (status) => send('library-download-progress', status),
    log: (line) => deps.log(`[download] ${line}`),
    onFinished: () => deps.refreshIdIndex().then(() => send('library-changed')),
  });
  let cancelTimer: Cancel | undefined;

  function download(repin: boolean) {
    // The location is read at each call, so a timer that fires after a switch works on the library
    // open by then. A default library gets skip, which stops a running job and publishes idle.
    const { root, isDefault } = storage.resolution();
    return outsideOrgPin(() => downloader.start(root, { skip: isDefault, repin }));
  }

  async function start() {
    const { root, isDefault } = storage.resolution();
    const lacksIdentity = !isDefault && storage.identity.current().state !== 'ready';
    // The identity comes first, so that it can be established before the long download begins. If
    // fetching it fails, that step is left out and the download still starts.
    if (lacksIdentity && (await downloadLibraryIdentity({ target: root })).ok) {
      await storage.establishIdentity('identity downloaded');
    }
    return download(true);
  }

  function scheduleAfterChange(): void {
    if (storage.resolution().isDefault) return;
    cancelTimer?.();
    cancelTimer = clock.after(DOWNLOAD_AFTER_CHANGE_MS, () => {
      // A download that the user stopped stays stopped until they, or another library, start it.
      if (downloader.status().state !== 'cancelled') download(false);
    });
  }

  guardedHandle('library-download-status', downloader.status);
  guardedHandle('library-download-start', start);
  guardedHandle('library-download-cancel', downloader.cancel);
  guardedHandle('library-marker-download-cancel', markerDownloader.cancel);

  return { markerDownloader, start, scheduleAfterChange };
}
