// Opening a draft, and putting material into it.

import type { TypedTexts } from '../../../shared/capture.ts';
import {
  type AiProcessDraft,
  type AiProcessItem,
  isPictureFile,
  isUploadFile,
  NEW_DRAFT,
} from '../../rules/capture/draft.ts';
import { moveListItem, type StagedEntry } from '../../rules/capture/staged-order.ts';
import type { App } from '../app.ts';
import { preparePictures } from './draft-sources.ts';
import { releasePreviews } from './ending.ts';
import { ensureSession, takeSessionScreenshot } from './session.ts';

/**
 * Counts over every draft in the window, not per draft. Drafts can be joined, as when the library
 * changes, and their items must still have different ids.
 */
let itemsStaged = 0;

/**
 * The purpose follows the open draft, so the draft must be on screen before this is called. For an
 * edit, ensureSession takes up waiting screenshots only if they belong to the session that the
 * store knows.
 */
const startDraftCapture = (app: App) =>
  ensureSession(app, app.stores.places.get().aiProcess?.mode === 'resubmit' ? 'edit' : 'new');

/** What was kept for the next new SOP; else nothing yet. After a second click it is open already, and stays. */
function takeKeptDraft({ stores: { capture, places } }: App): AiProcessDraft {
  const { aiProcess } = places.get();
  if (aiProcess?.mode === 'new') return aiProcess;
  const { setAside } = capture.get();
  // Emptied as it is handed over, so that a draft is never both set aside and open: typedIn reads
  // both places and would keep its notes twice.
  capture.setDraftAside(null);
  return setAside ?? NEW_DRAFT;
}

/** Shows the draft, and has a session run for it. Whatever was open must have been left or settled. */
export async function openDraft(app: App, draft = takeKeptDraft(app)): Promise<void> {
  // Shown first, since startDraftCapture reads the mode from it. If no session starts, the draft
  // stays open and the user has seen a toast.
  app.stores.places.openDraft(draft);
  await startDraftCapture(app);
}

export async function draftScreenshot(app: App): Promise<void> {
  if (await startDraftCapture(app)) await takeSessionScreenshot(app);
}

/**
 * The anchor is the insert position at the moment of staging. Changing the position later moves
 * only what is staged from then on. Each call uses up an id: it1, it2 and so on.
 */
const stamp = ({ insertIdx }: AiProcessDraft) => ({ id: `it${++itemsStaged}`, anchor: insertIdx });

/** Files of other kinds are named in a toast and left out. */
export function acceptedUploads(app: App, files: readonly File[]): File[] {
  // One toast is enough: of several refused files, the first is named.
  const refused = files.find((file) => !isUploadFile(file));
  if (refused) app.toast(`Ostrel can’t make steps from “${refused.name}”.`);
  const accepted = files.filter(isUploadFile);
  // Not awaited, so the caller can stage the files at once while the pictures are still being
  // prepared.
  void preparePictures(app, accepted.filter(isPictureFile));
  return accepted;
}

export function addDraftFiles(app: App, files: readonly File[]): void {
  const accepted = acceptedUploads(app, files);
  app.stores.places.changeDraft((draft) => {
    const uploads = accepted.map((file): AiProcessItem => {
      const isImage = isPictureFile(file);
      // An object URL holds on to its file until it is revoked, which is why removeDraftItem
      // passes what it removes to releasePreviews.
      const previewUrl = isImage ? URL.createObjectURL(file) : null;
      return { ...stamp(draft), kind: 'upload', file, name: file.name || 'file', isImage, previewUrl };
    });
    return { items: [...draft.items, ...uploads] };
  });
}

export function addDraftNote(app: App): void {
  app.stores.places.changeDraft((draft) => ({ items: [...draft.items, { ...stamp(draft), kind: 'note', text: '' }] }));
}

/** The notes as they stood between screenshots. */
export function draftOfNotes(staged: TypedTexts['staged']): AiProcessDraft {
  const items: AiProcessItem[] = [];
  // The map also fills `items`. A note followed by a frame gives one item and two order entries,
  // the first with the id of that item; frames are only referred to, by their key.
  const order = staged.map((entry): StagedEntry => {
    if (typeof entry !== 'string') return { t: 'frame', k: entry.frame };
    const item = { ...stamp(NEW_DRAFT), kind: 'note', text: entry } as const;
    items.push(item);
    return { t: 'item', id: item.id };
  });
  return { ...NEW_DRAFT, items, order };
}

/**
 * An id that is gone, or that belongs to an upload, changes no text.
 */
export function setDraftNoteText(app: App, id: string, text: string): void {
  app.stores.places.changeDraft(({ items }) => ({
    items: items.map((item) => (item.id === id && item.kind === 'note' ? { ...item, text } : item)),
  }));
}

export function removeDraftItem(app: App, id: string): void {
  app.stores.places.changeDraft(({ items }) => {
    // Only the item that leaves is passed on, since the others still show their previews.
    releasePreviews({ items: items.filter((item) => item.id === id) });
    return { items: items.filter((item) => item.id !== id) };
  });
}

/**
 * Both numbers are places in `order`, which counts screenshots too, not places in `items`.
 */
export function moveDraftEntry(app: App, from: number, to: number): void {
  app.stores.places.changeDraft(({ order }) => ({ order: moveListItem(order, from, to) }));
}

/** `key` is that of a staged entry; null for the end. */
export function setDraftNewInsert(app: App, key: string | null): void {
  app.stores.places.changeDraft(() => ({ newInsertBefore: key }));
}

export function setDraftInsertIdx(app: App, insertIdx: number | null): void {
  app.stores.places.changeDraft(() => ({ insertIdx }));
}

export function toggleDraftDeletedStep(app: App, index: number): void {
  // The list is in the order of clicking, not sorted: with [2, 5], a click on 2 gives [5], and
  // another gives [5, 2].
  app.stores.places.changeDraft(({ deletedRefs }) => ({
    deletedRefs: deletedRefs.includes(index) ? deletedRefs.filter((other) => other !== index) : [...deletedRefs, index],
  }));
}
