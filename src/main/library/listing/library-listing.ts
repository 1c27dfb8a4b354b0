// A fresh look at the whole library: its folders with their rows, and the same SOPs by department.

import { type Clock, systemClock } from '../../../shared/clock.ts';
import {
  allDocs,
  type DepartmentRow,
  type Departments,
  type LibraryTree,
  type ListingRow,
  type ProcessRow,
} from '../../../shared/listing.ts';
import { DEFAULT_GROUP } from '../../../shared/manifest.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { sideBySide } from '../../kit/side-by-side.ts';
import { FILES_AT_ONCE, isRead, probePackages, type WalkedFolder, walkFolders } from './library-walk.ts';
import type { PathOfId } from './lineage-roles.ts';
import type { ProbePackage } from './package-probe.ts';
import { processRows } from './process-rows.ts';
import { type ListedSop, sopRows } from './sop-rows.ts';
import { healedLabel, readArchive } from './version-archive.ts';

interface Deps {
  probe: ProbePackage;
  pathOfId: PathOfId;
  log: LogLine;
  platform: NodeJS.Platform;
  /**
   * `since` in listedSops is compared with readings of this clock, so callers must take it from
   * the same one.
   */
  clock?: Pick<Clock, 'elapsed'>;
}

/**
 * The two returned functions share `last`. getLibrary walks the disk on every call and leaves its
 * result there, while listedSops may take that result instead of walking.
 */
export function createLister({ probe, pathOfId, log, platform, clock = systemClock }: Deps) {
  /** Only there to spare somebody the next walk, so it may go whenever memory is short. */
  let last: { root: string; beganAt: number; sops: WeakRef<ListedSop[]> } | null = null;

  async function listSops(root: string) {
    // Read before the walk, not after it: a change made while the walk runs may be missed, so the
    // result vouches only for what was there when it began.
    const beganAt = clock.elapsed();
    const folders = await walkFolders(root);
    const packages = await probePackages(folders, probe);
    // Packages that are syncing or broken carry a word instead of facts, so isRead must sort them
    // out before a lineage id can be taken.
    const archive = await readArchive(root, new Set(packages.filter(isRead).map(({ facts }) => facts.lineage_id)));
    const sops = sopRows(packages, archive, pathOfId);
    last = { root, beganAt, sops: new WeakRef(sops) };
    return { sops, archive, folders };
  }

  /** The tree shows each version's label as its history does; the departments keep the stored label. */
  async function getLibrary(root: string): Promise<{ departments: Departments; tree: LibraryTree }> {
    const { sops, archive, folders } = await listSops(root);
    const docs = sops.map(({ row }) => row);
    const tree = treeOf(folders, docs, await processRows(folders, log, platform));
    // Has to come before the labels are healed below. summaryOf copies the version as it stands,
    // whereas the tree holds the very row objects that are changed afterwards.
    const departments = departmentsOf(allDocs(tree));

    const withHistory = sops.filter(({ row }) => row.versionCount > 1);
    await sideBySide(withHistory, FILES_AT_ONCE, async ({ row, found }) => {
      const archived = archive.get(row.lineage_id ?? '');
      // Changes the row in place, so whoever gets the remembered SOPs from listedSops sees the
      // healed label too. Where healing yields no label, the stored one stays.
      if (archived && isRead(found)) row.version = (await healedLabel(found.facts, archived, probe)) || row.version;
    });
    return { departments, tree };
  }

  /** A walk that began no earlier than `since` will do. */
  async function listedSops(root: string, since = Number.POSITIVE_INFINITY): Promise<ListedSop[]> {
    // With `since` at 500, a walk begun at 520 is reused and one begun at 480 is not. Without
    // `since` the bound is infinity, which no walk reaches, so a new one is made. The same happens
    // for another root, or once the remembered rows have been collected.
    const known = last && last.root === root && last.beganAt >= since ? last.sops.deref() : undefined;
    return known ?? (await listSops(root)).sops;
  }

  return { getLibrary, listedSops };
}

/** Newest first; what is still syncing comes last. */
function byModified(a: ListingRow | ProcessRow, b: ListingRow | ProcessRow): number {
  // Each comparison counts only if those before it give 0. A synced row from 2020 therefore stands
  // above a syncing one from 2024.
  return (
    Number(a.syncing) - Number(b.syncing) ||
    b.updated_at.localeCompare(a.updated_at) ||
    a.filename.localeCompare(b.filename) ||
    a.title.localeCompare(b.title)
  );
}

function treeOf(walked: WalkedFolder[], docs: ListingRow[], processes: ProcessRow[]): LibraryTree {
  // Grouping makes new arrays, so the sorting below leaves the order of `docs` and `processes`
  // alone.
  const docsIn = Map.groupBy(docs, (row) => row.folder);
  const processesIn = Map.groupBy(processes, (row) => row.folder);
  const contentOf = (rel: string) => ({
    docs: docsIn.get(rel)?.sort(byModified) ?? [],
    processes: processesIn.get(rel)?.sort(byModified) ?? [],
  });
  const folders = walked
    .filter(({ rel }) => rel !== '')
    .map(({ rel }) => {
      // "HR/Onboarding" becomes the name "Onboarding" at depth 2. The root was filtered out above,
      // since its rows are returned apart from the folders.
      const names = rel.split('/');
      return { path: rel, name: names.at(-1) ?? rel, depth: names.length, ...contentOf(rel) };
    })
    .sort((a, b) => a.path.localeCompare(b.path));
  const top = contentOf('');
  return { rootDocs: top.docs, rootProcesses: top.processes, folders };
}

/** Through a map and `fromEntries`, so that a name such as "__proto__" is a name like any other. */
function groupedBy<T>(rows: ListingRow[], nameOf: (row: ListingRow) => string, make: (group: ListingRow[]) => T) {
  return Object.fromEntries([...Map.groupBy(rows, nameOf)].map(([name, group]) => [name, make(group)]));
}

function departmentsOf(rows: ListingRow[]): Departments {
  // `||` and not `??`, as a missing department is an empty string in the facts, not null.
  const departmentOf = (row: ListingRow) => row.department || 'Uncategorized';
  const categoryOf = (row: ListingRow) => row.category || DEFAULT_GROUP;
  return groupedBy(rows, departmentOf, (own) => groupedBy(own, categoryOf, (group) => group.map(summaryOf)));
}

function summaryOf(row: ListingRow): DepartmentRow {
  return {
    id: row.id,
    title: row.title,
    filename: row.filename,
    html_filename: null,
    created_at: row.created_at,
    updated_at: row.updated_at,
    version: row.version,
    folder: row.folder,
    lineage_id: row.lineage_id,
    altVersionExists: row.altVersionExists ?? false,
    copy: row.copy ?? false,
    copyLabel: row.copyLabel ?? null,
  };
}
