// The words around versions: how each kind is called, and how an SOP that is made from a version is named.

import type { HistoryRow, VersionHistory } from '../../shared/requests/versions.ts';
import { MAX_SOP_TITLE, titleKey } from '../../shared/sop-title.ts';
import type { DocumentView } from '../../shared/sop-view.ts';

const KIND_LABELS = new Map([
  ['replacement', 'New process'],
  ['revert', 'Restored'],
  ['merge', 'Merged'],
]);

const MOST_NAMES_TRIED = 9999;

export function kindLabel({ version_kind }: HistoryRow, isFirst: boolean): string {
  return isFirst && !version_kind ? 'Initial' : (KIND_LABELS.get(version_kind ?? '') ?? 'Revised');
}

/** Newest first. An SOP without a history is its own only version. */
export function shownVersions(
  history: VersionHistory | null,
  doc: Pick<DocumentView, 'id' | 'slug' | 'version' | 'title' | 'created_at'> | null,
): HistoryRow[] {
  if (history && history.versions.length > 0) return history.versions.toReversed();
  if (!doc) return [];
  const { version, title, created_at } = doc;
  return [{ id: doc.id ?? doc.slug, version, title, created_at, parent_version_id: null, version_seq: 1, isTip: true }];
}

/** Whether the file that is open is a copy. The SOP's versions are changed in the main file alone. */
export const isOpenCopy = (rows: readonly HistoryRow[] = []): boolean => rows.some(({ isTip, copy }) => isTip && copy);

/** The current version is copied out; an earlier one moves. */
export function copySplitLabels({ isTip, versionLabel }: { isTip: boolean; versionLabel: string }) {
  const named = versionLabel ? `version ${versionLabel}` : 'this version';
  const both = { label: 'Extract', title: 'Extract to a new SOP', confirmLabel: 'Extract' };
  return isTip
    ? ({
        ...both,
        mode: 'copy',
        hover: 'Extract: copy the current version into a new SOP. This SOP is not changed.',
        description: `Copies ${named} into a new SOP at v1.0. This SOP is not changed.`,
      } as const)
    : ({
        ...both,
        mode: 'split',
        hover: 'Extract: move this version out into its own new SOP.',
        description: `Moves ${named} into a new SOP at v1.0 and takes it out of this SOP’s history.`,
      } as const);
}

/** "Title (copy)", "Title (copy 2)" … or "Title (v1.2)", "Title (v1.2, 2)" …; empty when all are taken. */
export function defaultNewSopName(
  title: string,
  mode: 'copy' | 'split',
  versionLabel: string,
  titles: readonly string[],
): string {
  const base = [...(title.trim() || 'Untitled')];
  const [tag, separator] = mode === 'copy' ? ['copy', ' '] : [`v${versionLabel || '1.0'}`, ', '];
  const taken = new Set(titles.map(titleKey));
  for (let count = 1; count <= MOST_NAMES_TRIED; count++) {
    const suffix = ` (${tag}${count > 1 ? separator + count : ''})`;
    const name =
      base
        .slice(0, Math.max(1, MAX_SOP_TITLE - [...suffix].length))
        .join('')
        .trim() + suffix;
    if (!taken.has(titleKey(name))) return name;
  }
  return '';
}
