// What somebody has blurred or deleted must not live on in the content store. A snapshot stays only while a package
// of its lineage has exactly its hash, and a blob only while a snapshot names it. Nothing reads the store, so when in
// doubt a file goes.

import fs from 'node:fs/promises';
import path from 'node:path';
import { fieldsOf, parseJson } from '../../../shared/plain.ts';
import { sideBySide } from '../../kit/side-by-side.ts';
import { FILES_AT_ONCE } from '../../library/listing/library-walk.ts';
import { docIdOrNull } from '../../packages/ids.ts';
import { entriesOrNone, type FolderEntry } from '../../storage/cloud/cloud-entries.ts';
import { listArchived } from '../archived.ts';
import { foldersOfStore, readStoredText } from '../store-files.ts';
import { BLOBS_SUBDIR, SNAPSHOTS_SUBDIR } from './content-store.ts';
import type { PackageHashes } from './package-hashes.ts';
import { blobsNamedBy } from './snapshot.ts';

interface Deps {
  root: string;
  hashes: PackageHashes;
  visiblePaths(lineageId: string): string[];
}

interface StoreFile {
  file: string;
  entry: FolderEntry;
}

/** How many files went. */
interface Pruned {
  snapshots: number;
  blobs: number;
}

interface Named {
  lineageId: string | null;
  blobs: string[];
}

/** Temporaries, a sync client's copies and its stubs hold the same secrets as the file itself. */
const OURS = /^\.?[0-9a-f]{64}/;
const SNAPSHOT_NAME = /^([0-9a-f]{64})\.json$/;

async function filesOfStore(root: string, store: string): Promise<StoreFile[]> {
  const shards = await foldersOfStore(root, store, (name) => /^[0-9a-f]{2}$/.test(name));
  const listed = await sideBySide(shards, FILES_AT_ONCE, async (shard) =>
    (await entriesOrNone(shard))
      .filter((entry) => OURS.test(entry.name) && !entry.isDirectory())
      .map((entry) => ({ file: shard + path.sep + entry.name, entry })),
  );
  return listed.flat();
}

/** Answers how many went. One that is busy is found again the next time. */
async function removeAll(files: StoreFile[]): Promise<number> {
  const gone = await sideBySide(files, FILES_AT_ONCE, ({ file }) =>
    fs.unlink(file).then(
      () => true,
      () => false,
    ),
  );
  return gone.filter(Boolean).length;
}

export function createPruner({ root, hashes, visiblePaths }: Deps) {
  let read = new Map<string, Named>();

  async function namedBy({ file, entry }: StoreFile): Promise<Named> {
    const stored = await readStoredText(file, entry);
    const snapshot = fieldsOf(stored.ok ? parseJson(stored.text) : null);
    return { lineageId: docIdOrNull(snapshot.lineage_id), blobs: blobsNamedBy(snapshot) };
  }

  /** No package is read for this: one that has changed since it was hashed, or has moved, counts as another. */
  async function hasPackage(lineageId: string, sha: string): Promise<boolean> {
    for (const file of visiblePaths(lineageId)) if ((await hashes.hashOf(file)) === sha) return true;
    for (const file of await listArchived(root, lineageId)) if ((await hashes.hashOf(file)) === sha) return true;
    return false;
  }

  async function empty(): Promise<Pruned> {
    const [snapshots, blobs] = [await filesOfStore(root, SNAPSHOTS_SUBDIR), await filesOfStore(root, BLOBS_SUBDIR)];
    read = new Map();
    return { snapshots: await removeAll(snapshots), blobs: await removeAll(blobs) };
  }

  async function prune(): Promise<Pruned> {
    const staying = new Map<string, Named>();
    const snapshots = await filesOfStore(root, SNAPSHOTS_SUBDIR);
    await sideBySide(snapshots, FILES_AT_ONCE, async (snapshot) => {
      const sha = SNAPSHOT_NAME.exec(snapshot.entry.name)?.[1];
      if (!sha) return;
      const named = read.get(snapshot.file) ?? (await namedBy(snapshot));
      if (named.lineageId && (await hasPackage(named.lineageId, sha))) staying.set(snapshot.file, named);
    });
    read = staying;
    await hashes.keepAsked();

    const wanted = new Set(staying.values().flatMap(({ blobs }) => blobs));
    const blobs = await filesOfStore(root, BLOBS_SUBDIR);
    return {
      snapshots: await removeAll(snapshots.filter(({ file }) => !staying.has(file))),
      blobs: await removeAll(blobs.filter(({ entry }) => !wanted.has(entry.name))),
    };
  }

  return { prune, empty };
}
