// The one road for every request that may open another library: what is being edited is saved first,
// and afterwards nothing of the old library stays on screen.

import { hasStagedWork, NEW_DRAFT } from '../rules/capture/draft.ts';
import { EMPTY_NAV } from '../rules/nav-stack.ts';
import type { App } from './app.ts';
import { closeDraft, stopCaptureSession } from './capture/ending.ts';
import { beginMove, closeEditor, settleOpenSop } from './leave.ts';
import { refreshLibrary, resetLibrary } from './library.ts';
import { mayAbandonProcess } from './process/guard.ts';

const LONG_TOAST_MS = 9000;
const GATHERED_TEXT =
  'The SOP that you were adding to is in the other library. What you gathered can become a new SOP here.';

const activeRoot = ({ bridge }: App) =>
  bridge.storageGetLocation().then(
    ({ activeRoot }) => activeRoot,
    () => null,
  );

/** The SOP to which a draft adds is not in the new library. What was gathered for it can still become a new one. */
function freeDraft(app: App) {
  const { places, capture } = app.stores;
  const draft = places.get().aiProcess;
  if (draft?.mode !== 'resubmit') return;
  if (!hasStagedWork(draft) && capture.get().frames.length === 0) {
    closeDraft(app);
    void stopCaptureSession(app);
    return;
  }
  capture.forgetAnchors();
  // A new SOP that was kept for later joins it: there is room for one, and building that would drop the other.
  const { setAside, processing } = capture.get();
  const kept = (!processing && setAside) || NEW_DRAFT;
  if (!processing) capture.setDraftAside(null);
  places.changeDraft(({ items, order }) => ({
    ...NEW_DRAFT,
    items: [...kept.items, ...items.map((item) => ({ ...item, anchor: null }))],
    order: [...kept.order, ...order],
  }));
  app.toast(GATHERED_TEXT, LONG_TOAST_MS);
}

/** Nothing is finalised or discarded on the way out: those requests would reach the new library. */
async function showNewLibrary(app: App) {
  const { openSop, places, process, reader } = app.stores;
  beginMove(app);
  if (openSop.get().activeId !== null) closeEditor(app);
  reader.setNav(EMPTY_NAV);
  process.reset();
  freeDraft(app);
  // A new SOP that is being staged has no file yet, and goes into whichever library is open when it is built.
  if (!places.get().aiProcess) places.showScreen('library');
  resetLibrary(app);
  await refreshLibrary(app);
}

/** Null when the user stays with unsaved work; then nothing was asked. Rejects as `request` does. */
export async function changeLibrary<Answer>(app: App, request: () => Promise<Answer>): Promise<Answer | null> {
  const { overlays, openSop } = app.stores;
  if (!(await settleOpenSop(app)) || !(await mayAbandonProcess(app))) return null;
  // Only now: of two clicks during a slow save, the second has waited for the first.
  if (overlays.get().changingLibrary) return null;
  overlays.libraryChangeStarted();
  const endSettling = openSop.beginSettling();
  const before = await activeRoot(app);
  try {
    return await request();
  } finally {
    // The folder decides, not the reply: a switch stands even when a later step has failed.
    const switched = (await activeRoot(app)) !== before;
    endSettling();
    if (switched) await showNewLibrary(app);
    overlays.libraryChangeEnded();
  }
}
