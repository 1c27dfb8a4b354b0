// A second copy of what packages hold, named by content: every picture once, as a blob,
// and every manifest as a snapshot that names its pictures by their blobs.

import { hash } from 'node:crypto';
import { systemClock } from '../../../shared/clock.ts';
import { errorCode } from '../../../shared/errors.ts';
import { isOneOf } from '../../../shared/plain.ts';
import { digestOf } from '../../kit/file-digest.ts';
import { diskFiles } from '../../kit/files.ts';
import { contentsOf, createPackageReader, type PackageFile } from '../../packages/package-reader.ts';
import { signatureChanged, statSignature } from '../../storage/cloud/package-integrity.ts';
import { storeOnce } from '../store-files.ts';
import { snapshotOf } from './snapshot.ts';

export const BLOBS_SUBDIR = 'blobs';
export const SNAPSHOTS_SUBDIR = 'snapshots';
export const HASH_NAME = /^[0-9a-f]{64}$/;

const reader = createPackageReader({ files: diskFiles, clock: systemClock });

export const sha256 = (bytes: Uint8Array): string => hash('sha256', bytes);

/** Whether it was not there yet. */
async function put(root: string, store: string, name: string, content: string | Uint8Array): Promise<boolean> {
  const stored = await storeOnce(root, [store, name.slice(0, 2)], name, content);
  if (!stored.ok) throw new Error(stored.reason);
  return stored.written;
}

/** One picture is in memory at a time. One that cannot be unpacked is left out. */
async function storePictures(root: string, opened: PackageFile, pkgPath: string) {
  const { manifest, others } = await contentsOf(opened, pkgPath);
  const blobOfEntry = new Map<string, string>();
  const stored = new Set<string>();
  let blobsWritten = 0;
  for (const entry of others) {
    const bytes = await opened.unpacked(entry).catch((error: unknown) => {
      if (isOneOf(['EPKGTOOLARGE', 'EPKGTIMEOUT'], errorCode(error))) throw error;
    });
    if (!bytes) continue;
    const sha = sha256(bytes);
    blobOfEntry.set(entry.name, sha);
    if (stored.has(sha)) continue;
    if (await put(root, BLOBS_SUBDIR, sha, bytes)) blobsWritten++;
    stored.add(sha);
  }
  return { signature: opened.signature, snapshot: snapshotOf(manifest, blobOfEntry), blobsWritten };
}

/** Blobs come first, so a snapshot names only what is stored. What a failure leaves is found again by the next try. */
export async function ingestPackage(root: string, pkgPath: string) {
  const { snapshot, ...found } = await reader.withPackage(pkgPath, (opened) => storePictures(root, opened, pkgPath));
  const packageSha = await digestOf(pkgPath);
  if (signatureChanged(found.signature, await statSignature(pkgPath))) throw new Error('it was saved meanwhile');
  // It is named by the hash of its package, not by its own.
  await put(root, SNAPSHOTS_SUBDIR, `${packageSha}.json`, JSON.stringify(snapshot));
  return { ...found, packageSha };
}
