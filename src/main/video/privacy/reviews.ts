// The door of the privacy review: it answers the page's requests, and gives each import a reviewer with a text reader
// of its own.

import type { SendEvent } from '../../gate/handle.ts';
import type { TextReader } from '../../text-reading/reader.ts';
import type { PrivacyReviewer, ReviewOrder } from '../import/reviewer.ts';
import { audit, type OpenReview } from './audit.ts';
import { type PrivacyRequestDeps, registerPrivacyRequests } from './requests.ts';

export interface PrivacyReviewsDeps extends Omit<PrivacyRequestDeps, 'openReview'> {
  send: SendEvent;
  makeReader(): TextReader;
}

export function createPrivacyReviews({ send, makeReader, ...requests }: PrivacyReviewsDeps) {
  // One slot for all imports: the page's requests reach the review that was shown last, or null
  // while none is shown.
  let open: OpenReview | null = null;
  registerPrivacyRequests({ ...requests, openReview: () => open });

  async function show(review: OpenReview, { awaitUser }: ReviewOrder): Promise<void> {
    const { id, state, material } = review;
    // Patches go to the page under the review's id until `finally` ends the subscription, which
    // also happens when `awaitUser` rejects.
    const stopSending = state.subscribe((patch) => send('video-import-review', { id, ...patch }));
    open = review;
    try {
      await awaitUser({
        counts: () => ({ frames: material.frames.length, rev: state.rev(), ...state.counts() }),
        subscribe: (changed) => state.subscribe(({ quiet = false }) => changed(quiet)),
      });
    } finally {
      stopSending();
      // Another import may have put its review here meanwhile; clearing without this check would
      // cut the page off from it.
      if (open === review) open = null;
    }
  }

  function forImport(): PrivacyReviewer {
    // Made at first use, so `warmUp` and `review` share one. After `close` it is null again, and a
    // later call makes a new one.
    let reader: TextReader | null = null;
    function ownReader(): TextReader {
      reader ??= makeReader();
      return reader;
    }
    async function close(): Promise<void> {
      reader?.close();
      reader = null;
    }
    return {
      warmUp(signal) {
        // Reads nothing, just to get the reader going. Being async, it turns a throw from
        // `makeReader` into a rejection, which the catch drops as well.
        const warm = async () => ownReader().read([], undefined, { signal });
        warm().catch(() => {});
      },
      // The reader holds most of a gigabyte, and writing does not need it.
      review: (order) =>
        audit(order, { reader: ownReader(), show: (review) => show(review, order), log: requests.log }).finally(close),
      close,
    };
  }

  return { forImport };
}
