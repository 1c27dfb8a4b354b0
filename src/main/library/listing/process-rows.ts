// The rows of the process files that a walk found. No file is ever left out, whatever state it is in.

import type { ProcessRow } from '../../../shared/listing.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { shownText } from '../../kit/shown-text.ts';
import { sideBySide } from '../../kit/side-by-side.ts';
import { detectProcessFileState, type ProcessFileState } from '../../processes/process-file.ts';
import { copyLabel } from '../../storage/cloud/conflict-names.ts';
import { PROCESS_EXT } from '../../storage/library-names.ts';
import { FILES_AT_ONCE, filesIn, type WalkedFile, type WalkedFolder } from './library-walk.ts';
import { originalsFirst } from './originals.ts';
import { isoTime } from './sop-rows.ts';

/**
 * Files are examined a few at a time, but copies can be told only once all rows exist, since files
 * sharing an id may lie in different folders.
 */
export async function processRows(folders: WalkedFolder[], log: LogLine, platform: NodeJS.Platform) {
  const files = folders.flatMap((folder) => filesIn(folder, PROCESS_EXT));
  const found = await sideBySide(files, FILES_AT_ONCE, async (file) => {
    const state = await detectProcessFileState(file.abs, { cloud: file.cloud, hasStub: file.hasStub, platform, log });
    const row = rowOf(file, state);
    if (row.unreadable) log(`[walk] ${row.filename}: materialized but unparseable — surfacing as an unreadable row`);
    // The row counts as syncing whenever the file is not materialized, even if the state itself
    // does not say so. The log keeps the reason for that difference.
    if (row.syncing && !state.syncing) {
      log(`[walk] ${row.filename}: ${state.reason} — surfacing as a cloud row (fail-open) rather than dropping it`);
    }
    // The row has no field for the place, yet markCopies needs it to find the original.
    return { row, place: state.process?.place ?? '' };
  });
  markCopies(found);
  return found.map(({ row }) => row);
}

/**
 * A row is either syncing or unreadable, never both: the first needs a file that is not
 * materialized, the second one that is but gave no process. Without a process the title is the
 * stem, and the date comes from the file's own times.
 */
function rowOf({ stem, folder }: WalkedFile, state: ProcessFileState): ProcessRow {
  const { process, materialized } = state;
  return {
    id: process?.id ?? null,
    type: 'process',
    title: shownText(process?.title) || stem,
    slug: stem,
    filename: stem + PROCESS_EXT,
    folder,
    step_count: process?.steps.length ?? null,
    created_at: shownText(process?.created_at),
    updated_at: shownText(process?.updated_at || process?.created_at) || isoTime(state.mtimeMs || state.birthtimeMs),
    author: shownText(process?.author),
    department: shownText(process?.department),
    syncing: !materialized,
    ...(materialized && !process && { unreadable: true }),
  };
}

function markCopies(found: { row: ProcessRow; place: string }[]): void {
  for (const [id, sharing] of Map.groupBy(found, ({ row }) => row.id)) {
    // Files whose id is unknown all fall into one group, though nothing says that they belong
    // together. Without this, all but one would be marked as copies.
    if (id === null) continue;
    const twins = sharing.map(({ row, place }) => {
      const { folder, slug: stem, title, updated_at: manifest_updated_at } = row;
      return { folder, stem, facts: { title, manifest_updated_at, place }, row };
    });
    // The first is the original and stays unmarked; of three files with one id, two become copies.
    // Each twin carries its row along, so marking it changes the row that processRows returns.
    for (const { row } of originalsFirst(twins).slice(1)) {
      row.copy = true;
      row.copyLabel = copyLabel(row.slug);
    }
  }
}
