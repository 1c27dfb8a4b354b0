// The one way into a package file. In a cloud folder a read may stand still until the bytes have been
// downloaded: one that takes too long is reported as "syncing", not as damage.

import type { FileHandle } from 'node:fs/promises';
import type { Clock } from '../../shared/clock.ts';
import { codedError } from '../../shared/errors.ts';
import type { StoredManifest } from '../../shared/manifest.ts';
import { isRecord } from '../../shared/plain.ts';
import type { Files } from '../kit/files.ts';
import type { StatSignature } from '../storage/cloud/package-integrity.ts';
import {
  assertPackageBounds,
  damagedFile,
  hasTooManyValues,
  MANIFEST_NAME,
  PACKAGE_LIMITS,
  tooLarge,
} from './package-limits.ts';
import type { ZipEntry } from './zip/zip-format.ts';
import { readZip, type ZipArchive } from './zip/zip-reader.ts';

const PACKAGE_READ_TIMEOUT_MS = 60_000;

export interface PackageFile extends ZipArchive {
  /** Of the very file that is being read, whatever takes its name meanwhile. */
  signature: StatSignature;
}

/** A package as it was at one moment. Whoever acts on it later can tell by the signature whether it still is. */
export interface SeenPackage {
  file: string;
  signature: StatSignature;
  manifest: StoredManifest;
  /** The entries beside the manifest: where they lie, and their checksums. */
  others: ZipEntry[];
}

export type PackageReader = ReturnType<typeof createPackageReader>;

const notArrived = (file: string, ms: number) =>
  Object.assign(codedError('EPKGTIMEOUT', `Package bytes did not arrive within ${ms}ms: ${file}`), { syncing: true });

export function createPackageReader({ files, clock }: { files: Files; clock: Clock }) {
  // A call that stands still cannot be taken back and holds one of the process's few file threads.
  // So until it returns, nobody else is sent after the same file.
  const standingStill = new Set<string>();

  function inTime<T>(file: string, call: Promise<T>): Promise<T> {
    return new Promise((resolve, reject) => {
      const cancel = clock.after(PACKAGE_READ_TIMEOUT_MS, () => {
        standingStill.add(file);
        call.finally(() => standingStill.delete(file)).catch(() => {});
        reject(notArrived(file, PACKAGE_READ_TIMEOUT_MS));
      });
      call.then(resolve, reject).finally(cancel);
    });
  }

  /** The file is open only while `work` runs: on Windows an open file cannot be replaced. */
  async function withPackage<T>(file: string, work: (opened: PackageFile) => Promise<T>): Promise<T> {
    if (standingStill.has(file)) throw notArrived(file, 0);
    const opening = files.open(file, 'r');
    try {
      const handle = await inTime(file, opening);
      const { size, mtimeMs } = await inTime(file, handle.stat());
      if (size > PACKAGE_LIMITS.maxPackageBytes) throw tooLarge(`Package too large: ${file} is ${size} bytes`);
      const archive = await readZip({ size, read: (...wanted) => inTime(file, readAt(handle, ...wanted)) });
      return await work({ ...archive, signature: { mtimeMs, size } });
    } finally {
      const closing = opening.then((handle) => handle.close()).catch(() => {});
      if (!standingStill.has(file)) await closing;
    }
  }

  /** Reads the end record, the directory and the manifest, nothing else. Null when the package has no manifest. */
  function readManifest(file: string): Promise<StoredManifest | null> {
    return withPackage(file, async (opened) => {
      const entry = opened.entries.find(isManifestEntry);
      if (!entry) return null;
      if (Math.max(entry.size, entry.packedSize) > PACKAGE_LIMITS.maxManifestBytes) {
        throw tooLarge(`Package too large: manifest of ${file}`);
      }
      return parseManifest(await opened.unpacked(entry));
    });
  }

  /** Reads no more than `readManifest`, and fails when the package has no manifest. */
  function seePackage(file: string): Promise<SeenPackage> {
    return withPackage(file, async (opened) => ({
      ...(await contentsOf(opened, file)),
      file,
      signature: opened.signature,
    }));
  }

  return { withPackage, readManifest, seePackage };
}

/** For work on the whole package: its bounds tested, its manifest, and all its other entries. */
export async function contentsOf(opened: PackageFile, file: string) {
  assertPackageBounds(opened.entries);
  const entry = opened.entries.find(isManifestEntry);
  if (!entry) throw damagedFile('no-manifest', `Package missing ${MANIFEST_NAME}: ${file}`);
  return {
    manifest: parseManifest(await opened.unpacked(entry)),
    others: opened.entries.filter((other) => other !== entry),
  };
}

export function parseManifest(bytes: Buffer): StoredManifest {
  if (hasTooManyValues(bytes)) throw tooLarge('Package too large: the manifest has too many values');
  const manifest: unknown = JSON.parse(bytes.toString('utf8').replace(/^\ufeff/, ''));
  if (!isRecord(manifest)) throw damagedFile('manifest-not-a-record');
  return manifest;
}

export const manifestText = (manifest: StoredManifest): string => JSON.stringify(manifest, null, 2);

const isManifestEntry = (entry: ZipEntry) => entry.name === MANIFEST_NAME;

async function readAt(handle: FileHandle, position: number, length: number, into?: Buffer): Promise<Buffer> {
  const bytes = into && into.length >= length ? into : Buffer.allocUnsafe(length);
  let filled = 0;
  while (filled < length) {
    const { bytesRead } = await handle.read(bytes, filled, length - filled, position + filled);
    if (bytesRead === 0) break;
    filled += bytesRead;
  }
  return bytes.subarray(0, filled);
}
