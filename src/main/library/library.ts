// The library folder as folders, SOPs and processes: its listing, the index from ids to files, and the
// requests that arrange it.

import path from 'node:path';
import type { Clock } from '../../shared/clock.ts';
import { codedError, errorCode, errorMessage } from '../../shared/errors.ts';
import { allDocs, type Drift, type LibraryListing, type ProposalSummary } from '../../shared/listing.ts';
import { createQueue } from '../../shared/queue.ts';
import { failure } from '../../shared/reply.ts';
import type { GuardedHandle } from '../gate/handle.ts';
import type { Files } from '../kit/files.ts';
import type { LogLine } from '../kit/log-file.ts';
import { isLexicallyUnder } from '../kit/path-confine.ts';
import { sideBySide } from '../kit/side-by-side.ts';
import { stemOfPackage } from '../packages/ids.ts';
import type { Packages } from '../packages/packages.ts';
import { readdirEntries } from '../storage/cloud/cloud-entries.ts';
import { FOLDER_GONE } from '../storage/storage-root.ts';
import { findCopyPath, findPackagePath } from './find-package.ts';
import { createActiveFolder } from './folders/active-folder.ts';
import { type DocumentAccess, registerFolderRequests } from './folders/folder-requests.ts';
import { createFolders } from './folders/folders.ts';
import { createIdIndex } from './id-index.ts';
import { keepDownloadedNote } from './keep-downloaded-note.ts';
import { createLister } from './listing/library-listing.ts';
import { FILES_AT_ONCE, isRead, probePackages, walkFolders } from './listing/library-walk.ts';
import { type Member, pickMain } from './listing/lineage-roles.ts';
import { createPackageProbe } from './listing/package-probe.ts';

export interface LibraryOptions extends DocumentAccess {
  guardedHandle: GuardedHandle;
  packages: Pick<Packages, 'readManifest' | 'stampManifest'>;
  root: () => string;
  isDefaultRoot: () => boolean;
  userDataDir: string;
  log: LogLine;
  startupLog: LogLine;

  /** Hears of each folder or file that was renamed or moved from here. Must not throw. */
  onMoved?: (from: string, to: string) => void;
  driftOf?: (lineageId: string) => Drift | null;
  /** By lineage, oldest first; empty for a user who may not propose. */
  waitingProposals?: () => Promise<Map<string, ProposalSummary[]>>;

  platform?: NodeJS.Platform;
  files?: Files;
  clock?: Clock;
}

export type Library = ReturnType<typeof createLibrary>;

const DEFAULT_ROOT_NAME = 'All SOPs';
const NOT_LISTED = 'The library couldn’t be read. Try again in a moment.';

export function createLibrary(options: LibraryOptions) {
  const { guardedHandle, packages, root, isDefaultRoot, userDataDir, log, startupLog } = options;
  const { platform = process.platform } = options;

  let withoutLineage: string[] = [];
  const probe = createPackageProbe(packages.readManifest, platform);
  const index = createIdIndex({ root, readPackages, readPackage, log: startupLog });
  const lister = createLister({ probe, pathOfId: index.pathOf, log, platform });
  const folders = createFolders({
    root,
    log,
    files: options.files,
    onMoved(from, to) {
      index.moved(from, to);
      activeFolder.moved(from, to);
      options.onMoved?.(from, to);
    },
  });
  const activeFolder = createActiveFolder(root, folders.existing);

  const inTurn = createQueue();

  async function readPackages(folder: string): Promise<Member[]> {
    const found = await probePackages(await walkFolders(folder), probe);
    withoutLineage = found.flatMap((one) => (isRead(one) && one.facts.id && one.facts.lineage_id ? [] : one.abs));
    return found.filter(isRead);
  }

  async function readPackage(abs: string): Promise<Member | null> {
    const { facts } = await probe(abs);
    const folder = path.relative(root(), path.dirname(abs)).split(path.sep).join('/');
    return typeof facts === 'object' && facts.id ? { abs, folder, stem: stemOfPackage(abs), facts } : null;
  }

  const readEach = async (files: Iterable<string>): Promise<Member[]> =>
    (await Promise.all([...files].map(readPackage))).filter((member) => member !== null);

  async function list(): Promise<LibraryListing> {
    const { departments, tree } = await lister.getLibrary(root());
    // The walk passes over what it cannot read, but an unplugged drive must not look like an empty library.
    await readdirEntries(root()).catch((error: unknown) => {
      throw codedError('ELIBRARYGONE', FOLDER_GONE, error);
    });
    const proposals = await options.waitingProposals?.().catch(() => undefined);
    const idConflicts = new Set(index.duplicates().map(({ id }) => id));
    for (const row of allDocs(tree)) {
      if (idConflicts.has(row.docId ?? row.id) && !row.copy && !row.copies) row.idConflict = true;
      if (!row.lineage_id) continue;
      row.drift = options.driftOf?.(row.lineage_id) ?? null;
      const waiting = proposals?.get(row.lineage_id) ?? [];
      row.proposals = waiting.map((proposal) => ({ ...proposal, stale: proposal.parent_version_id !== row.id }));
    }
    return {
      departments,
      tree,
      activeFolder: (await inTurn(activeFolder.current)).rel,
      rootName: isDefaultRoot() ? DEFAULT_ROOT_NAME : path.basename(root()),
      idConflicts: [...idConflicts],
    };
  }

  /** What the listing would call this package among its lineage's files; null when it cannot be read. */
  async function listedRoleOf(file: string, siblingPaths: readonly string[]): Promise<'main' | 'copy' | null> {
    const paths = new Set([file, ...siblingPaths].map((given) => path.resolve(given)));
    if (paths.size === 1) return 'main';
    const members = await readEach(paths);
    const own = members.find(({ abs }) => abs === path.resolve(file));
    if (!own) return null;
    return own === pickMain(members, index.pathOf) ? 'main' : 'copy';
  }

  /** The lineage's listed files right now, and whether a file that is not on this disk could be one more. */
  async function lineageFiles(lineageId: string) {
    const sops = await lister.listedSops(root());
    const own = sops.filter(({ row }) => row.lineage_id === lineageId);
    const mayBelong = (file: string) => (index.lastKnownLineageAt(file) ?? lineageId) === lineageId;
    return {
      rows: own.map(({ row, found }) => ({ abs: found.abs, copy: row.copy ?? false })),
      maybeSyncing: sops.some(({ row, found }) => row.syncing && mayBelong(found.abs)),
    };
  }

  /**
   * A move must not make a copy pass for the SOP: where it would, the SOP notes where it lies. All others stay as they
   * are, for one that holds many pictures takes long to write. Downloads nothing.
   */
  async function notePlaces(moved: string): Promise<void> {
    await sideBySide([...index.currents()], FILES_AT_ONCE, async ([lineageId, { path: pkg }]) => {
      const files = index.pathsOfLineage(lineageId);
      if (files.length < 2 || !files.some((file) => isLexicallyUnder(file, moved))) return;
      const members = await readEach(files);
      if (!members.some(({ abs }) => abs === pkg) || pickMain(members, () => null)?.abs === pkg) return;
      await options
        .underLineageLock(lineageId, () => packages.stampManifest(pkg, () => ({})))
        .catch((error: unknown) => log(`[library] an SOP could not note its place: ${errorMessage(error)}`));
    });
  }

  registerFolderRequests({
    ...options,
    folders,
    activeFolder,
    lineageAt: index.lastKnownLineageAt,
    inTurn,
    notePlaces,
  });
  guardedHandle('library-list', () =>
    list().catch((error: unknown) => {
      log(`[library-list] failed: ${errorMessage(error)}`);
      const sentence = errorCode(error) === 'ELIBRARYGONE' ? FOLDER_GONE : NOT_LISTED;
      return { ...failure(sentence), departments: {}, tree: { rootDocs: [], rootProcesses: [], folders: [] } };
    }),
  );
  guardedHandle('library-keep-downloaded-note', () =>
    keepDownloadedNote({ root: root(), isDefault: isDefaultRoot(), userDataDir, platform }),
  );

  return {
    index,
    getLibrary: () => lister.getLibrary(root()),
    listedSops: (since?: number) => lister.listedSops(root(), since),
    probe,
    findCopyPath: (token: string) => findCopyPath(root(), token),
    findPackagePath: (stem: string) => findPackagePath(root(), stem),
    listedRoleOf,
    lineageFiles,
    /** The packages that the index's last walk could not place: broken, without ids, or still in the cloud. */
    filesWithoutLineage: () => withoutLineage,
    activeFolder: () => inTurn(activeFolder.current),
    existingFolder: folders.existing,
    /** Whoever chooses a free name or moves a file does it in turn with the requests that arrange the library. */
    inTurn,
    moveDocument: folders.moveDocument,
    rootChanged(): Promise<void> {
      activeFolder.reset();
      return index.refresh();
    },
  };
}
