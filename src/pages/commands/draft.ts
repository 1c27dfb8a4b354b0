// Starting a new SOP: the panel, and the blank SOP that opens in the editor with its title in focus.

import { navOpen } from '../rules/nav-stack.ts';
import type { App } from './app.ts';
import { beginMove, dispatchNav, leavePlace, leavePlaceAfterAsking } from './leave.ts';
import { refreshLibrary } from './library.ts';
import { enterEditor, loadSop } from './open.ts';

const BEFORE_STARTING = 'You have unsaved changes. Save before starting a new SOP, or discard them.';
const NOT_CREATED = 'Could not create a blank SOP';

export async function startNewSop(app: App): Promise<boolean> {
  const left = await leavePlaceAfterAsking(app, BEFORE_STARTING);
  if (left) app.stores.places.openDraft({ mode: 'new' });
  return left;
}

export const cancelDraft = leavePlace;

/** True when the new SOP is open. After a failure the panel stays. */
export async function createBlankSop(app: App): Promise<boolean> {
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
  const doc = isWanted() ? await loadSop(app, id, isWanted) : null;
  const opens = doc !== null && isWanted();
  if (opens) {
    app.stores.places.closeDraft();
    app.stores.places.showScreen('library');
    app.stores.reader.setBlankDraft(id);
    dispatchNav(app, (nav) => navOpen(nav, id, { isNew: true, held }));
    if (!enterEditor(app, id, doc, { focusTitle: true }) && held) app.toast('Waiting in Review');
  } else {
    // Nobody has seen it, and it would stay behind as an empty "Untitled SOP".
    await app.bridge.documentDiscardBlank(id).catch(() => {});
  }
  void refreshLibrary(app);
  return opens;
}
