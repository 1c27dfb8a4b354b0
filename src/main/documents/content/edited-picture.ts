// Pictures that were changed on the page arrive as data URIs and rest as files, named by their content.
// They go back as paths: a hundred photos as text are more than one reply can hold.

import path from 'node:path';
import { textOrNull } from '../../../shared/plain.ts';
import { digestOfBytes } from '../../kit/file-digest.ts';
import { type Files, pathExists } from '../../kit/files.ts';
import { isLexicallyUnderRoots } from '../../kit/path-confine.ts';
import { writeFileSafely } from '../../kit/write-file.ts';
import { FRAMES_DIR } from '../../packages/package-limits.ts';
import { extForImageMime } from '../../packages/step-image.ts';
import { withoutData } from '../../pictures/picture-data.ts';
import type { Disk } from '../surroundings.ts';

export const DATA_IMAGE_RE = /^data:(image\/[a-z0-9.+-]+);base64,/i;

export interface SentPicture {
  mime: string;
  base64: string;
}

export function readDataUri(uri: string): SentPicture | null {
  const [head, mime] = DATA_IMAGE_RE.exec(uri) ?? [];
  if (!head || !mime) return null;
  const base64 = uri.slice(head.length);
  return base64 === '' || base64.includes('\n') || base64.includes('\r') ? null : { mime, base64 };
}

const DIGEST_LENGTH = 20;
const EDITED_NAME = new RegExp(`^edited_([0-9a-f]{${DIGEST_LENGTH}})\\.\\w+$`);

/** The beginning of the digest of a picture that a page sent; null for any other. */
export const digestIn = (file: string): string | null => EDITED_NAME.exec(path.basename(file))?.[1] ?? null;

/** After a failed save or an Undo the page sends a picture again, and its file is already there. */
export async function writeEditedImage(wd: string, { mime, base64 }: SentPicture, { files, clock }: Disk) {
  const bytes = withoutData(Buffer.from(base64, 'base64'));
  const digest = (await digestOfBytes(bytes)).slice(0, DIGEST_LENGTH);
  const file = path.join(wd, FRAMES_DIR, `edited_${digest}${extForImageMime(mime)}`);
  if ((await files.stat(file).catch(() => null))?.size !== bytes.length) {
    await files.mkdir(path.dirname(file), { recursive: true });
    await writeFileSafely(file, bytes, { files, clock });
  }
  return file;
}

/** Null when the file is missing or lies outside the working folder. */
export async function findEditedImage(editedPath: unknown, wd: string, files: Files): Promise<string | null> {
  const named = textOrNull(editedPath);
  const file = named === null ? null : path.resolve(wd, named);
  if (file === null || !isLexicallyUnderRoots(file, [wd])) return null;
  return (await pathExists(file, files)) ? file : null;
}
