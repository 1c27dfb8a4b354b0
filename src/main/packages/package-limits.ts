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
  /** Parsing costs by the value, not by the byte: a few KB can unpack to millions of empty records. */
  maxManifestValues: 1_000_000,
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

/** Counted by commas and brackets, without parsing. A picture inside the text has one comma. */
export function hasTooManyValues(manifest: Buffer): boolean {
  if (manifest.length <= PACKAGE_LIMITS.maxManifestValues) return false;
  let count = 0;
  for (const sign of Buffer.from(',[{')) {
    for (let at = manifest.indexOf(sign); at !== -1; at = manifest.indexOf(sign, at + 1)) {
      if (++count > PACKAGE_LIMITS.maxManifestValues) return true;
    }
  }
  return false;
}

export function assertWritableEntries(others: readonly Sized[], manifest: Buffer): void {
  if (hasTooManyValues(manifest)) throw tooLarge('This SOP is too large to save: it has too many steps and marks.');
  let total = 0;
  for (const { name, size } of [...others, { name: MANIFEST_NAME, size: manifest.length }]) {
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
