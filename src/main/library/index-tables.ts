// The tables of the id index, made from the packages that one walk could read.

import { byIndexPreference } from './current-version.ts';
import { type Member, ownerAmong } from './listing/lineage-roles.ts';

export interface Sibling {
  path: string;
  id: string;
  created_at: string;
  /** Versions that were deleted before their files had come. */
  deletedUnseen?: readonly string[];
}

export interface Duplicate {
  id: string;
  paths: string[];
}

export interface IndexTables {
  /** Document id → the package that stands for it. */
  paths: Map<string, string>;
  duplicates: Duplicate[];
  /** `preferred`, one of the siblings, is the newest that is not a kept copy: a quick guess at the tip. */
  lineages: Map<string, { preferred: Sibling; siblings: Sibling[] }>;
  /** By file. */
  titles: Map<string, string>;
  /** The lineages that others were merged into, each with those. */
  merged: Map<string, readonly string[]>;
}

export function buildIndexTables(found: Member[]): IndexTables {
  const packages = found.filter(({ facts }) => facts.id !== null);
  const titles = new Map(packages.map(({ abs, facts }) => [abs, facts.title]));
  const tables: IndexTables = { paths: new Map(), duplicates: [], lineages: new Map(), titles, merged: new Map() };

  for (const [id, holders] of Map.groupBy(packages, ({ facts }) => facts.id)) {
    const owner = ownerAmong(holders);
    if (id === null || !owner) continue;
    tables.paths.set(id, owner.abs);
    if (holders.length === 1) continue;
    tables.duplicates.push({ id, paths: holders.map(({ abs }) => abs).sort((a, b) => a.localeCompare(b)) });
  }

  for (const [lineageId, members] of Map.groupBy(packages, ({ facts }) => facts.lineage_id)) {
    const siblings = members.map(({ abs, facts: { id, created_at, deletedUnseen } }) => ({
      path: abs,
      id: id ?? '',
      created_at,
      ...(deletedUnseen.length > 0 && { deletedUnseen }),
    }));
    const [first] = members.toSorted((a, b) => byIndexPreference(a.facts, b.facts));
    const best = ownerAmong(members.filter(({ facts }) => facts.id === first?.facts.id));
    const preferred = siblings.find(({ path }) => path === best?.abs);
    if (lineageId === null || !best || !preferred) continue;
    tables.lineages.set(lineageId, { preferred, siblings });
    // A copy may be older than the last merge.
    if (members.some(({ facts }) => facts.merged)) tables.merged.set(lineageId, best.facts.absorbed);
  }
  return tables;
}
