// Finds the versions of a lineage on the disk: the visible package, its archive, and its other visible files.
// Reading never fails and never downloads; what cannot be used is counted.

import path from 'node:path';
import { errorCode } from '../../../shared/errors.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { isOneOf } from '../../../shared/plain.ts';
import { BUSY_CODES } from '../../kit/busy-retry.ts';
import { confinedRealFile, type FileTest, isLexicallyUnder, realPathOrNull } from '../../kit/path-confine.ts';
import { sideBySide } from '../../kit/side-by-side.ts';
import { FILES_AT_ONCE, filesIn } from '../../library/listing/library-walk.ts';
import { isoTime } from '../../library/listing/sop-rows.ts';
import { docIdOrNull, isValidDocId, stemOfPackage } from '../../packages/ids.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import { readdirEntries } from '../../storage/cloud/cloud-entries.ts';
import { type CloudOptions, detectPackageState, placeholderReason } from '../../storage/cloud/sync-state.ts';
import { nameBehindStub, OSTREL_EXT } from '../../storage/library-names.ts';
import {
  isInsideVersionArchive,
  versionsLineageSourceDirs,
  versionsSegments,
  versionsSourceDirs,
} from '../../storage/library-store.ts';
import { manifestOrNull, refuse, type Store, type Tip } from '../store.ts';
import { type LineageNode, nodeOf, placeholderNode } from './nodes.ts';

export interface Lineage {
  /** The tip, the archive, then the other visible files. */
  nodes: LineageNode[];
  lineageId: string | null;
  tipId: string | null;
  skippedSyncing: number;
  dropped: number;
  /** An archive folder or a file in it could not be read just now, so versions may be missing here. */
  unlisted: boolean;
}

export type Siblings = readonly { path: string }[];

type ArchivedFile = { abs: string; stem: string; onlyStub?: true } & CloudOptions;

export const UNLISTED = refuse(
  'unlisted',
  'The version history could not be read, so nothing was changed. Try again in a moment.',
);

/** Where a version is put when it is archived. Both ids have been tested. */
export const slotOf = ({ root }: Store, lineageId: string, versionId: string): string =>
  path.join(realPathOrNull(root) ?? root, ...versionsSegments(lineageId, versionId + OSTREL_EXT));

export const isArchived = ({ root }: Store, file: string): boolean =>
  [root, realPathOrNull(root) ?? root].some((spelling) => isInsideVersionArchive(spelling, file));

/** Where an archived version lay in an earlier release; null for one that is there still, or visible. */
export function originalOf({ root }: Store, file: string): string | null {
  const [now, before] = versionsSourceDirs(realPathOrNull(root) ?? root);
  return now && before && isLexicallyUnder(file, now) ? path.join(before, path.relative(now, file)) : null;
}

function resolveVersionPath(where: {
  root: string;
  lineageId: unknown;
  versionId: unknown;
  tipPath?: string;
  tipId?: unknown;
}): FileTest | { ok: false; reason: 'invalid' } {
  const { root, lineageId, versionId, tipPath, tipId } = where;
  if (!isValidDocId(versionId)) return { ok: false, reason: 'invalid' };
  if (tipPath !== undefined && versionId === tipId) return { ok: true, reason: 'ready', safePath: tipPath };
  if (!isValidDocId(lineageId)) return { ok: false, reason: 'invalid' };
  for (const folder of versionsLineageSourceDirs(root, lineageId)) {
    const found = confinedRealFile(path.join(folder, versionId + OSTREL_EXT), root);
    if (found.ok || found.reason !== 'missing') return found;
  }
  return { ok: false, reason: 'missing' };
}

/** The archived file of one of the tip's earlier versions. */
export function archivedFileOf({ root }: Store, tipManifest: StoredManifest, versionId: unknown): string | null {
  const found = resolveVersionPath({ root, lineageId: tipManifest.lineage_id, versionId });
  return found.ok && versionId !== tipManifest.id ? found.safePath : null;
}

/** Null for a folder that is there and cannot be listed. */
async function listArchive({ files }: Store, abs: string): Promise<ArchivedFile[] | null> {
  try {
    const entries = await readdirEntries(abs, { readdir: (folder) => files.readdir(folder, { withFileTypes: true }) });
    const present = filesIn({ abs, rel: '', entries }, OSTREL_EXT);
    const behindStubs = entries
      .flatMap(({ name }) => nameBehindStub(name) ?? [])
      .filter((name) => name.endsWith(OSTREL_EXT) && !entries.some((entry) => entry.name === name))
      .map((name) => ({ abs: path.join(abs, name), stem: stemOfPackage(name), onlyStub: true as const }));
    return [...present, ...behindStubs];
  } catch (error) {
    return isOneOf(['ENOENT', 'ENOTDIR'], errorCode(error)) ? [] : null;
  }
}

/** These say nothing about the file itself. What is damaged, or gone by now, stays so. */
function unlessNotNow(error: unknown): null {
  if (isOneOf([...BUSY_CODES, 'EAGAIN', 'EIO', 'EMFILE', 'ENFILE', 'ETIMEDOUT'], errorCode(error))) throw error;
  return null;
}

/** A file counts only under its version's own name: no request could find it under another. Fails when it cannot be told. */
async function readArchived(store: Store, file: ArchivedFile, lineageId: string): Promise<LineageNode | null> {
  const { abs, stem } = file;
  if (file.onlyStub) return placeholderNode(stem, abs);
  const found = await store.files.lstat(abs).catch(unlessNotNow);
  if (!found?.isFile()) return null;
  const inCloud = placeholderNode(stem, abs, isoTime(found.mtimeMs));
  if (await placeholderReason(abs, found, file)) return inCloud;
  const manifest = await store.packages.readManifest(abs).catch(unlessNotNow);
  if (!manifest) return (await detectPackageState(abs, file)).syncing ? inCloud : null;
  const belongs = manifest.lineage_id === lineageId && isValidDocId(manifest.id) && manifest.id === stem;
  return belongs ? nodeOf(manifest, { path: abs, isTip: false, archived: true }) : null;
}

async function addArchive(store: Store, lineage: Lineage, lineageId: string): Promise<void> {
  for (const folder of versionsLineageSourceDirs(store.root, lineageId)) {
    const real = realPathOrNull(folder) ?? folder;
    const listed = await listArchive(store, real);
    lineage.unlisted ||= listed === null;
    if (!isLexicallyUnder(real, realPathOrNull(store.root) ?? store.root)) {
      lineage.dropped += listed?.length ?? 0;
      continue;
    }
    const read = (file: ArchivedFile) =>
      readArchived(store, file, lineageId).catch(() => {
        lineage.unlisted = true;
        return null;
      });
    for (const node of await sideBySide(listed ?? [], FILES_AT_ONCE, read)) {
      const isNew = node !== null && isValidDocId(node.id) && !lineage.nodes.some(({ id }) => id === node.id);
      if (isNew) lineage.nodes.push(node);
      if (node?.syncing) lineage.skippedSyncing++;
      else if (!isNew) lineage.dropped++;
    }
  }
}

/** The file's real path, when it lies in the library and on this disk. */
async function placeOf({ root }: Store, file: string): Promise<string | null> {
  const found = confinedRealFile(file, root);
  return found.ok && (await detectPackageState(found.safePath)).materialized ? found.safePath : null;
}

const isVersionOf = (lineageId: unknown, { id, lineage_id }: StoredManifest): boolean =>
  isValidDocId(id) && lineage_id === lineageId;

/** A visible package of the lineage that lies in the library and on this disk. */
export async function readSibling(store: Store, file: string, lineageId: unknown): Promise<LineageNode | null> {
  const place = await placeOf(store, file);
  const manifest = place && (await manifestOrNull(store, place));
  return place && manifest && isVersionOf(lineageId, manifest)
    ? nodeOf(manifest, { path: place, isTip: false, archived: false })
    : null;
}

/** The same, for work on the whole package. */
async function seeSibling(store: Store, file: string, lineageId: unknown): Promise<SeenPackage | null> {
  const seen = (await placeOf(store, file)) && (await store.packages.seePackage(file).catch(() => null));
  return seen && isVersionOf(lineageId, seen.manifest) ? seen : null;
}

export const isSameFile = (a: string, b: string): boolean =>
  a === b || (realPathOrNull(a) ?? a) === (realPathOrNull(b) ?? b);

export async function seeVisible(store: Store, lineageId: unknown, siblings: Siblings): Promise<SeenPackage[]> {
  const visible: SeenPackage[] = [];
  for (const { path: file } of siblings) {
    const seen = await seeSibling(store, file, lineageId);
    if (seen) visible.push(seen);
  }
  return visible;
}

export function seeOthers(store: Store, seen: SeenPackage, siblings: Siblings): Promise<SeenPackage[]> {
  const others = siblings.filter(({ path: file }) => !isSameFile(file, seen.file));
  return seeVisible(store, seen.manifest.lineage_id, others);
}

/**
 * Of two files of one version the archived one counts once another version was made from it: the visible one is a copy
 * then, and may say what the version said before.
 */
async function addSiblings(store: Store, lineage: Lineage, files: string[]): Promise<void> {
  const { nodes, lineageId } = lineage;
  const twins: LineageNode[] = [];
  for (const file of files) {
    const node = await readSibling(store, file, lineageId);
    const isNew = node !== null && !nodes.some(({ id }) => id === node.id);
    if (isNew) nodes.push(node);
    else lineage.dropped++;
    if (node && !isNew) twins.push(node);
  }
  for (const twin of twins) {
    const at = nodes.findIndex(({ id }) => id === twin.id);
    const hasNext = nodes.some(({ parent_version_id }) => parent_version_id === twin.id);
    if (nodes[at]?.archived && (nodes[at].syncing || !hasNext)) nodes[at] = twin;
  }
}

export async function readLineageVersions(
  store: Store,
  { tipPath, tipManifest }: Tip,
  siblings: Siblings = [],
): Promise<Lineage> {
  const [lineageId, tipId] = [docIdOrNull(tipManifest.lineage_id), docIdOrNull(tipManifest.id)];
  const nodes = tipId === null ? [] : [nodeOf(tipManifest, { path: tipPath, isTip: true, archived: false })];
  const lineage: Lineage = { nodes, lineageId, tipId, skippedSyncing: 0, dropped: 0, unlisted: false };
  if (lineageId !== null) await addArchive(store, lineage, lineageId);
  const others = siblings.map(({ path: file }) => file).filter((file) => !isSameFile(file, tipPath));
  await addSiblings(store, lineage, others);
  return lineage;
}
