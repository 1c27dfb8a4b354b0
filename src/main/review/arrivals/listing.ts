// The cards of the held SOPs and changes. Only manifests and markers are read, never a whole package.

import path from 'node:path';
import type { Step, StoredManifest } from '../../../shared/manifest.ts';
import { fieldsOf, listOf, textOr } from '../../../shared/plain.ts';
import type { ArrivalItem, HeldFolder } from '../../../shared/requests/review.ts';
import { createLruCache } from '../../kit/lru-cache.ts';
import { shownText } from '../../kit/shown-text.ts';
import { sideBySide } from '../../kit/side-by-side.ts';
import { isValidDocId, stemOfPackage } from '../../packages/ids.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import { resolveStepFramePaths, stepImageSources } from '../../packages/step-image.ts';
import { type StatSignature, signatureChanged, statSignature } from '../../storage/cloud/package-integrity.ts';
import { hasSameContent } from '../../versions/commit/version-fields.ts';
import { heldChangeKind } from '../changes/change-record.ts';
import type { Area } from '../surroundings.ts';
import { resolveHeldFolder } from './held-folder.ts';
import { copyToken, heldCopyOf, isHoldable, isNamedRightly, isPackageName, lineageOfHeld } from './held-sops.ts';
import { MARKER_ENDINGS } from './marker-file.ts';
import { readFolder, readOwnerName, readWaiting } from './markers.ts';
import { type OwnerFolder, type OwnerKeys, ownerDirs } from './owner-folders.ts';

/**
 * Caps the step pictures on an item's card and, in the hall, the members of a process that can be
 * asked for a picture.
 */
export const THUMB_STEPS = 3;
/**
 * The overview is first cut to four times this, 2400 characters, so that collapsing the white
 * space never runs over a huge text; the second cut then gives at most 600.
 */
const SUMMARY_MAX = 600;
/**
 * How many packages of one folder are worked on together. The folders themselves are taken one
 * after another.
 */
const AT_ONCE = 4;

/** Where the library has this id, or null. */
export type LibraryPath = (id: string) => string | null;

/**
 * Reduces a manifest to what a card shows. Its values come from a file others can write, so each
 * goes through a helper such as `textOr`, `listOf` or `shownText` before use.
 */
export function heldSummary(manifest: StoredManifest) {
  const frames = resolveStepFramePaths(manifest);
  // `at` is taken before the section headers are dropped, because frames are looked up by the
  // position in the full list. For a header followed by a pictured step without an id, `stepCount`
  // is 1 and the thumb is `n:1`, not `n:0`.
  const steps = listOf(manifest.steps)
    .map((step, at) => ({ step: fieldsOf<Step>(step), at }))
    .filter(({ step }) => !step.is_section_header);
  const pictured = steps.filter(({ step, at }) => stepImageSources(step, frames[at] ?? '').length > 0);
  return {
    id: textOr(manifest.id),
    lineageId: shownText(lineageOfHeld(manifest)),
    title: shownText(manifest.title),
    stepCount: steps.length,
    thumbs: pictured.slice(0, THUMB_STEPS).map(({ step, at }) => shownText(step.id) || `n:${at}`),
    summary: textOr(manifest.overview)
      .slice(0, 4 * SUMMARY_MAX)
      .replace(/\s+/g, ' ')
      .trim()
      .slice(0, SUMMARY_MAX),
    createdAt: shownText(manifest.created_at) || null,
    updatedAt: shownText(manifest.updated_at) || null,
  };
}

/**
 * Null when the manifest is no change at all. A version names its parent, any other kind the SOP
 * it edits through `editOf`.
 */
function changeFacts(manifest: StoredManifest): Partial<ArrivalItem> | null {
  const kind = heldChangeKind(manifest);
  const version = shownText(manifest.version);
  if (kind !== 'version') return kind && { kind, editOf: textOr(manifest.edit_of), version };
  const parentVersionId = shownText(manifest.parent_version_id);
  return { kind, parentVersionId, version, ...(isValidDocId(manifest.restored_from) && { restore: true }) };
}

/** A kill or a sync client can leave a file behind that was approved. Approving a version gives it a new time. */
async function isAsApproved({ packages }: Area, held: SeenPackage, inLibrary: string): Promise<boolean> {
  // When the library's package cannot be read, the answer is false: the held one then stays
  // visible as a copy rather than vanishing unseen.
  const live = await packages.seePackage(inLibrary).catch(() => null);
  if (!live) return false;
  const isVersion = heldChangeKind(held.manifest) === 'version';
  // For a version, equal content is enough, since its time differs after approval. Anything else
  // must have kept the same `updated_at`.
  return live.manifest.updated_at === held.manifest.updated_at || (isVersion && hasSameContent(held, live));
}

type CardFacts = ReturnType<typeof heldSummary> & Partial<ArrivalItem> & { mtimeMs: number };

/** Null for a package that gets no card. */
function factsOf({ file, manifest, signature }: SeenPackage): CardFacts | null {
  // Either a change or a new SOP that may be held gets a card, and in both cases only under a file
  // name that fits its id.
  const change = changeFacts(manifest);
  if (!isNamedRightly(file, manifest) || !(change || isHoldable(manifest, manifest.id))) return null;
  return { ...heldSummary(manifest), ...change, mtimeMs: signature.mtimeMs };
}

/** What the packages said when they were last read. One whose time and size are unchanged costs one stat. */
type KnownCards = ReturnType<typeof createKnownCards>;

/**
 * Keyed by file path. The size of an entry is the length of its facts as JSON, so a package
 * without a card weighs 4, the length of `null`.
 */
export const createKnownCards = () =>
  createLruCache<string, { signature: StatSignature; facts: CardFacts | null }>({
    maxEntries: 5000,
    sizeOf: ({ facts }) => JSON.stringify(facts).length,
  });

async function readFacts({ packages }: Area, file: string, known: KnownCards): Promise<CardFacts | null> {
  const before = known.get(file);
  // The cache holds only what the package itself says. Whether the library has the id is asked
  // afresh in `cardFacts`, because that can change while the file does not.
  if (before && !signatureChanged(before.signature, await statSignature(file))) return before.facts;
  const seen = await packages.seePackage(file).catch(() => null);
  // A package that could not be read is not remembered, so the next list tries it again.
  if (!seen) return null;
  const facts = factsOf(seen);
  // Null facts are stored too, which spares reading a refused package each time. The signature is
  // the one that came with the manifest, not the earlier stat, so a file that changed in between
  // is not matched with old facts.
  known.set(file, { signature: seen.signature, facts });
  return facts;
}

/** The id is in the library already: it now names that SOP, and what the maker wrote since is a copy. */
async function copyOfApproved(area: Area, file: string, facts: CardFacts, inLibrary: string) {
  // The cached facts lack the manifest that the comparison needs, so the package is read once
  // more. Null drops the card: the library has this draft as it is.
  const seen = await area.packages.seePackage(file).catch(() => null);
  if (!seen || (await isAsApproved(area, seen, inLibrary))) return null;
  return asCopy(facts, { token: copyToken(stemOfPackage(file)), label: 'Copy' });
}

/**
 * The token replaces the id, so several copies of one SOP stay apart in the list; `docId` keeps
 * the id from the manifest.
 */
const asCopy = (facts: CardFacts, { token, label }: { token: string; label: string }): CardFacts => ({
  ...facts,
  id: token,
  docId: facts.id,
  copy: true,
  copyLabel: label,
});

async function cardFacts(area: Area, file: string, libraryPath: LibraryPath, known: KnownCards) {
  const facts = await readFacts(area, file, known);
  if (!facts) return null;
  const stem = stemOfPackage(file);
  // The file name decides first. A sync client's copy has a label of its own, and past this point
  // the stem equals the manifest's id, which makes it right to ask the library for the stem.
  const copy = heldCopyOf(stem, facts);
  if (copy) return asCopy(facts, copy);
  const inLibrary = libraryPath(stem);
  return inLibrary === null ? facts : copyOfApproved(area, file, facts, inLibrary);
}

async function listFolder(
  area: Area,
  { owner, dir }: OwnerFolder,
  libraryPath: LibraryPath,
  known: KnownCards,
): Promise<ArrivalItem[]> {
  const entries = await area.files.readdir(dir, { withFileTypes: true }).catch(() => []);
  // One listing of the folder tells which markers exist, so items without notes cost no failed
  // open.
  const names = new Set(entries.map(({ name }) => name));
  const madeBy = await readOwnerName(area, dir);
  // Holds promises, not results, so items worked on side by side that were made for the same
  // folder share one walk down the library.
  const folders = new Map<string | null, Promise<HeldFolder>>();

  async function folderOf(id: string): Promise<HeldFolder | undefined> {
    const recorded = names.has(id + MARKER_ENDINGS.folder) && (await readFolder(area, { dir, id }));
    if (!recorded) return undefined;
    if (!folders.has(recorded.folder)) folders.set(recorded.folder, resolveHeldFolder(area, recorded.folder));
    return folders.get(recorded.folder);
  }

  async function itemOf(name: string): Promise<ArrivalItem[]> {
    const facts = await cardFacts(area, path.join(dir, name), libraryPath, known);
    if (!facts) return [];
    // The waiting note belongs to this very card and is sought under its token if it is a copy.
    // The folder was recorded for the SOP, hence `docId` below, and a change gets none.
    const waiting = names.has(facts.id + MARKER_ENDINGS.waiting) && (await readWaiting(area, { dir, id: facts.id }));
    const folder = !facts.kind && (await folderOf(facts.docId ?? facts.id));
    return [{ ...facts, owner, madeBy, ...(waiting && { waiting }), ...(folder && { folder }) }];
  }

  // The entry's own type is tested, so a link or a folder with a package's name is passed over.
  const packages = entries.filter((entry) => entry.isFile() && isPackageName(entry.name));
  return (await sideBySide(packages, AT_ONCE, ({ name }) => itemOf(name))).flat();
}

/**
 * Compares the times as text. An item without one counts as the empty string and goes to the end.
 */
export const newestFirst = (a: { createdAt: string | null }, b: { createdAt: string | null }): number =>
  (b.createdAt ?? '').localeCompare(a.createdAt ?? '');

/** Throws when the library cannot be read: an unplugged drive must not look as if nothing waited. */
export async function listHeld(
  area: Area,
  keys: OwnerKeys,
  libraryPath: LibraryPath,
  known: KnownCards,
): Promise<ArrivalItem[]> {
  const byId = new Map<string, ArrivalItem>();
  for (const folder of await ownerDirs(area, keys)) {
    // If two owner folders hold the same id, the folder that comes first wins and the later item
    // is left out.
    for (const item of await listFolder(area, folder, libraryPath, known))
      if (!byId.has(item.id)) byId.set(item.id, item);
  }
  return [...byId.values()].sort(newestFirst);
}

/** Lineage → the item that stands for it in a group. Only a new SOP that the library lacks can be a member. */
export function membersByLineage(items: ArrivalItem[], libraryPath: LibraryPath): Map<string, string> {
  // `docId` falls back to `id` for items that are no copies. A copy of an SOP that the library has
  // is thus left out, though the library does not know its token.
  const fit = items.filter(({ kind, id, docId = id }) => !kind && libraryPath(docId) === null);
  // When two items share a lineage the later one in `items` wins, which is the older draft if the
  // list is sorted newest first.
  return new Map(fit.map(({ lineageId, id }) => [lineageId, id]));
}
