// A second copy of what packages hold, named by content: every picture once, as a blob,
// and every manifest as a snapshot that names its pictures by their blobs.

import { hash } from 'node:crypto';
import { systemClock } from '../../../shared/clock.ts';
import { errorCode, errorMessage } from '../../../shared/errors.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { fieldsOf, isOneOf } from '../../../shared/plain.ts';
import { digestOf } from '../../kit/file-digest.ts';
import { diskFiles } from '../../kit/files.ts';
import { contentsOf, createPackageReader, type PackageFile } from '../../packages/package-reader.ts';
import { type StatSignature, signatureChanged, statSignature } from '../../storage/cloud/package-integrity.ts';
import { type RefusedStore, refused, type Stored, storeOnce } from '../store-files.ts';
import { snapshotOf } from './snapshot.ts';

export const BLOBS_SUBDIR = 'blobs';
export const SNAPSHOTS_SUBDIR = 'snapshots';
export const HASH_NAME = /^[0-9a-f]{64}$/;

export interface Ingested {
  ok: true;
  packageSha: string;
  /** Of the file that has this hash. */
  signature: StatSignature;
  blobsWritten: number;
  blobsPresent: number;
  snapshotWritten: boolean;
  /** How many picture references name nothing in the package. */
  unresolved: number;
}

const reader = createPackageReader({ files: diskFiles, clock: systemClock });

export const sha256 = (bytes: Uint8Array): string => hash('sha256', bytes);

async function put(root: string, store: string, name: string, content: string | Uint8Array): Promise<Stored> {
  const stored = await storeOnce(root, [store, name.slice(0, 2)], name, content);
  return !stored.ok && stored.reason.startsWith('confinement') ? refused('confinement') : stored;
}

/** It is named by the hash of its package, not by its own. */
export async function putSnapshot(job: {
  root: string;
  packageSha: string;
  snapshot: StoredManifest;
}): Promise<Stored> {
  if (!HASH_NAME.test(job.packageSha)) return refused('unsafe-snapshot-name');
  return put(job.root, SNAPSHOTS_SUBDIR, `${job.packageSha}.json`, JSON.stringify(job.snapshot));
}

const isTooLarge = (error: unknown) =>
  errorCode(error) === 'EPKGTOOLARGE' || /too large|too many entries|expands past/i.test(errorMessage(error));

function whyNotRead(error: unknown): RefusedStore {
  const [message, { reason }] = [errorMessage(error), fieldsOf(error)];
  if (isTooLarge(error)) return refused(`too-large:${message}`);
  if (isOneOf(['ENOENT', 'EACCES', 'EPERM', 'EISDIR', 'EPKGTIMEOUT'], errorCode(error)))
    return refused(`unreadable:${message}`);
  if (reason === 'no-manifest') return refused('no-manifest');
  if (reason === 'manifest-not-a-record') return refused('manifest-not-an-object');
  return refused(`${error instanceof SyntaxError ? 'manifest-unparseable' : 'not-a-package'}:${message}`);
}

/** One picture is in memory at a time. One that cannot be unpacked is left out. */
async function storePictures(root: string, opened: PackageFile, pkgPath: string) {
  const { manifest, others } = await contentsOf(opened, pkgPath);
  const blobOfEntry = new Map<string, string>();
  const written = new Map<string, boolean>();
  for (const entry of others) {
    const bytes = await opened.unpacked(entry).catch((error: unknown) => {
      if (isTooLarge(error) || errorCode(error) === 'EPKGTIMEOUT') throw error;
    });
    if (!bytes) continue;
    const sha = sha256(bytes);
    blobOfEntry.set(entry.name, sha);
    if (written.has(sha)) continue;
    const stored = await put(root, BLOBS_SUBDIR, sha, bytes);
    if (!stored.ok) return refused(`blob:${stored.reason}`);
    written.set(sha, stored.written);
  }
  const blobsWritten = [...written.values()].filter(Boolean).length;
  const counts = { blobsWritten, blobsPresent: written.size - blobsWritten };
  return { ok: true as const, signature: opened.signature, ...snapshotOf(manifest, blobOfEntry), ...counts };
}

/** Blobs come first, so a snapshot names only what is stored. What a failure leaves is found again by the next try. */
export async function ingestPackage({
  root,
  pkgPath,
}: {
  root: string;
  pkgPath: string;
}): Promise<Ingested | RefusedStore> {
  try {
    const split = await reader.withPackage(pkgPath, (opened) => storePictures(root, opened, pkgPath));
    if (!split.ok) return split;
    const { snapshot, ...found } = split;
    const packageSha = await digestOf(pkgPath);
    if (signatureChanged(found.signature, await statSignature(pkgPath)))
      return refused('unreadable:it was saved meanwhile');
    const stored = await putSnapshot({ root, packageSha, snapshot });
    return stored.ok ? { ...found, packageSha, snapshotWritten: stored.written } : refused(`snapshot:${stored.reason}`);
  } catch (error) {
    return whyNotRead(error);
  }
}
