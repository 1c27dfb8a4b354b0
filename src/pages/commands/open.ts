// Opening an SOP: into the reader from a list, into the editor from a link, view-only from outside the library.

import type { LoadCancelled, LoadFailure } from '../../shared/requests/documents.ts';
import type { DocumentView } from '../../shared/sop-view.ts';
import { navOpen } from '../rules/nav-stack.ts';
import { openFailureMessage, syncingOpenMessage } from '../rules/open-answers.ts';
import { versionEditRight } from '../rules/rights.ts';
import type { App } from './app.ts';
import { beginMove, changeTop, dispatchNav, leavePlace, leavePlaceAfterAsking, navigateWithLeave } from './leave.ts';
import { refreshLibrary } from './library.ts';

const BEFORE_SWITCHING = 'You have unsaved changes. Save before switching documents, or discard them.';

export function selectSop(app: App, id: string): Promise<boolean> {
  return navigateWithLeave(app, (nav, closing) => navOpen(nav, id, closing));
}

/** Whoever may not edit it gets the reader. */
export async function openSop(app: App, id: string, { focusTitle = false } = {}): Promise<boolean> {
  // Already in the editor: nothing is left or reloaded, so unsaved changes stay and no question
  // comes.
  if (app.stores.openSop.get().activeId === id) return true;
  if (!(await leavePlaceAfterAsking(app, BEFORE_SWITCHING))) return false;
  // Begun once leaving is settled. The check it returns is asked again after the load, so that a
  // slow answer does not replace what the user has opened since.
  const isWanted = beginMove(app);
  const doc = await loadSop(app, id, isWanted);
  if (!doc || !isWanted()) return false;
  // The entry has to be on top first, because `enterEditor` changes whichever entry is there.
  dispatchNav(app, (nav) => navOpen(nav, id, { held: doc.held }));
  enterEditor(app, id, doc, { focusTitle });
  // True also for someone who got the reader, as the result of `enterEditor` is not passed on.
  return true;
}

export async function openSopFromPath(app: App, token: string): Promise<boolean> {
  if (!token || !(await leavePlace(app))) return false;
  const isWanted = beginMove(app);
  // A rejected call becomes a refusal of the usual shape, so one path below tells both.
  const reply = await app.bridge.documentOpenPath(token).catch((error: unknown) => {
    console.error('Failed to open SOP from path:', error);
    return { ok: false, error: 'Failed to open this SOP' } as const;
  });
  // A failure is told even when the user has moved on; a success that comes too late is dropped in
  // silence.
  if (!reply.ok) app.toast(reply.error || 'Could not open this SOP');
  if (!reply.ok || !isWanted()) return false;
  // The token takes the place of an id, here and in the record.
  dispatchNav(app, (nav) => navOpen(nav, token));
  app.stores.openSop.openRecord(token, reply, { isViewOnly: true });
  changeTop(app, { mode: 'edit' });
  app.stores.places.showScreen('sop');
  return true;
}

/** A fresh read for editing, never the reader's copy. Null after a failure, which has then been told. */
export async function loadSop(app: App, id: string, isWanted: () => boolean): Promise<DocumentView | null> {
  try {
    const reply = await app.bridge.documentLoad(id);
    // Handed back even if no longer wanted; the caller has to ask `isWanted` itself.
    if (reply.ok) return reply;
    // Without the id, a file that is still syncing is not remembered for opening, so it cannot
    // pull the user away later.
    tellLoadFailure(app, reply, isWanted() ? id : null);
  } catch (error) {
    console.error('Failed to load document:', error);
    app.toast('Failed to load document');
  } finally {
    // Runs after success and failure alike. The comparison keeps the mark of another SOP whose
    // download has begun meanwhile.
    if (app.stores.library.get().hydratingId === id) app.stores.library.setHydrating(null);
  }
  return null;
}

function tellLoadFailure(app: App, reply: LoadFailure | LoadCancelled, wantedId: string | null): void {
  if (reply.cancelled) return;
  // Comes before the check for `syncing`: a reply with both flags tells of the failed download and
  // sets nothing to open later.
  if (reply.hydrateFailed) {
    app.toast(reply.error || 'Couldn’t finish downloading this SOP. Try again.');
  } else if (!reply.syncing) {
    app.toast(openFailureMessage(reply));
  } else if (wantedId) {
    app.stores.reader.setOpenAfterDownload(wantedId);
    app.toast(syncingOpenMessage(reply));
  }
  // Either flag says something about the file that the listing may not show yet. Not awaited, so
  // the caller goes on at once.
  if (reply.hydrateFailed || reply.syncing) void refreshLibrary(app);
}

/** Turns the reader's top entry, which must be `id`, into the editor. False when the user may not edit this version. */
export function enterEditor(app: App, id: string, doc: DocumentView, { focusTitle = false } = {}): boolean {
  const { openSop, reader, places, library } = app.stores;
  if (!versionEditRight(library.get().rights, doc)) {
    changeTop(app, { mode: 'read' });
    return false;
  }
  // Not awaited, so the editor appears without delay. The promise goes into the marker instead,
  // and since a failure is swallowed here, waiting for it cannot throw.
  const begun = app.bridge.documentEditBegin(id).catch(() => {});
  reader.setHandback(null);
  openSop.openRecord(id, doc, { marker: { id, begun }, focusTitle });
  changeTop(app, { mode: 'edit', promoted: true, held: doc.held === true });
  places.showScreen('sop');
  return true;
}
