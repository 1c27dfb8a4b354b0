// The library as the pages see it: folders, SOP rows and process rows.
// A folder path is relative to the library, its names joined by "/"; the root is the empty text.

/** What the last look at a lineage's files found that needs attention. */
export interface Drift {
  drifted: boolean;
  autoFixable: number;
  needsConfirm: number;
  needsDecision: number;
}

/** A new version that waits to be published. */
export interface ProposalSummary {
  id: string;
  lineage_id: string;
  parent_version_id: string | null;
  version: string;
  title: string;
  proposed_by: string;
  created_at: string;
  updated_at: string;
}

/** One SOP package. */
export interface ListingRow {
  /**
   * What requests name this very file by: its document id, or a token of its place ("lcopy." …) when it has
   * none yet (still downloading) or shares it with the main row.
   */
  id: string;
  title: string;
  /** The file's stem and ".json". */
  filename: string;
  html_filename: null;
  folder: string;
  created_at: string;
  updated_at: string;
  /** Null for syncing and unreadable rows. */
  version: string | null;
  versionCount: number;
  department: string;
  category: string;
  author: string;
  tags: string[];
  lineage_id: string | null;
  /** The bytes are not on this disk yet. Such a row has only the fields above, most of them empty. */
  syncing: boolean;
  /** The file is damaged, or may not be read. Such a row is as empty as a syncing one. */
  unreadable?: true;

  parent_version_id?: string | null;
  version_seq?: number | null;
  manifest_rev?: number | null;
  parent_manifest_rev?: number | null;
  parent_opened_updated_at?: string | null;
  manifest_updated_at?: string | null;
  kept_copy?: true;
  kept_from?: string | null;
  /** Another lineage was merged into this one. */
  merged?: boolean;
  /** The lineages of those, by which processes may still name them. */
  absorbed?: string[];

  /** On the main row of an SOP that has several files. */
  altVersionExists?: true;
  copies?: number;
  copy?: true;
  copyLabel?: string;
  /** The id of the copy's main row. */
  copyOf?: string | null;
  /** The document id of a copy whose `id` is a token. */
  docId?: string;

  drift?: Drift | null;
  /** `stale`: proposed on another version than this row's. */
  proposals?: (ProposalSummary & { stale: boolean })[];
  /** Another SOP's file carries the same id. */
  idConflict?: true;
}

/** One process file. */
export interface ProcessRow {
  /** Null for syncing and unreadable rows, like `step_count`. */
  id: string | null;
  type: 'process';
  title: string;
  slug: string;
  filename: string;
  folder: string;
  step_count: number | null;
  created_at: string;
  updated_at: string;
  author: string;
  department: string;
  syncing: boolean;
  unreadable?: true;
  copy?: true;
  copyLabel?: string;
}

export interface LibraryFolder {
  path: string;
  name: string;
  /** 1 for a folder in the root. */
  depth: number;
  docs: ListingRow[];
  processes: ProcessRow[];
}

export interface LibraryTree {
  rootDocs: ListingRow[];
  rootProcesses: ProcessRow[];
  /** Every folder at any depth, sorted by path. */
  folders: LibraryFolder[];
}

export type DepartmentRow = Pick<
  ListingRow,
  'id' | 'title' | 'filename' | 'html_filename' | 'created_at' | 'updated_at' | 'version' | 'folder' | 'lineage_id'
> & { altVersionExists: boolean; copy: boolean; copyLabel: string | null };

/** Department → category → rows. The names come from files: read them with `Object.entries`. */
export type Departments = Record<string, Record<string, DepartmentRow[]>>;

export interface LibraryListing {
  departments: Departments;
  tree: LibraryTree;
  /** Where new SOPs and processes are placed. */
  activeFolder: string;
  rootName: string;
  idConflicts: string[];
}

export const allDocs = (tree: LibraryTree): ListingRow[] =>
  tree.rootDocs.concat(tree.folders.flatMap((folder) => folder.docs));

export const allProcesses = (tree: LibraryTree): ProcessRow[] =>
  tree.rootProcesses.concat(tree.folders.flatMap((folder) => folder.processes));

/** Whether the value names a package by its place in the library instead of by its document id. */
export const isLibraryCopyToken = (value: unknown): boolean =>
  typeof value === 'string' && /^lcopy\.[0-9a-f]{16}$/.test(value);

/**
 * The row that each lineage means: its main row, and a copy only when there is no other. One that was merged away means
 * the SOP that it went into.
 */
export function rowsByLineage(tree: LibraryTree): Map<string, ListingRow> {
  const rows = new Map<string, ListingRow>();
  const absorbing = new Map<string, ListingRow>();
  for (const row of allDocs(tree)) {
    if (row.syncing || !row.lineage_id) continue;
    const taken = rows.get(row.lineage_id);
    if (!taken || (taken.copy && !row.copy)) rows.set(row.lineage_id, row);
    if (!row.copy) for (const id of row.absorbed ?? []) absorbing.set(id, row);
  }
  for (const [id, row] of absorbing) if (!rows.has(id)) rows.set(id, row);
  return rows;
}
