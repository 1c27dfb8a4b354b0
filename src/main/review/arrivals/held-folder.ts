// The library folder that a held item was made for. Its marker may be forged, so it never leads out of the library.

import path from 'node:path';
import { errorCode } from '../../../shared/errors.ts';
import { hasInvisible } from '../../../shared/invisible.ts';
import type { HeldFolder } from '../../../shared/requests/review.ts';
import { resolveUnderRoot } from '../../library/folders/folder-names.ts';
import type { Area } from '../surroundings.ts';
import type { ItemPlace } from './marker-file.ts';
import { readFolder } from './markers.ts';

const INVALID: HeldFolder = Object.freeze({ state: 'invalid' });

/** The rules for folder names refuse dots, drive letters and control characters; only the plain spelling is taken. */
export async function resolveHeldFolder({ root, files }: Area, rel: string | null): Promise<HeldFolder> {
  const place = rel === null || rel.includes('\u007f') ? null : resolveUnderRoot(root, rel);
  if (!place?.ok || place.rel !== rel) return INVALID;
  const gone: HeldFolder = hasInvisible(rel) ? INVALID : { state: 'gone', rel };

  let folder = root;
  for (const name of rel.split('/').filter(Boolean)) {
    folder = path.join(folder, name);
    try {
      const found = await files.lstat(folder);
      if (found.isSymbolicLink()) return INVALID;
      if (!found.isDirectory()) return gone;
    } catch (error) {
      return errorCode(error) === 'ENOENT' ? gone : INVALID;
    }
  }
  return { state: 'ok', rel };
}

/** Null when none was recorded. */
export async function heldFolder(area: Area, item: ItemPlace): Promise<HeldFolder | null> {
  const recorded = await readFolder(area, item);
  return recorded && resolveHeldFolder(area, recorded.folder);
}

/** Where the item goes: to the top when its folder is no more; `rel` is null when it has none. */
export async function destinationOf(area: Area, item: ItemPlace): Promise<{ rel: string | null; folderGone?: true }> {
  const folder = await heldFolder(area, item);
  if (!folder) return { rel: null };
  return folder.state === 'ok' ? { rel: folder.rel } : { rel: '', folderGone: true };
}
