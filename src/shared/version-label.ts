// The labels of versions ("1.4"), as the history, the listing and the pages all show them.

import { textOr } from './plain.ts';

/** The leading "M.N"; a label of any other form counts as 1.0. */
export function readLabel(label: unknown): { major: number; minor: number } {
  const [, major = '1', minor = '0'] =
    /^\s*(\d+)\.(\d+)/.exec(typeof label === 'number' ? `${label}` : textOr(label)) ?? [];
  return { major: Number(major), minor: Number(minor) };
}

export function bumpVersion(label: unknown, kind: unknown): string {
  const { major, minor } = readLabel(label);
  return kind === 'replacement' ? `${major + 1}.0` : `${major}.${minor + 1}`;
}

interface Placed {
  id: string | null;
  version_seq: number | null;
  created_at: string;
}

/** Oldest first. */
export function orderLineage<Version extends Placed>(versions: readonly Version[] = []): Version[] {
  return versions.toSorted(
    (a, b) =>
      (a.version_seq ?? 0) - (b.version_seq ?? 0) ||
      a.created_at.localeCompare(b.created_at) ||
      (a.id ?? '').localeCompare(b.id ?? ''),
  );
}

interface Labelled {
  id: string | null;
  parent_version_id: string | null;
  version_seq: number | null;
  version: string;
  version_kind?: string;
}

/**
 * Older releases sometimes gave a version its parent's label. Such a label is shown one step on,
 * but not where the parent is an earlier state of the same version: then the two have one number as well.
 */
export function healDisplayVersions<Row extends Labelled>(ordered: readonly Row[]): Row[] {
  const labels = new Map<string, { stored: string; shown: string; seq: number | null }>();
  return ordered.map((row) => {
    const stored = row.version;
    const parent = labels.get(row.parent_version_id ?? '');
    const isSameVersion = typeof row.version_seq === 'number' && row.version_seq === parent?.seq;
    const repeats = parent && !isSameVersion && stored !== '' && (stored === parent.stored || stored === parent.shown);
    const shown = repeats ? bumpVersion(parent.shown, row.version_kind) : stored;
    if (row.id) labels.set(row.id, { stored, shown, seq: row.version_seq });
    return shown === stored ? row : { ...row, version: shown };
  });
}
