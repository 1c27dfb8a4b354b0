// Turns the packages that a walk found into rows: one main row for each SOP, its other files marked as copies.
// Every row gets an id that leads to its own file and to no other.

import type { ListingRow } from '../../../shared/listing.ts';
import { keptCopyLabel } from '../../packages/kept-copy.ts';
import { copyLabel } from '../../storage/cloud/conflict-names.ts';
import { libraryCopyToken } from '../find-package.ts';
import { isRead, type ReadPackage, type WalkedPackage } from './library-walk.ts';
import { ownerAmong, type PathOfId, pickMain } from './lineage-roles.ts';
import type { ArchivedVersions } from './version-archive.ts';

/**
 * Keeps each row with the package it was made from, so that a caller can still get from the row
 * back to its file.
 */
export interface ListedSop {
  row: ListingRow;
  found: WalkedPackage;
}

/**
 * A missing, zero or negative time gives an empty string, where a plain conversion would turn zero
 * into a date in 1970.
 */
export const isoTime = (ms = 0): string => (ms > 0 ? new Date(ms).toISOString() : '');

/**
 * Made from the place of the file and not from its contents, so it also works for a file that
 * cannot be read, and it separates two files that carry the same id.
 */
const tokenOf = ({ folder, stem }: WalkedPackage) => libraryCopyToken(folder, stem);

/** A file that is still on its way, or damaged: only its name and place are known. */
function unreadRow(found: WalkedPackage): ListingRow {
  return {
    id: tokenOf(found),
    title: found.stem,
    filename: `${found.stem}.json`,
    html_filename: null,
    folder: found.folder,
    created_at: '',
    updated_at: isoTime(found.fileTimeMs),
    version: null,
    versionCount: 1,
    department: '',
    category: '',
    author: '',
    tags: [],
    lineage_id: null,
    syncing: found.facts === 'syncing',
    ...(found.facts === 'broken' && { unreadable: true }),
  };
}

/**
 * The row goes by the document's id only if this file owns that id, and otherwise by the token of
 * its place. The version count is the larger of the known ids and the file's own history plus one:
 * 3 known ids and a history of 4 give 5.
 */
function rowOf(found: ReadPackage, knownVersions: number, ownsId: boolean): ListingRow {
  const { facts, stem, folder } = found;
  const row: ListingRow = {
    id: (ownsId && facts.id) || tokenOf(found),
    title: facts.title || stem,
    filename: `${stem}.json`,
    html_filename: null,
    folder,
    created_at: facts.created_at,
    updated_at: facts.manifest_updated_at || facts.created_at || isoTime(found.fileTimeMs),
    version: facts.version || '1.0',
    versionCount: Math.max(knownVersions, 1 + facts.historyLength),
    department: facts.department,
    category: facts.category,
    author: facts.author,
    tags: facts.tags,
    lineage_id: facts.lineage_id,
    syncing: false,
    parent_version_id: facts.parent_version_id,
    version_seq: facts.version_seq,
    manifest_rev: facts.manifest_rev,
    parent_manifest_rev: facts.parent_manifest_rev,
    parent_opened_updated_at: facts.parent_opened_updated_at,
    manifest_updated_at: facts.manifest_updated_at,
    merged: facts.merged,
  };
  if (facts.absorbed.length > 0) row.absorbed = facts.absorbed;
  if (facts.kept_copy) Object.assign(row, { kept_copy: true, kept_from: facts.kept_from });
  // A row that goes by its token still tells which document its file holds.
  if (facts.id && !ownsId) row.docId = facts.id;
  return row;
}

/** For each id that several files carry, the one that requests go to: the index's, or the one it will choose. */
function ownersOfSharedIds(packages: ReadPackage[], indexed: PathOfId): Map<string, string> {
  const owners = new Map<string, string>();
  for (const [id, holders] of Map.groupBy(packages, ({ facts }) => facts.id)) {
    // An id with one holder gets no entry, and `ownsId` takes a missing entry as ownership. Files
    // without an id all fall into the null group, which is not a shared id.
    if (id === null || holders.length === 1) continue;
    // The index's choice counts only if that file is among the holders; otherwise `ownerAmong`
    // decides.
    const owner = holders.find(({ abs }) => abs === indexed(id)) ?? ownerAmong(holders);
    if (owner) owners.set(id, owner.abs);
  }
  return owners;
}

/** A shared name alone does not make two files one SOP. */
function familyOf({ facts, abs }: ReadPackage): string {
  // Without a lineage, files with the same id still form one family. A file that has neither is
  // alone under its path.
  if (facts.lineage_id) return facts.lineage_id;
  return facts.id ? `id:${facts.id}` : `file:${abs}`;
}

export function sopRows(packages: WalkedPackage[], archive: Map<string, ArchivedVersions>, indexed: PathOfId) {
  const readable = packages.filter(isRead);
  const owners = ownersOfSharedIds(readable, indexed);
  const ownsId = ({ facts, abs }: ReadPackage) => (owners.get(facts.id ?? '') ?? abs) === abs;

  function rowsOfFamily([key, members]: [string, ReadPackage[]]): ListedSop[] {
    // A version that is both archived and visible counts once: an archive of v1 and v2 with
    // members v2 and v3 gives 3. Members without an id add nothing.
    const ids = new Set([...(archive.get(key)?.keys() ?? []), ...members.flatMap(({ facts }) => facts.id ?? [])]);
    if (members.length === 1) return members.map((found) => ({ found, row: rowOf(found, ids.size, ownsId(found)) }));

    const main = pickMain(members, (id) => owners.get(id) ?? null);
    if (!main) return [];
    const mainRow = rowOf(main, ids.size, ownsId(main));
    const copies = members
      .filter((found) => found !== main)
      .map((found) => {
        // A copy with the main file's id goes by its token even if it owns that id, or two rows
        // could share one id.
        const row = rowOf(found, ids.size, ownsId(found) && found.facts.id !== main.facts.id);
        row.copy = true;
        row.copyLabel = row.kept_from ? keptCopyLabel(row.kept_from) : copyLabel(found.stem);
        row.copyOf = mainRow.id;
        return { found, row };
      });
    mainRow.altVersionExists = true;
    mainRow.copies = copies.length;
    return [{ found: main, row: mainRow }, ...copies];
  }

  const unread = packages.filter((found) => !isRead(found)).map((found) => ({ found, row: unreadRow(found) }));
  // Unread files have no known id or lineage to group by, so they join no family and come last.
  return [...Map.groupBy(readable, familyOf)].flatMap(rowsOfFamily).concat(unread);
}
