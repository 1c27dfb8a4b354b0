// Unpacks a package into a working folder: the pictures as files, the manifest with absolute picture paths.
// Everything is made in a staging folder first, so a failed open leaves the old working folder as it was.

import path from 'node:path';
import type { Clock } from '../../shared/clock.ts';
import { errorCode } from '../../shared/errors.ts';
import type { StoredManifest } from '../../shared/manifest.ts';
import { isOneOf } from '../../shared/plain.ts';
import type { Files } from '../kit/files.ts';
import { createLocks } from '../kit/locks.ts';
import { sideBySide } from '../kit/side-by-side.ts';
import { withoutData } from '../pictures/picture-data.ts';
import type { StatSignature } from '../storage/cloud/package-integrity.ts';
import type { FolderSwaps } from './folder-swaps.ts';
import { EDITED_UNAVAILABLE, rewriteFramePaths, safeRelativePath } from './frame-paths.ts';
import { stemOfPackage } from './ids.ts';
import { damagedFile } from './package-limits.ts';
import { contentsOf, manifestText, type PackageFile, type PackageReader } from './package-reader.ts';
import { type PackedPicture, type PackedPictures, SETTLED_MS } from './packed-pictures.ts';
import { isBookkeepingName, promoteWorkingDir, recoverWorkingDir, removeFolder, siblingOf } from './working-folder.ts';
import type { ZipEntry } from './zip/zip-format.ts';

export interface OpenOptions {
  /** Runs when the staging folder is complete and the old folder still stands; throw to give up. */
  beforePromote?: (stagingDir: string, manifest: StoredManifest, signature: StatSignature) => void | Promise<void>;
}

export interface Opened {
  workingDir: string;
  /** The package's stem; the working manifest is this and ".json". */
  slug: string;
  doc: StoredManifest;
  /** Of the file that was read. */
  signature: StatSignature;
}

interface Deps {
  reader: PackageReader;
  packedPictures: PackedPictures;
  swaps: FolderSwaps;
  files: Files;
  clock: Clock;
}

const AT_ONCE = 4;

export function createOpener({ reader, packedPictures, swaps, files, clock }: Deps) {
  const locks = createLocks();

  async function unpack(opened: PackageFile, entries: ZipEntry[], staging: string): Promise<PackedPicture[]> {
    const wanted = entries.flatMap((entry) => {
      const relative = safeRelativePath(entry.name);
      return relative === null ? [] : [{ entry, file: path.join(staging, relative) }];
    });
    const folders = new Set([staging, ...wanted.map(({ file }) => path.dirname(file))]);
    for (const folder of folders) await files.mkdir(folder, { recursive: true });

    // Dated back, so that any later change to a picture shows in its time, however soon it comes.
    const settled = new Date(Date.now() - 2 * SETTLED_MS);
    const pictures = await sideBySide(wanted, AT_ONCE, async ({ entry, file }) => {
      const bytes = await opened.unpacked(entry);
      await files.writeFile(file, bytes, { flag: 'wx' }).catch((error: unknown) => {
        throw isOneOf(['EEXIST', 'EISDIR'], errorCode(error)) ? damagedFile('duplicate-entry', entry.name) : error;
      });
      await files.utimes(file, settled, settled);
      return { entry, file, stats: await files.stat(file), isBare: withoutData(bytes) === bytes };
    });
    // The others are packed anew by the next save, without what they say beside their pixels.
    return pictures.filter(({ isBare }) => isBare);
  }

  async function stage(file: string, workingDir: string, staging: string, { beforePromote }: OpenOptions) {
    const staged = await reader.withPackage(file, async (opened) => {
      const { manifest, others } = await contentsOf(opened, file);
      return { doc: manifest, pictures: await unpack(opened, others, staging), signature: opened.signature };
    });
    rewriteFramePaths(staged.doc, (reference, field) => {
      // On Windows a tilde can spell the short name of a hidden file.
      const relative = reference.includes('~') ? null : safeRelativePath(reference);
      if (relative !== null) return path.join(workingDir, relative);
      return field === 'edited_path' ? path.join(workingDir, EDITED_UNAVAILABLE) : '';
    });
    await files.writeFile(path.join(staging, `${stemOfPackage(file)}.json`), manifestText(staged.doc));
    await beforePromote?.(staging, staged.doc, staged.signature);
    return staged;
  }

  async function open(file: string, workingDir: string, options: OpenOptions) {
    await recoverWorkingDir(workingDir, files);
    const staging = siblingOf(workingDir, 'extract');
    const { doc, pictures, signature } = await stage(file, workingDir, staging, options).catch(async (error) => {
      await removeFolder(staging, files);
      throw error;
    });
    await swaps.run(workingDir, () => promoteWorkingDir(staging, workingDir, { files, clock }));
    packedPictures.remember(workingDir, signature, pictures, Date.now());
    return { doc, signature };
  }

  /** Opens of one working folder run one after the other. */
  return async function openPackage(file: string, workingDir: string, options: OpenOptions = {}): Promise<Opened> {
    const folder = path.resolve(workingDir);
    if (isBookkeepingName(folder)) throw new Error(`Not a working copy name: ${path.basename(folder)}`);
    const key = process.platform === 'linux' ? folder : folder.toLowerCase();
    return { workingDir, slug: stemOfPackage(file), ...(await locks.run(key, () => open(file, folder, options))) };
  };
}
