// The words on an item's card and row.

import { counted } from '../../../shared/counted.ts';
import type { ListingRow, ProcessRow } from '../../../shared/listing.ts';
import { formatShortDate } from '../../rules/dates.ts';
import { isProcessItem, type LibraryItem } from '../../rules/library-items.ts';

/** People make copies, and so do sync programs. */
const COPY_TIP = 'A second copy of this SOP. Open it to check it, and delete whichever you don’t need.';

/**
 * An empty or missing creation date falls back to the last change.
 */
export const dateText = (item: LibraryItem) => formatShortDate(item.created_at || item.updated_at);
/** By which "Last modified" sorts, where it is another day than the one that stands there. */
export function modifiedTip(item: LibraryItem): string | undefined {
  // Compared as formatted text, so two times that read alike give no tip. Nor does an item without
  // created_at, whose shown date is already updated_at.
  const modified = formatShortDate(item.updated_at);
  return modified && modified !== dateText(item) ? `Last modified ${modified}` : undefined;
}
/**
 * Syncing hides the author; a blank author becomes a dash.
 */
export const creatorText = (item: LibraryItem) => (item.syncing ? 'Syncing…' : item.author.trim() || '—');
export const versionOf = (row: ListingRow) => row.version || '1.0';

export function stepsText({ syncing, step_count }: ProcessRow): string {
  if (syncing) return 'In cloud';
  // Null is tested by itself so that a count of 0 still goes to counted.
  return step_count === null ? '—' : counted(step_count, 'step');
}

/**
 * A missing or blank label, or one that is just "Copy", gets the general tip. Any other label is
 * its own tip.
 */
export function copyTexts({ copyLabel }: LibraryItem): { text: string; tip: string } {
  const text = copyLabel?.trim() || 'Copy';
  return { text, tip: text === 'Copy' ? COPY_TIP : text };
}

/**
 * The order of the checks differs by kind: a process that is both unreadable and syncing reports
 * unreadable, an SOP reports syncing. An identity conflict comes last, and only for SOPs.
 */
export function itemTip(item: LibraryItem): string | undefined {
  if (isProcessItem(item)) {
    if (item.unreadable)
      return 'Ostrel couldn’t read this process file. If it lives in cloud storage it may still be downloading.';
    return item.syncing ? 'In your cloud storage — click to download and open.' : undefined;
  }
  if (item.syncing) return 'Still syncing from your cloud storage…';
  if (item.unreadable) return 'Ostrel couldn’t read this SOP’s file.';
  return item.idConflict ? 'Another SOP’s file carries the same identity. Each still opens as itself.' : undefined;
}
