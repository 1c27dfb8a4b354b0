// Starting a new SOP: the panel, and the blank SOP that opens in the editor with its title in focus.

import { hasStagedWork } from '../rules/capture/draft.ts';
import { navOpen } from '../rules/nav-stack.ts';
import type { App } from './app.ts';
import { closeDraft, stopCaptureSession } from './capture/ending.ts';
import { openDraft } from './capture/staging.ts';
import { beginMove, dispatchNav, leavePlaceAfterAsking } from './leave.ts';
import { refreshLibrary } from './library.ts';
import { enterEditor, loadSop } from './open.ts';
import { showArrivalsFor } from './review/hall.ts';

const BEFORE_STARTING = 'You have unsaved changes. Save before starting a new SOP, or discard them.';
const NOT_CREATED = 'Could not create a blank SOP';

export async function startNewSop(app: App): Promise<boolean> {
  // The place has to be settled before openDraft replaces what is on screen. False means that the
  // user stays, and the kept draft is then still set aside.
  if (!(await leavePlaceAfterAsking(app, BEFORE_STARTING))) return false;
  await openDraft(app);
  return true;
}

const LOSE_STAGED = {
  title: 'Start a blank SOP instead?',
  description: 'The uploads and notes that you added here will be lost. Screenshots are kept for your next new SOP.',
  confirmLabel: 'Start a blank SOP',
  danger: true,
};

/** True when the new SOP is open. After a failure the panel stays. */
export async function createBlankSop(app: App): Promise<boolean> {
  const { capture, places } = app.stores;
  const draft = places.get().aiProcess;
  if (draft && hasStagedWork(draft) && (await app.ask(LOSE_STAGED)) !== 'confirm') return false;
  // Looked at after the question, because a build may have begun while it was open. Nothing is
  // awaited between this check and the next line, so two calls cannot both get through.
  if (capture.get().processing) return false;
  capture.setProcessing(true);
  return openBlankSop(app).finally(() => capture.setProcessing(false));
}

async function openBlankSop(app: App): Promise<boolean> {
  // The user may go elsewhere during each wait below, so `isWanted` is asked again after the
  // waits.
  const isWanted = beginMove(app);
  const made = await app.bridge.documentCreateBlank(app.profile()).catch((error: unknown) => {
    console.error('Create blank SOP failed:', error);
    return { ok: false, error: NOT_CREATED } as const;
  });
  if (!made.ok) {
    app.toast(made.error || NOT_CREATED);
    return false;
  }

  const { id, held = false } = made;
  // Not loaded at all if the user has gone on by now. The second check, on the next line, covers
  // the time of the load itself.
  const doc = isWanted() ? await loadSop(app, id, isWanted) : null;
  const opens = doc !== null && isWanted();
  if (opens) {
    // The draft is closed only now that there is a document to show; a failure further up leaves
    // the panel and its contents alone.
    closeDraft(app);
    void stopCaptureSession(app);
    app.stores.places.showScreen('library');
    if (held) showArrivalsFor(app, id);
    else app.stores.reader.setBlankDraft(id);
    dispatchNav(app, (nav) => navOpen(nav, id, { isNew: true, held }));
    // The SOP exists even if the editor does not open. For a held one the toast tells where to
    // find it.
    if (!enterEditor(app, id, doc, { focusTitle: true }) && held) app.toast('Waiting in Review');
  } else {
    // Nobody has seen it, and it would stay behind as an empty "Untitled SOP".
    await (held ? app.bridge.arrivalsDiscard(id) : app.bridge.documentDiscardBlank(id)).catch(() => {});
  }
  // Not awaited, and run in both cases, since an SOP has been either added or taken away again.
  void refreshLibrary(app);
  return opens;
}
