// How the fake main process answers about its library: in memory, and only as thoroughly as the pages can tell.

import type { Reply } from '../../../src/shared/reply.ts';
import { failure } from '../../../src/shared/reply.ts';
import type { VersionHistory } from '../../../src/shared/requests/versions.ts';
import type { DocumentView, EditPayload, StepEdit } from '../../../src/shared/sop-view.ts';
import type { Handlers } from './fake-main.ts';
import { type FakeLibrary, fakeSop, fakeStep, listingOf, numbered } from './sample-library.ts';

/**
 * Folder and document requests work on the same `FakeLibrary`, so what one set of handlers changes
 * shows in the other's answers. Folders exist only as slash-separated paths, and each SOP names
 * its folder by such a path; moving a folder therefore means rewriting paths in several lists.
 * Saving replaces an SOP's record instead of changing it, and the edit snapshots depend on that.
 */
const NOT_FOUND = failure('Document not found');

/**
 * The root is the empty string, so a name placed there gets no leading slash.
 */
const join = (parent: string, name: string) => (parent ? `${parent}/${name}` : name);
/**
 * At the top level `lastIndexOf` gives -1, and adding 1 makes the slice start at 0: the whole path
 * is the name.
 */
const nameOf = (rel: string) => rel.slice(rel.lastIndexOf('/') + 1);
/**
 * "Laboratory/Calibration" gives "Laboratory"; a top-level folder gives the empty string, the
 * root.
 */
const parentOf = (rel: string) => rel.split('/').slice(0, -1).join('/');
/**
 * The slash added to both sides makes a folder lie within itself, yet keeps "Office 2" out of
 * "Office".
 */
const isWithin = (rel: string, folder: string) => `${rel}/`.startsWith(`${folder}/`);

export function folderHandlers(library: FakeLibrary): Handlers {
  const favorites = () => ({
    ok: true as const,
    favorites: library.favorites.map((rel) => ({ rel, name: nameOf(rel) })),
  });
  const taken = (rel: string) => failure(`A folder named “${nameOf(rel)}” is already there.`);

  // Renaming and moving are the same operation, a change of path prefix, so both handlers come
  // here.
  function moveFolder(from: string, to: string) {
    // Checked before anything changes, so a refusal leaves the library whole. Renaming a folder to
    // its present name is refused too.
    if (library.folders.includes(to)) return taken(to);
    // Swaps the prefix and keeps the rest: with "Laboratory" moved to "Office/Laboratory",
    // "Laboratory/Calibration" becomes "Office/Laboratory/Calibration". Paths outside `from` come
    // back unchanged.
    const moved = (rel: string) => (isWithin(rel, from) ? to + rel.slice(from.length) : rel);
    library.folders = library.folders.map(moved);
    library.favorites = library.favorites.map(moved);
    for (const sop of library.sops) sop.folder = moved(sop.folder);
    return { ok: true as const, rel: to };
  }

  return {
    'library-list': () => listingOf(library),
    'favorites-list': favorites,
    'favorites-add': ({ rel }) => {
      library.favorites.push(rel);
      return favorites();
    },
    'favorites-remove': ({ rel }) => {
      library.favorites = library.favorites.filter((other) => other !== rel);
      return favorites();
    },
    'folder-create': ({ parentRel, name }) => {
      const rel = join(parentRel, name);
      if (library.folders.includes(rel)) return taken(rel);
      library.folders.push(rel);
      return { ok: true, rel };
    },
    'folder-rename': ({ rel, newName }) => moveFolder(rel, join(parentOf(rel), newName)),
    'folder-move': ({ rel, destParentRel }) => moveFolder(rel, join(destParentRel, nameOf(rel))),
    'folder-delete': ({ rel }) => {
      // SOPs in subfolders count as well. Empty subfolders do not prevent the deletion and go with
      // their parent.
      const isInUse = library.sops.some((sop) => isWithin(sop.folder, rel));
      if (isInUse) return { ...failure('This folder isn’t empty.'), code: 'not-empty' };
      library.folders = library.folders.filter((other) => !isWithin(other, rel));
      return { ok: true };
    },
    'folder-set-active': ({ rel }) => {
      library.activeFolder = rel;
      return { ok: true, activeFolder: rel };
    },
    'doc-move': ({ slug, destRel }) => {
      const sop = library.sops.find(({ doc }) => doc.id === slug);
      if (!sop) return NOT_FOUND;
      sop.folder = destRel;
      return { ok: true, rel: destRel, slug };
    },
  };
}

/**
 * Builds a new record and leaves `doc` untouched. `date` is taken out of `meta` because it goes
 * into `created_at`, not into a field of its own.
 */
function edited(doc: DocumentView, { steps, meta: { date, ...meta } = {}, ...texts }: EditPayload): DocumentView {
  // Drops null and undefined, so those leave the old value standing, while an empty string still
  // overwrites it.
  const given = (record: object) => Object.fromEntries(Object.entries(record).filter(([, value]) => value != null));
  // A picture that has not changed is not sent again.
  const keptPicture = ({ id, image_data }: StepEdit) =>
    image_data === undefined && { image_data: doc.steps.find((step) => step.id === id)?.image_data ?? null };
  // For a step's picture, undefined keeps the old one, null ends as `fakeStep`'s default null, and
  // a new one wins because it is spread last. `created_at` moves to noon UTC only if the day
  // differs. `updated_at` is at least a millisecond past the old one, so two saves in the same
  // millisecond still differ.
  return {
    ...doc,
    ...given(texts),
    ...given(meta),
    created_at: date && !doc.created_at.startsWith(date) ? `${date}T12:00:00.000Z` : doc.created_at,
    steps: numbered(steps.map((step, index) => fakeStep({ ...keptPicture(step), ...given(step) }, index))),
    updated_at: new Date(Math.max(Date.now(), Date.parse(doc.updated_at) + 1)).toISOString(),
  };
}

/**
 * The record in a save reply carries no pictures; the library's own record keeps them.
 */
const storedRecord = (doc: DocumentView): DocumentView => ({
  ...doc,
  steps: doc.steps.map((step) => ({ ...step, image_data: null })),
});

/** The rail then shows the SOP as its own only version. */
export const NO_HISTORY = {
  ok: true,
  lineageId: null,
  tipId: null,
  altVersionExists: false,
  skippedSyncing: 0,
  dropped: 0,
  versions: [],
  isMerged: false,
  mergeDepth: 0,
  nextUnmergeTitle: '',
} satisfies Reply<VersionHistory>;

export function documentHandlers(library: FakeLibrary): Handlers {
  // Holds the records themselves, not copies. That is enough because a save puts a new record in
  // place of the old.
  const snapshots = new Map<string, DocumentView>();
  const find = (id: string) => library.sops.find(({ doc }) => doc.id === id);
  // Never goes down, so the id of a discarded blank is not given out again.
  let blanks = 0;

  function remove(id: string) {
    library.sops = library.sops.filter(({ doc }) => doc.id !== id);
  }

  return {
    'document-load': (id) => find(id)?.doc ?? NOT_FOUND,
    'lineage-history': (id) => ({ ...NO_HISTORY, lineageId: find(id)?.doc.lineage_id ?? null }),
    'document-load-cancel': () => ({ ok: true }),
    'document-open-path': (token) => ({ ...fakeSop(token, 'An SOP from outside the library').doc, viewOnly: true }),
    'document-save': ({ slug, data }) => {
      const sop = find(slug);
      if (!sop) return NOT_FOUND;
      sop.doc = edited(sop.doc, data);
      return {
        ok: true,
        id: slug,
        step_count: data.steps.length,
        savedUpdatedAt: sop.doc.updated_at,
        record: storedRecord(sop.doc),
      };
    },
    'document-delete': (id) => {
      remove(id);
      return { ok: true };
    },
    'document-edit-begin': ({ slug }) => {
      const sop = find(slug);
      // Beginning again replaces an earlier snapshot with the present record.
      if (sop) snapshots.set(slug, sop.doc);
      return sop ? { ok: true } : { ok: false, reason: 'no-file' };
    },
    'document-edit-end': ({ slug }) => {
      snapshots.delete(slug);
      return { ok: true };
    },
    'document-edit-cancel': ({ slug, check }) => {
      const [sop, snapshot] = [find(slug), snapshots.get(slug)];
      // A missing SOP is reported as gone, even if its snapshot is missing too.
      if (!sop || !snapshot) return { ok: false, reason: sop ? 'no-snapshot' : 'gone' };
      // Compares identity, not content: any save since the snapshot counts as a change, even one
      // that altered no text.
      const changed = sop.doc !== snapshot;
      // With `check` the page only asks whether there is something to undo, so nothing is
      // restored.
      if (check || !changed) return { ok: true, changed };
      sop.doc = snapshot;
      return { ok: true, changed, restored: true };
    },
    'document-create-blank': ({ author = '', department = '' }) => {
      const [id, title, folder] = [`blank-${++blanks}`, 'Untitled SOP', library.activeFolder];
      library.sops.push(fakeSop(id, title, { author, department, folder, steps: [], version_pending: true }));
      return { ok: true, id, slug: id, title, folder };
    },
    'document-discard-blank': (id) => {
      // A blank that has gained a step is kept. An unknown id has no steps to find, so it is
      // answered as discarded.
      if (find(id)?.doc.steps.length) return { ok: false, kept: true };
      remove(id);
      return { ok: true, discarded: true };
    },
  };
}
