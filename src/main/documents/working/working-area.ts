// The names of the folders in the working area. A token may be any file name, so a folder is named by its hash.

import { createHash } from 'node:crypto';
import path from 'node:path';

export const OPEN_DIR = '_open';
export const RESCUE_DIR = '_rescue';
export const EXPORT_DIR = '_export';
export const SNAPSHOT_DIR = 'edit-snapshots';
const VERSION_DIR = '_ver';
const UNDER_AN_OPEN_FOLDER = /[\\/]_open[\\/][0-9a-f]{40}[^\\/]*[\\/](.+)$/;

/** Each part goes in with its length, so that no two lists give the same input. */
function folderName(parts: string[]): string {
  const hash = createHash('sha256');
  for (const part of parts) {
    const bytes = Buffer.from(part, 'utf16le');
    hash.update(`${bytes.length}:`).update(bytes);
  }
  return hash.digest('hex').slice(0, 40);
}

export const openDir = (area: string, token: string): string => path.join(area, OPEN_DIR, folderName([token]));

/** Where viewers and exports unpack: never into the folder that an editor saves from. */
export const versionDir = (area: string, token: string, versionId: string): string =>
  path.join(area, VERSION_DIR, folderName([token, versionId]));

/**
 * Where `folder` has the picture that the reference names in any open folder; other references stay as they are.
 * After a fork the page may still name the pictures of the first folder, which the copy holds under the same names.
 */
export function pictureIn(folder: string, reference: string): string {
  const inside = UNDER_AN_OPEN_FOLDER.exec(reference)?.[1];
  return inside === undefined ? reference : path.join(folder, inside);
}
