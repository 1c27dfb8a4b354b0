// What keeps the listing fresh, and everything that changes the library as it is listed: deleting, folders, moves
// and favorites. Each command tells its outcome once, in the main process's own words where it has any.

import { counted } from '../../shared/counted.ts';
import type { ProcessRow } from '../../shared/listing.ts';
import type { Failure } from '../../shared/reply.ts';
import type { MoveSubject } from '../rules/folders.ts';
import { IT_GOES_TO_BIN, THEY_GO_TO_BIN } from '../rules/recycle-bin.ts';
import { answerOf } from './answer-of.ts';
import type { App } from './app.ts';

const REFRESH_DELAY_MS = 1500;
const DELETED_AT_ONCE = 4;
/** More than these are deleted under a count. */
const FEW = 20;
const EXPORTS_STAY = 'Any exported copies stay where they are.';

/** Never rejects. What fails leaves the screen as it was. */
export async function refreshLibrary(app: App): Promise<void> {
  await Promise.all([refreshListing(app), refreshFavorites(app)]);
}

async function refreshListing({ stores: { library }, bridge }: App) {
  const ticket = library.listingStarted();
  const reply = await answerOf(bridge.libraryList(), 'Ostrel could not read your library.');
  if (reply.ok === false) library.listingFailed(reply.error, ticket);
  else library.showListing(reply, ticket);
}

async function refreshFavorites(app: App) {
  const isLatest = app.latest('favorites');
  const reply = await answerOf(app.bridge.favoritesList(), 'Failed to refresh favorites');
  if (reply.ok && isLatest()) app.stores.library.setFavorites(reply.favorites);
}

/** Listing a large library makes typing stutter, so behind the editor it waits until that is closed. */
export function refreshUnlessEditing(app: App): void {
  const { openSop, library } = app.stores;
  if (openSop.get().activeId === null) void refreshLibrary(app);
  else library.markStale();
}

/** One refresh, once the calls have stopped coming. */
export function scheduleLibraryRefresh(app: App): void {
  const isLatest = app.latest('library-refresh');
  app.clock.after(REFRESH_DELAY_MS, () => {
    if (isLatest()) refreshUnlessEditing(app);
  });
}

/** Forgets the library on screen, and whatever about it is still on its way. */
export function resetLibrary(app: App): void {
  app.latest('favorites');
  app.latest('library-refresh');
  app.stores.places.showPlace(null);
  app.latest('review');
  app.stores.review.forget();
  app.stores.reader.setHandback(null);
  app.stores.library.forget();
}

async function confirmDelete(app: App, title: string, description: string, confirmLabel = 'Delete') {
  return (await app.ask({ title, description, confirmLabel, danger: true })) === 'confirm';
}

interface DeleteHooks {
  /** After the user has agreed and before the file goes: the editor lets go of the SOP here. */
  beforeDelete?(): Promise<void> | void;
  onFailed?(): void;
  /** Tells it from another SOP on screen that may have the same title. */
  which?: string;
}

/** Whether the SOP is gone. */
export async function deleteSop(app: App, id: string, title: string, hooks: DeleteHooks = {}): Promise<boolean> {
  const question = `Delete "${title}"${hooks.which ? ` (${hooks.which})` : ''}? ${IT_GOES_TO_BIN} ${EXPORTS_STAY}`;
  if (!(await confirmDelete(app, 'Delete Document', question))) return false;

  const { library } = app.stores;
  library.hideDocs([id]);
  const letGoAndDelete = async () => {
    await hooks.beforeDelete?.();
    return app.bridge.documentDelete(id);
  };
  const reply = await answerOf(letGoAndDelete(), 'Failed to delete document');
  library.deletesEnded(reply.ok ? [id] : [], reply.ok ? [] : [id]);
  app.toast(reply.ok ? 'Document deleted' : reply.error);
  void refreshLibrary(app);
  if (!reply.ok) hooks.onFailed?.();
  return reply.ok;
}

/**
 * For work through a list, which must end when another library opens: a copy of this one has SOPs of the same ids,
 * and nobody decided on those.
 */
export function sameLibrary({ stores: { overlays } }: App): () => boolean {
  const { libraryChanges } = overlays.get();
  return () => {
    const now = overlays.get();
    // The main process has the other library open long before the change has ended here.
    return !now.changingLibrary && now.libraryChanges === libraryChanges;
  };
}

/** Answers with those that stay. A few at a time: on macOS and Windows each one starts a program of the system. */
async function deleteEach(app: App, ids: string[]): Promise<Set<string>> {
  const waiting = ids.values();
  const failed = new Set<string>();
  let done = 0;
  const isSame = sameLibrary(app);
  async function takeTurns() {
    for (const id of waiting) {
      const reply = isSame() ? await answerOf(app.bridge.documentDelete(id), 'Delete failed') : null;
      if (!reply?.ok) failed.add(id);
      if (++done < ids.length && ids.length > FEW) app.toast(`Deleting: ${done} of ${ids.length}`);
    }
  }
  await Promise.all(Array.from({ length: DELETED_AT_ONCE }, takeTurns));
  return failed;
}

/** False when the user backed out. */
export async function bulkDeleteSops(app: App, ids: string[]): Promise<boolean> {
  const n = ids.length;
  const question = `Delete ${counted(n, 'document')}? ${THEY_GO_TO_BIN} ${EXPORTS_STAY}`;
  if (!(await confirmDelete(app, `Delete ${counted(n, 'Document')}`, question, `Delete ${n}`))) return false;

  const { library } = app.stores;
  library.hideDocs(ids);
  const stayed = await deleteEach(app, ids);
  const { deleted = [], failed = [] } = Object.groupBy(ids, (id) => (stayed.has(id) ? 'failed' : 'deleted'));
  library.deletesEnded(deleted, failed);
  if (failed.length === 0) app.toast(`${counted(n, 'document')} deleted`);
  else if (deleted.length === 0) app.toast('Failed to delete the documents');
  else app.toast(`${deleted.length} of ${n} documents deleted`);
  void refreshLibrary(app);
  return true;
}

export type NamedFolder = { ok: true; rel: string } | Failure;

/** No toast: the refusal belongs under the field in which the name was typed. */
export async function createLibraryFolder(app: App, parentRel: string, name: string): Promise<NamedFolder> {
  const reply = await answerOf(app.bridge.folderCreate(parentRel, name), 'Could not create folder');
  if (reply.ok) await refreshLibrary(app);
  return reply;
}

export async function renameLibraryFolder(app: App, rel: string, newName: string): Promise<NamedFolder> {
  const reply = await answerOf(app.bridge.folderRename(rel, newName), 'Could not rename');
  if (reply.ok) await refreshLibrary(app);
  return reply;
}

async function tellAndRefresh(app: App, reply: { ok: true } | Failure, done: string) {
  app.toast(reply.ok ? done : reply.error);
  if (reply.ok) await refreshLibrary(app);
}

export async function deleteLibraryFolder(app: App, rel: string, name: string): Promise<void> {
  const question =
    `Delete the folder "${name}"? The folder must be empty — move or delete anything inside it first. ` +
    'Nothing inside a folder is ever deleted by this action.';
  if (!(await confirmDelete(app, 'Delete Folder', question))) return;
  await tellAndRefresh(app, await answerOf(app.bridge.folderDelete(rel), 'Could not delete folder'), 'Folder deleted');
}

function askToMove({ bridge }: App, subject: MoveSubject, destRel: string) {
  if (subject.kind === 'doc') return answerOf(bridge.docMove(subject.id, destRel), 'Could not move the document');
  if (subject.kind === 'folder') return answerOf(bridge.folderMove(subject.rel, destRel), 'Could not move the folder');
  return answerOf(
    bridge.processMove(subject.id, subject.slug, subject.parentRel, destRel),
    'Could not move the process',
  );
}

export async function moveToFolder(app: App, subject: MoveSubject, destRel: string, destLabel: string): Promise<void> {
  await tellAndRefresh(app, await askToMove(app, subject, destRel), `Moved to ${destLabel}`);
}

export async function deleteProcess(app: App, { id, slug, folder, title }: ProcessRow): Promise<void> {
  const question = `Delete "${title}"? ${IT_GOES_TO_BIN} The SOPs it links to are not affected.`;
  if (!(await confirmDelete(app, 'Delete Process', question))) return;
  const reply = await answerOf(app.bridge.processDelete(id, slug, folder), 'Failed to delete process');
  await tellAndRefresh(app, reply, 'Process deleted');
}

/** New SOPs are written into this folder from now on. */
export async function setSaveLocation(app: App, rel: string): Promise<void> {
  const isLatest = app.latest('save-location');
  const reply = await answerOf(app.bridge.folderSetActive(rel), 'Could not set the save location');
  if (!reply.ok && isLatest()) app.toast(reply.error);
}

export async function toggleFavorite(app: App, rel: string, isFavorite: boolean): Promise<void> {
  const isLatest = app.latest('favorites');
  const request = isFavorite ? app.bridge.favoritesRemove(rel) : app.bridge.favoritesAdd(rel);
  const reply = await answerOf(request, 'Could not update favorites');
  if (!reply.ok) app.toast(reply.error);
  // A list that was asked for meanwhile may have been read before this change was written.
  else if (!isLatest()) await refreshFavorites(app);
  else app.stores.library.setFavorites(reply.favorites);
}
