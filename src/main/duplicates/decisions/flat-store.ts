// A folder of small records inside the library. A record is written once and never changed, so that computers which
// share the library never write over each other.

import fs from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '../../../shared/errors.ts';
import { isRecord, type PlainRecord } from '../../../shared/plain.ts';
import { createLruCache } from '../../kit/lru-cache.ts';
import { confinedRealDirAsync, isSymlinkAsync, safeMkdirpUnderAsync } from '../../kit/path-confine.ts';
import { sideBySide } from '../../kit/side-by-side.ts';
import { writeFileSafely } from '../../kit/write-file.ts';
import { FILES_AT_ONCE, filesIn } from '../../library/listing/library-walk.ts';
import { entriesOrNone } from '../../storage/cloud/cloud-entries.ts';
import { placeholderReason, readJsonFile } from '../../storage/cloud/sync-state.ts';
import { type FlatStore, flatStoreSegments, flatStoreSourceDirs } from '../../storage/library-store.ts';

const ENDING = '.json';

type StoredFile = ReturnType<typeof filesIn>[number];

export function createFlatStore(root: () => string, store: FlatStore) {
  const known = createLruCache<string, PlainRecord>({ maxEntries: 50_000 });

  /** In the new folder and the old one. Links, and a folder that leads out of the library, hold nothing. */
  async function files(): Promise<StoredFile[]> {
    const realRoot = await fs.realpath(root()).catch(() => null);
    const found: StoredFile[] = [];
    for (const folder of flatStoreSourceDirs(root(), store)) {
      const abs = realRoot && (await confinedRealDirAsync(realRoot, folder));
      if (abs) found.push(...filesIn({ abs, rel: '', entries: await entriesOrNone(abs) }, ENDING));
    }
    return found;
  }

  /** One that is still in the cloud is not waited for. */
  async function recordIn(file: StoredFile): Promise<PlainRecord | null> {
    const remembered = known.get(file.abs);
    if (remembered) return remembered;
    const found = await fs.lstat(file.abs).catch(() => null);
    const record = found && !(await placeholderReason(file.abs, found, file)) ? await readJsonFile(file.abs) : null;
    if (!isRecord(record)) return null;
    known.set(file.abs, record);
    return record;
  }

  /** By name. While an older library is being converted a record may lie in both folders; it counts once. */
  async function read(wanted: (name: string) => boolean = () => true): Promise<PlainRecord[]> {
    const named = (await files()).filter(({ stem }) => wanted(stem + ENDING));
    const records = await sideBySide(named, FILES_AT_ONCE, async (file) => [file.stem, await recordIn(file)] as const);
    const byName = new Map(records.toReversed().flatMap(([name, record]) => (record ? [[name, record] as const] : [])));
    return [...byName].sort(([a], [b]) => (a < b ? -1 : 1)).map(([, record]) => record);
  }

  /** False when the name is taken; nothing is written then. */
  async function write(name: string, record: object): Promise<boolean> {
    const realRoot = await fs.realpath(root());
    const made = await safeMkdirpUnderAsync(realRoot, flatStoreSegments(store));
    const folder = made && (await confinedRealDirAsync(realRoot, made));
    if (!folder) throw new Error(`${store} confinement rejected`);
    const target = path.join(folder, name);
    if (await isSymlinkAsync(target)) throw new Error(`${store} dest is a symlink`);
    try {
      await writeFileSafely(target, JSON.stringify(record, null, 2), { createOnly: true });
      known.clear();
      return true;
    } catch (error) {
      if (errorCode(error) === 'EEXIST') return false;
      throw error;
    }
  }

  /** Removes the records that name the lineage. Only for what the model wrote, and can write again. */
  async function drop(lineageId: string): Promise<void> {
    for (const file of await files()) {
      const record = await recordIn(file);
      if (record?.lineage_a === lineageId || record?.lineage_b === lineageId) await fs.unlink(file.abs).catch(() => {});
    }
  }

  return { read, write, drop };
}
