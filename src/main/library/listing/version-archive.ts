// What the listing learns from the archive of earlier versions: how many there are, and the label that the
// version history shows for the visible one. Older releases sometimes gave a version its parent's label.

import path from 'node:path';
import { healDisplayVersions, orderLineage } from '../../../shared/version-label.ts';
import { sideBySide } from '../../kit/side-by-side.ts';
import { isValidDocId } from '../../packages/ids.ts';
import { entriesOrNone } from '../../storage/cloud/cloud-entries.ts';
import type { CloudOptions } from '../../storage/cloud/sync-state.ts';
import { OSTREL_EXT } from '../../storage/library-names.ts';
import { versionsSourceDirs } from '../../storage/library-store.ts';
import { FILES_AT_ONCE, filesIn } from './library-walk.ts';
import type { PackageFacts } from './package-facts.ts';
import type { ProbePackage } from './package-probe.ts';

/** Version id → its package. */
export type ArchivedVersions = Map<string, { abs: string } & CloudOptions>;

/** A sync client's mark on the name of a version; with some of them it would do as an id. */
const MARKED_ID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}./;

/** Reads folder names only, and only of the lineages that are asked for. `onStray` hears of files that no id leads to. */
export async function readArchive(
  root: string,
  lineages: ReadonlySet<string | null>,
  onStray?: (lineageId: string, file: string) => void,
) {
  const archive = new Map<string, ArchivedVersions>();
  for (const source of versionsSourceDirs(root)) {
    const folders = (await entriesOrNone(source)).filter((entry) => entry.isDirectory() && lineages.has(entry.name));
    await sideBySide(folders, FILES_AT_ONCE, async ({ name: lineageId }) => {
      const abs = path.join(source, lineageId);
      const versions: ArchivedVersions = archive.get(lineageId) ?? new Map();
      for (const file of filesIn({ abs, rel: '', entries: await entriesOrNone(abs) }, OSTREL_EXT)) {
        const isStray = !isValidDocId(file.stem) || MARKED_ID.test(file.stem);
        if (isStray) onStray?.(lineageId, file.abs);
        else if (!versions.has(file.stem)) versions.set(file.stem, file);
      }
      archive.set(lineageId, versions);
    });
  }
  return archive;
}

/** The tip's label, moved on past every ancestor that it would repeat. Empty when the tip has none. */
export async function healedLabel(tip: PackageFacts, archived: ArchivedVersions, probe: ProbePackage): Promise<string> {
  const versions = [tip];
  for (const [id, { abs, cloud, hasStub }] of archived) {
    const facts = id === tip.id ? null : (await probe(abs, { cloud, hasStub })).facts;
    if (facts && typeof facts === 'object') versions.push(facts);
  }

  const loggedKinds = new Map(tip.loggedKinds);
  const rows = orderLineage(versions).map((facts) => ({
    ...facts,
    version_seq: facts.version_seq || 1,
    version_kind: loggedKinds.get(facts.id ?? '') ?? facts.version_kind,
  }));
  return healDisplayVersions(rows).find(({ id }) => id === tip.id)?.version ?? tip.version;
}
