// The ways onto the process page, and from it into the reader and back.

import { counted } from '../../../shared/counted.ts';
import { errorMessage } from '../../../shared/errors.ts';
import { type ListingRow, rowsByLineage } from '../../../shared/listing.ts';
import { failure } from '../../../shared/reply.ts';
import type { CascadeSummary, ProcessOpenReply } from '../../../shared/requests/processes.ts';
import { navOpen, navStep } from '../../rules/nav-stack.ts';
import { beginProcessEdit } from '../../rules/process/process-edit.ts';
import { blankForm } from '../../rules/process/process-form.ts';
import { buildProcessNav, heldProcessRef, type ProcessRef } from '../../rules/process/process-nav.ts';
import { watchStore } from '../../state/store.ts';
import type { App } from '../app.ts';
import { leavePlace, navigateWithLeave, readerBack } from '../leave.ts';
import { refreshLibrary } from '../library.ts';

/**
 * A refused leave ends here, before the store is touched, so an edit under way survives. The new
 * edit is in the store before the screen is shown, and no ref is set, so loadProcess would have
 * nothing to read.
 */
export async function newProcess(app: App): Promise<void> {
  if (!(await leavePlace(app))) return;
  app.stores.process.reset({ edit: beginProcessEdit(blankForm(app.profile(), app.clock.now())) });
  app.stores.places.showScreen('process');
}

/**
 * Does not ask about leaving. The caller must have settled that: openProcess through leavePlace,
 * backFromReader through readerBack. The ref has to be in the store before loadProcess runs, which
 * reads it from there.
 */
function showProcess(app: App, { id, slug, folderRel, held }: ProcessRef, selection = 0): Promise<void> {
  app.stores.process.reset({ ref: { id, slug, folderRel, ...(held && { held }) }, selection });
  app.stores.places.showScreen('process');
  return loadProcess(app);
}

export async function openProcess(app: App, ref: ProcessRef, selection = 0): Promise<void> {
  if (await leavePlace(app)) await showProcess(app, ref, selection);
}

export const openHeldProcess = (app: App, id: string): Promise<void> => openProcess(app, heldProcessRef(id));

function cascadeSentence({ cancelled, hydrated, failed, unresolved }: CascadeSummary): string {
  // A count of zero gives false and is filtered out. With nothing downloaded, 2 failed and 1
  // unresolved the result is “2 couldn’t be downloaded · 1 still waiting on your cloud sync”. With
  // all three at zero it is empty, and loadProcess then shows no toast.
  const parts = [
    hydrated > 0 && `${counted(hydrated, 'SOP')} downloaded`,
    failed > 0 && `${failed} couldn’t be downloaded`,
    unresolved > 0 && `${unresolved} still waiting on your cloud sync`,
  ];
  return cancelled ? '' : parts.filter(Boolean).join(' · ');
}

/**
 * A held process is asked for among the arrivals, by id alone; one without an id goes the ordinary
 * way. A request that rejects is turned into a failed reply, so callers need only look at `ok`.
 */
function askFor({ bridge }: App, { id, slug, folderRel, held }: ProcessRef) {
  const request = held && id ? bridge.arrivalsProcessOpen(id) : bridge.processOpen(id, slug, folderRel);
  return request.catch((error: unknown): ProcessOpenReply => failure(errorMessage(error)));
}

/** Reads the page's process anew. After a failure, what was loaded before stays. */
export async function loadProcess(app: App): Promise<void> {
  const { process } = app.stores;
  // The visit is noted together with the ref, before anything is awaited, to tell later whether
  // the page is still the same one.
  const { ref, visit } = process.get();
  if (!ref) return;
  process.loadStarted();
  const reply = await askFor(app, ref);
  // The user has moved on, so neither the result nor an error nor a toast of the old page may
  // reach the new one.
  if (process.get().visit !== visit) return;
  if (!reply.ok) {
    const loadError =
      'cancelled' in reply && reply.cancelled ? 'Download cancelled.' : reply.error || 'Could not open this process.';
    return process.loadEnded({ loadError });
  }
  process.loadEnded({ loaded: reply });
  // The page is filled first. The toast and the new library listing come on top and do not hold it
  // up; the listing is read again only when at least one SOP was downloaded.
  const sentence = cascadeSentence(reply.cascade);
  if (sentence) app.toast(sentence);
  if (reply.cascade.hydrated > 0) void refreshLibrary(app);
}

/** Whoever works through a process must not go on reading an SOP that has been replaced or withdrawn meanwhile. */
export function followProcessMembers(app: App): void {
  const { library, process } = app.stores;
  let before = library.get().listing;

  // A quiet read: it never calls loadStarted, and a failed reply is dropped, so the page shows
  // neither loading nor an error. The reply is used only if the very same loaded object is still
  // there and no edit or load has begun meanwhile.
  async function readAgain(ref: ProcessRef) {
    const { loaded } = process.get();
    const reply = await askFor(app, ref);
    const now = process.get();
    if (reply.ok && now.loaded === loaded && !now.edit && !now.loading) process.loadEnded({ loaded: reply });
  }

  watchStore(
    library,
    ({ listing }) => listing,
    (listing) => {
      const earlier = before;
      // Moves on before the early return below, so each listing is compared with the one directly
      // before it. The first listing, or one that follows null, has nothing to be compared with
      // and causes no read.
      before = listing;
      const { ref, loaded, edit } = process.get();
      if (!ref || !loaded || edit || !earlier || !listing) return;
      const [was, is] = [rowsByLineage(earlier.tree), rowsByLineage(listing.tree)];
      /** What a new version changes is written into it a moment after it is there. */
      const stateOf = (row: ListingRow | undefined) => row && `${row.id} ${row.manifest_rev}`;
      // A row that went from revision 3 to 4 under the same id differs, and so does one that has
      // appeared or gone, since undefined never equals a text. A step whose lineage id is null
      // does not count.
      const hasChanged = (lineageId: string | null) =>
        lineageId && stateOf(was.get(lineageId)) !== stateOf(is.get(lineageId));
      // `some` stops at the first changed step, so one listing causes at most one read, however
      // many members changed.
      if (loaded.steps.some((step) => 'refLineageId' in step && hasChanged(step.refLineageId))) void readAgain(ref);
    },
  );
}

/**
 * The overlay goes at once, without waiting for the main process, and a cancel that fails is
 * ignored. The load itself ends in loadProcess, when the reply to the open arrives.
 */
export function cancelProcessDownload(app: App): void {
  const { download } = app.stores.process.get();
  if (download) app.bridge.processOpenCancel(download.token).catch(() => {});
  app.stores.process.setDownload(null);
}

export function followProcessDownloads(app: App): void {
  const { process } = app.stores;
  // The open of a page that has been left goes on, but nobody would take its overlay away.
  function show(download: { token: string; done: number; total: number }) {
    const { ref, loading } = process.get();
    // The token is the id, or the slug when there is no id. An event for another process, or one
    // that comes after the load has ended, would otherwise put up an overlay.
    if (loading && download.token === (ref?.id ?? ref?.slug)) process.setDownload(download);
  }
  // This event carries no counts, so the download starts as 0 of 0 until the first progress
  // arrives.
  app.bridge.onProcessHydrating(({ token }) => show({ token, done: 0, total: 0 }));
  app.bridge.onProcessCascadeProgress(show);
  app.bridge.onProcessHydrated(() => void refreshLibrary(app));
}

/** Into the reader, which then knows the SOPs before and after this one. */
export async function openProcessStep(app: App, index: number): Promise<void> {
  const { loaded } = app.stores.process.get();
  if (!loaded) return;
  const { process, slug, folder, steps } = loaded;
  // A loaded process without a slug is a held one, and the ref must say so for the way back to
  // load it from the arrivals again.
  const ref = slug === null ? heldProcessRef(process.id) : { id: process.id, slug, folderRel: folder };
  const context = buildProcessNav({ ...ref, title: process.title }, steps, index);
  // A step without a document, or an index outside the list, opens nothing.
  const id = context.steps[index]?.docId;
  if (id) await navigateWithLeave(app, (nav, closing) => navOpen(nav, id, closing), context);
}

/**
 * Moves within the process that the reader was opened from. The context is handed on with only its
 * index changed, so Back leads to the step reached last. Without a process, or at a step without a
 * document, nothing happens.
 */
export async function stepInProcess(app: App, index: number): Promise<void> {
  const { processNav } = app.stores.process.get();
  const id = processNav?.steps[index]?.docId;
  if (id) await navigateWithLeave(app, (nav, closing) => navStep(nav, id, closing), { ...processNav, index });
}

/** The reader's Back. An SOP that was opened from a process leads back to its step there. */
export async function backFromReader(app: App): Promise<void> {
  // Read before the await, so the way back is the one that held when Back was pressed, whatever
  // readerBack does to the store. When readerBack answers false, the process page is not shown.
  const { processNav } = app.stores.process.get();
  if ((await readerBack(app)) && processNav) await showProcess(app, processNav.process, processNav.index);
}
