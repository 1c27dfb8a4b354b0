// What a package holds and how large it may be. Packages arrive from other computers, so every read
// is bounded; writes are bounded by the same table, so that nothing is saved that could not be opened again.

import { type CodedError, codedError } from '../../shared/errors.ts';

export const MANIFEST_NAME = 'manifest.json';
export const FRAMES_DIR = 'frames';

const MIB = 2 ** 20;

export const PACKAGE_LIMITS = Object.freeze({
  maxEntries: 2000,
  maxEntryBytes: 64 * MIB,
  maxManifestBytes: 64 * MIB,
  maxTotalBytes: 768 * MIB,
  maxPackageBytes: 512 * MIB,
});

export const DAMAGED_PACKAGE_MESSAGE = 'This SOP’s file is damaged and can’t be opened.';

/** An entry with its size once unpacked. */
interface Sized {
  name: string;
  size: number;
}

export const isFrameEntry = (name: string): boolean =>
  /^frames\/[^./\\:~\p{Cc}][^/\\:~\p{Cc}]*$/u.test(name) && name.length <= FRAMES_DIR.length + 1 + 255;

export const tooLarge = (message: string): CodedError => codedError('EPKGTOOLARGE', message);

export function damagedFile(reason: string, underlying?: string, message = DAMAGED_PACKAGE_MESSAGE): CodedError {
  return Object.assign(codedError('EPKGDAMAGED', message), { reason, underlying });
}

const limitOf = (name: string) =>
  name === MANIFEST_NAME ? PACKAGE_LIMITS.maxManifestBytes : PACKAGE_LIMITS.maxEntryBytes;

const inMb = (bytes: number) => Math.round(bytes / MIB);

/** Tests the sizes that an archive declares, before anything is unpacked. The reader holds it to its word. */
export function assertPackageBounds(entries: readonly Sized[]): void {
  if (entries.length > PACKAGE_LIMITS.maxEntries) throw new Error(`Package has too many entries (${entries.length})`);
  let total = 0;
  for (const { name, size } of entries) {
    if (size > limitOf(name)) throw new Error(`Package entry too large: ${name}`);
    total += size;
    if (total > PACKAGE_LIMITS.maxTotalBytes) throw new Error('Package expands past the size limit');
  }
}

export function assertWritableEntries(entries: readonly Sized[]): void {
  let total = 0;
  for (const { name, size } of entries) {
    if (size > limitOf(name)) {
      const what = name === MANIFEST_NAME ? 'its text and data' : 'one image';
      throw tooLarge(`This SOP is too large to save: ${what} is over ${inMb(limitOf(name))} MB.`);
    }
    total += size;
  }
  if (total > PACKAGE_LIMITS.maxTotalBytes) throw tooLarge(`This SOP is too large to save (${inMb(total)} MB).`);
}

export function assertWritableSize(packageBytes: number, entryCount: number): void {
  if (entryCount > PACKAGE_LIMITS.maxEntries || packageBytes > PACKAGE_LIMITS.maxPackageBytes) {
    throw tooLarge(`This SOP is too large to save (${inMb(packageBytes)} MB, ${entryCount} files).`);
  }
}
