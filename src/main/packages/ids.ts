// SOPs, versions, lineages and processes are named by ids that never change.
// Their files are named by a stem made from the title.

import { createHash, randomUUID } from 'node:crypto';
import path from 'node:path';
import { SOP_ENDING } from '../../shared/file-endings.ts';
import { isDeviceName, isSafeToken } from '../kit/safe-names.ts';

const MAX_DOC_ID_LEN = 64;
const MAX_STEM_LEN = 50;
const EMPTY_TITLE_STEM = 'untitled';

export const mintDocId = (): string => randomUUID();

/** An id that is the same whenever the seed is. */
export function asUuid(seed: string): string {
  const hex = createHash('sha256').update(seed).digest('hex');
  return hex.replace(/^(.{8})(.{4})(.{3})(.{3})(.{12}).*/, '$1-$2-4$3-8$4-$5');
}

export const isValidDocId = (value: unknown): value is string => isSafeToken(value, { maxLen: MAX_DOC_ID_LEN });

export const docIdOrNull = (value: unknown): string | null => (isValidDocId(value) ? value : null);

/** The name of a package file without its ending. */
export const stemOfPackage = (file: string): string => path.basename(file).replace(SOP_ENDING, '');

/** A title as a plain file name; may be empty. */
export function sanitizeFilename(title: string, maxLen = MAX_STEM_LEN): string {
  return (
    title
      .toLowerCase()
      // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is removed
      .replace(/[<>:"/\\|?*\u0000-\u001f]/g, '')
      .replace(/[^a-z0-9.]+/g, '_')
      .replace(/^_|_$/g, '')
      .slice(0, maxLen)
  );
}

/** The stem of a new file: never hidden, never with "..", never a name that Windows takes for a device. */
export function deriveStem(title: unknown): string {
  const stem = sanitizeFilename(typeof title === 'string' ? title : '')
    .replace(/\.+/g, '.')
    .replace(/^[._]+/, '');
  if (isDeviceName(stem)) return stem.replace(/^[^.]+/, '$&_').slice(0, MAX_STEM_LEN);
  return stem || EMPTY_TITLE_STEM;
}

/** The base, else the base with _01 to _99, else with eight random digits. */
export async function nextFreeStem(
  base: string,
  isTaken: (stem: string) => boolean | Promise<boolean>,
): Promise<string> {
  const first = base || EMPTY_TITLE_STEM;
  for (let count = 0; count <= 99; count++) {
    const stem = count === 0 ? first : `${first}_${String(count).padStart(2, '0')}`;
    if (!(await isTaken(stem))) return stem;
  }
  return `${first}_${mintDocId().slice(0, 8)}`;
}
