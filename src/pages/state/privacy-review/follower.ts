// The page's copy of the review. Only patches change it; when one goes missing, the whole review is fetched again.

import type { AppBridge } from '../../../shared/bridge-objects.ts';
import { applyPatch, type ReviewPatch, type ReviewSnapshot } from '../../../shared/privacy-review.ts';
import type { OpenedReview } from '../../../shared/requests/video-privacy.ts';
import { createStore } from '../store.ts';

/**
 * Goes through the patches by rising `rev`. From rev 5, a patch of rev 4 or 5 is skipped as
 * already held. When `applyPatch` yields nothing, it stops there and gives back the state reached
 * so far.
 */
function applyQueuedPatches(from: ReviewSnapshot, patches: readonly ReviewPatch[]) {
  let state = from;
  for (const patch of patches.toSorted((a, b) => a.rev - b.rev)) {
    const next = patch.rev > state.rev ? applyPatch(state, patch) : state;
    if (!next) return { state, gap: true };
    state = next;
  }
  return { state, gap: false };
}

export function followPrivacyReview(bridge: Pick<AppBridge, 'videoImportPrivacyReview' | 'onVideoImportReview'>) {
  const { set, ...store } = createStore<{ loaded: OpenedReview | null; error: string }>({ loaded: null, error: '' });
  let queue: ReviewPatch[] = [];
  let isLoading = false;

  function catchUp({ id, review, state: known }: OpenedReview): void {
    // Patches that name another review are left out; one without an id counts as this review's.
    const { state, gap } = applyQueuedPatches(
      known,
      queue.filter((patch) => (patch.id ?? id) === id),
    );
    queue = [];
    set({ loaded: { id, review, state }, error: '' });
    // The state reached so far is shown while the whole review is fetched anew.
    if (gap) void open();
  }

  async function open(): Promise<void> {
    isLoading = true;
    const reply = await bridge.videoImportPrivacyReview().catch(() => null);
    isLoading = false;
    if (reply?.ok) catchUp(reply);
    else set({ error: reply?.error || 'The review could not be opened.' });
  }

  const close = bridge.onVideoImportReview((patch) => {
    const { loaded } = store.get();
    queue.push(patch);
    if (loaded && !isLoading) catchUp(loaded);
  });
  // Comes after the subscription, so that patches arriving during the load wait in `queue` until
  // `catchUp` applies them to the answer.
  void open();
  return { ...store, close };
}
