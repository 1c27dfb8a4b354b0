// Writes a Markdown file with a new folder of pictures beside it: all of it, or nothing.

import path from 'node:path';
import { errorCode } from '../../../shared/errors.ts';
import type { Exported } from '../../../shared/export.ts';
import { stopIfCancelled } from '../../kit/cancelled.ts';
import { diskFiles, type Files } from '../../kit/files.ts';
import { writeFileSafely } from '../../kit/write-file.ts';

export interface MarkdownBundle {
  markdown: string;
  images: { name: string; bytes: Uint8Array }[];
}

const MOST_FOLDERS = 999;
/**
 * The name is joined to the folder's path, so the pattern admits no separator and no dot but the
 * one before the ending: "step-01.png" passes, "../a.png" does not.
 */
const SAFE_IMAGE_NAME = /^[\w-]{1,64}\.(png|jpg)$/;

/**
 * A name is free when `lstat` fails with ENOENT. Another failure stops the export instead of
 * passing for a free name.
 */
async function isFree(folder: string, files: Files): Promise<boolean> {
  try {
    await files.lstat(folder);
    return false;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return true;
    throw new Error(`Could not check the pictures folder name (${errorCode(error)}).`);
  }
}

/** An older folder is never reused: another file may link to it. */
async function pickImagesFolder(destPath: string, files: Files): Promise<string> {
  const { dir, name } = path.parse(destPath);
  for (let count = 1; count <= MOST_FOLDERS; count++) {
    // "guide.md" tries "guide_images", then "guide_images 2", and so on up to 999.
    const folder = path.join(dir, `${name || 'export'}_images${count > 1 ? ` ${count}` : ''}`);
    if (await isFree(folder, files)) return folder;
  }
  throw new Error('Could not find a free name for the images folder.');
}

/** `build` is told the name of the pictures' folder, for its links. */
export async function writeMarkdownBundle(
  destPath: string,
  build: (imagesFolder: string) => MarkdownBundle,
  signal: AbortSignal,
  files: Files = diskFiles,
): Promise<Exported> {
  const folder = await pickImagesFolder(destPath, files);
  const { markdown, images } = build(path.basename(folder));
  if (!images.every(({ name }) => SAFE_IMAGE_NAME.test(name))) throw new Error('Unexpected image name.');

  const imagesFolder = images.length > 0 ? folder : null;
  // Outside the `try`, so that a failure here does not remove a folder that this call did not
  // make.
  if (imagesFolder) await files.mkdir(imagesFolder);
  try {
    for (const { name, bytes } of images) {
      stopIfCancelled(signal);
      // With `wx` an existing file is an error, so two images of one name fail the bundle instead
      // of one replacing the other.
      await files.writeFile(path.join(folder, name), bytes, { flag: 'wx' });
    }
    // Last, so that the pictures are in place before the text that links to them. Cancelling still
    // counts until the rename.
    await writeFileSafely(destPath, markdown, { files, beforeRename: () => stopIfCancelled(signal) });
  } catch (error) {
    if (imagesFolder) await files.rm(imagesFolder, { recursive: true, force: true }).catch(() => {});
    throw error;
  }
  return { path: destPath, imagesFolder };
}
