// The earlier versions of a deleted SOP go to the Trash. But a colleague's edit that arrives late brings the SOP back,
// and so may its owner, out of the Trash. Then it needs them, so the computer that deleted it keeps them for a while.

import path from 'node:path';
import { errorCode } from '../../../shared/errors.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { wasDeleted } from '../../documents/working/ancestry.ts';
import { isValidDocId, stemOfPackage } from '../../packages/ids.ts';
import { detectPackageState } from '../../storage/cloud/sync-state.ts';
import { OSTREL_EXT } from '../../storage/library-names.ts';
import { versionsLineageSourceDirs } from '../../storage/library-store.ts';
import { entriesOf } from '../changes/change-log.ts';
import { slotFor } from '../lineage/archive.ts';
import { archivedFileOf, type Siblings, seeVisible } from '../lineage/read-lineage.ts';
import type { Store } from '../store.ts';

const KEPT_FOR_MS = 30 * 24 * 60 * 60 * 1000;
/** A library on another drive is copied from, and a deletion must not wait for gigabytes. */
const MOST_BYTES_COPIED = 200 * 1024 * 1024;

export function createDeletedHistories({ store, userDataDir }: { store(): Store; userDataDir: string }) {
  const home = path.join(userDataDir, 'deleted-histories');

  async function packagesIn(folder: string): Promise<string[]> {
    const entries = await store()
      .files.readdir(folder, { withFileTypes: true })
      .catch(() => []);
    return entries
      .filter((entry) => entry.isFile() && entry.name.endsWith(OSTREL_EXT))
      .map(({ name }) => path.join(folder, name));
  }

  /** On the same drive this takes no room: no package is ever written in place. */
  async function keep(lineageId: string): Promise<void> {
    const { root, files, packages } = store();
    const folder = path.join(home, lineageId);
    let bytesLeft = MOST_BYTES_COPIED;
    for (const source of versionsLineageSourceDirs(root, lineageId)) {
      for (const file of await packagesIn(source)) {
        if (!(await detectPackageState(file)).materialized) continue;
        await files.mkdir(folder, { recursive: true });
        const kept = path.join(folder, path.basename(file));
        try {
          await files.link(file, kept);
        } catch (error) {
          if (errorCode(error) === 'EEXIST') continue;
          const { size } = await files.stat(file);
          if (size > bytesLeft) continue;
          bytesLeft -= size;
          await packages.replacePackage(kept, file, { expect: 'absent' });
        }
      }
    }
  }

  /** The lineages whose versions are kept here. Those that nobody has asked back in time are forgotten. */
  async function kept(): Promise<string[]> {
    const { files, clock } = store();
    const names = await files.readdir(home).catch(() => []);
    const young: string[] = [];
    for (const name of names.filter(isValidDocId)) {
      const folder = path.join(home, name);
      const { mtimeMs } = await files.stat(folder);
      if (clock.now() - mtimeMs > KEPT_FOR_MS) await files.rm(folder, { recursive: true, force: true });
      else young.push(name);
    }
    return young;
  }

  /** Whether the SOP that is back still lacks this version. Somebody may have taken it out of the history since. */
  async function whatIsWanted(lineageId: string, siblings: Siblings) {
    const manifests = (await seeVisible(store(), lineageId, siblings)).map(({ manifest }) => manifest);
    const names = ({ version_history: listed }: StoredManifest, id: unknown) =>
      !Array.isArray(listed) || entriesOf(listed).some((entry) => entry.version_id === id);
    /** An earlier state that was kept beside a version stands in no list. */
    const isListed = ({ id, version_note }: StoredManifest) =>
      version_note !== undefined || manifests.some((visible) => names(visible, id));
    const isWanted = (version: StoredManifest) =>
      isListed(version) && !manifests.some((visible) => visible.id === version.id || wasDeleted(version, visible));
    return manifests.length > 0 ? isWanted : null;
  }

  /** Answers how many have come back. The caller holds the lineage's lock. */
  async function putBack(lineageId: string, siblings: Siblings): Promise<number> {
    const { files, packages } = store();
    const isWanted = await whatIsWanted(lineageId, siblings);
    if (!isWanted) return 0;
    const folder = path.join(home, lineageId);
    let count = 0;
    for (const file of await packagesIn(folder)) {
      const [source, versionId] = [await packages.seePackage(file).catch(() => null), stemOfPackage(file)];
      // A damaged version must not keep the others away.
      if (!source) continue;
      const isThere = archivedFileOf(store(), { lineage_id: lineageId }, versionId) !== null;
      if (!isThere && source.manifest.id === versionId && isWanted(source.manifest)) {
        const place = await slotFor(store(), { lineageId, versionId, source });
        if (!place.ok) throw new Error(place.error);
        await packages.replacePackage(place.slot, source, { expect: 'absent' });
        count++;
      }
      await files.rm(file, { force: true });
    }
    await files.rmdir(folder).catch(() => {});
    return count;
  }

  return { keep, kept, putBack };
}
