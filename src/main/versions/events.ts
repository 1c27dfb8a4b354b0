// Tells a listener what has happened to a lineage. Nothing here changes a reply, and without a listener nothing is read.

import path from 'node:path';
import { errorMessage } from '../../shared/errors.ts';
import { finiteOrNull, type PlainRecord } from '../../shared/plain.ts';
import { digestOf } from '../kit/file-digest.ts';
import { docIdOrNull, stemOfPackage } from '../packages/ids.ts';
import type { VersionEvent, VersionsSurroundings } from './surroundings.ts';

export type VersionEvents = ReturnType<typeof createEvents>;

/** Where a package lies, as every computer names it. */
export const placementOf = (root: string, pkg: string) => ({
  folder: path.relative(root, path.dirname(pkg)).split(path.sep).join('/'),
  stem: stemOfPackage(pkg),
});

export function createEvents({ record, packages, library, store, log }: VersionsSurroundings) {
  async function tell(event: VersionEvent, describe: () => PlainRecord | Promise<PlainRecord | null>): Promise<void> {
    if (!record) return;
    // A large package takes seconds to hash, and the listener says how long it is waited for.
    const payload = Promise.try(describe).catch((error: unknown) => {
      log(`[engine] ${event} record skipped: ${errorMessage(error)}`);
      return null;
    });
    await record(event, payload);
  }

  const versionCreated = (pkg: string) =>
    tell('version-created', async () => {
      const { id, lineage_id, parent_version_id, version_seq } = (await packages.readManifest(pkg)) ?? {};
      if (!docIdOrNull(id) || !docIdOrNull(lineage_id)) return null;
      const contentSha = await digestOf(pkg).catch(() => null);
      return {
        lineageId: lineage_id,
        id,
        parentId: docIdOrNull(parent_version_id),
        versionSeq: finiteOrNull(version_seq) ?? 1,
        contentSha,
      };
    });

  async function recordPlacement(lineageId: string, given?: string): Promise<void> {
    const pkg = given ?? library.index.siblingsOf(lineageId)[0]?.path;
    if (pkg !== undefined) await tell('doc-placed', () => ({ lineageId, ...placementOf(store().root, pkg) }));
  }

  const lineageOf = async (pkg: string) =>
    record && docIdOrNull((await packages.readManifest(pkg).catch(() => null))?.lineage_id);

  async function recordMove(pkg: string): Promise<void> {
    const lineageId = await lineageOf(pkg);
    if (lineageId) await recordPlacement(lineageId, pkg);
  }

  /** For a package that begins a lineage of its own. */
  async function recordNewSop(pkg: string): Promise<void> {
    const lineageId = await lineageOf(pkg);
    if (!lineageId) return;
    await versionCreated(pkg);
    await recordPlacement(lineageId, pkg);
  }

  return {
    happened: (event: VersionEvent, payload: PlainRecord) => tell(event, () => payload),
    versionCreated,
    recordPlacement,
    recordNewSop,
    recordMove,
  };
}
