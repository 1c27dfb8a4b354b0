// Brings down the SOPs of a process that are still in the cloud, one at a time and in the order of its steps.
// A file that is not here does not tell its lineage, so an unlisted member has to be guessed and then checked.

import path from 'node:path';
import { errorMessage } from '../../shared/errors.ts';
import { allDocs, type LibraryTree, type ListingRow, rowsByLineage } from '../../shared/listing.ts';
import { isSopStep, type Process } from '../../shared/process.ts';
import type { CascadeSummary } from '../../shared/requests/processes.ts';
import { pathExists } from '../kit/files.ts';
import { sideBySide } from '../kit/side-by-side.ts';
import { FILES_AT_ONCE } from '../library/listing/library-walk.ts';
import { deriveStem } from '../packages/ids.ts';
import { OSTREL_EXT } from '../storage/library-names.ts';
import type { ProcessSurroundings } from './surroundings.ts';

const CASCADE_MAX_CANDIDATES = 40;

export interface MemberOpenOptions {
  /** Names the open in its progress events. Without one, none are sent. */
  token?: string;
  signal?: AbortSignal;
}

interface Member {
  lineageId: string;
  title: string;
}

/** "absent": not found, and nothing is on its way that it could be. */
type Outcome = 'alreadyLocal' | 'hydrated' | 'failed' | 'unresolved' | 'absent' | 'cancelled';

const stemOf = (row: ListingRow) => path.basename(row.filename, '.json');

/** By folder and stem: two folders may each hold a package of that name. */
export const packageOfRow = (root: string, row: ListingRow) => path.join(root, row.folder, stemOf(row) + OSTREL_EXT);

const membersOf = ({ steps }: Pick<Process, 'steps'>): Member[] =>
  steps
    .filter(isSopStep)
    .flatMap(({ ref_lineage_id: lineageId, title_snapshot: title }) => (lineageId ? [{ lineageId, title }] : []));

/** Guesses, for one open, which file an unlisted member may be. No placeholder is offered twice. */
function createGuesser({ library: { index }, root, files }: ProcessSurroundings, placeholders: ListingRow[]) {
  const unclaimed = new Set(placeholders);

  function claimByTitle(title: string): string | null {
    const stem = deriveStem(title);
    const row = unclaimed.values().find((one) => [stemOf(one), stemOf(one).replace(/_\d\d$/, '')].includes(stem));
    return row && unclaimed.delete(row) ? packageOfRow(root(), row) : null;
  }

  return async ({ lineageId, title }: Member): Promise<string | null> => {
    // The first version of an SOP has the id of its lineage.
    const known = [...index.siblingsOf(lineageId).map((sibling) => sibling.path), index.lastKnownPathOf(lineageId)];
    for (const file of known) if (file && (await pathExists(file, files))) return file;
    return title ? claimByTitle(title) : null;
  };
}

/** The lineages whose listed package is on this disk. That is nearly all of them, so they are looked at side by side. */
async function lineagesHere({ documents, root }: ProcessSurroundings, rows: ListingRow[]): Promise<Set<string | null>> {
  const away = await sideBySide(rows, FILES_AT_ONCE, (row) =>
    documents.isPlaceholder(packageOfRow(root(), row)).catch(() => true),
  );
  return new Set(rows.filter((_, at) => !away[at]).map((row) => row.lineage_id));
}

export async function cascadeHydrateMembers(
  around: ProcessSurroundings,
  process: Pick<Process, 'steps'>,
  tree: LibraryTree,
  { token, signal }: MemberOpenOptions,
): Promise<CascadeSummary> {
  const { documents, packages, root, send } = around;
  const log = (line: string) => around.log(`[process-cascade] ${line}`);
  const members = membersOf(process);
  const total = members.length;
  const summary = { total, alreadyLocal: 0, hydrated: 0, failed: 0, unresolved: 0, cancelled: false, capped: false };
  if (total === 0) return summary;

  const listed = rowsByLineage(tree);
  const placeholders = allDocs(tree).filter((row) => row.syncing);
  const notFound: Outcome = placeholders.length > 0 ? 'unresolved' : 'absent';
  const guess = createGuesser(around, placeholders);
  const here = await lineagesHere(around, [
    ...new Set(members.flatMap(({ lineageId }) => listed.get(lineageId) ?? [])),
  ]);
  const run = { done: 0, searched: 0, downloading: false };

  /** Any progress covers the window, so there is none until something really comes down. */
  function report(): void {
    if (token && run.downloading) send('process-cascade-progress', { token, done: run.done, total });
  }

  function onStart(): void {
    if (run.downloading) return;
    run.downloading = true;
    report();
  }

  async function download(file: string): Promise<Outcome> {
    const reply = await documents.hydratePathIfPlaceholder(file, { signal, onStart });
    if (!reply.ok) return reply.cancelled ? 'cancelled' : 'failed';
    return reply.hydrated ? 'hydrated' : 'alreadyLocal';
  }

  async function searchFor(member: Member): Promise<Outcome> {
    summary.capped ||= run.searched >= CASCADE_MAX_CANDIDATES;
    const file = summary.capped ? null : await guess(member);
    if (file === null) return notFound;
    run.searched++;
    const outcome = await download(file);
    if (outcome === 'cancelled' || outcome === 'failed') return outcome;
    if ((await packages.readManifest(file))?.lineage_id === member.lineageId) return 'hydrated';
    log(`candidate for ${member.lineageId} resolved to a different lineage — discarded`);
    return notFound;
  }

  async function fetch(member: Member): Promise<Outcome> {
    if (signal?.aborted) return 'cancelled';
    if (here.has(member.lineageId)) return 'alreadyLocal';
    const row = listed.get(member.lineageId);
    return row ? download(packageOfRow(root(), row)) : searchFor(member);
  }

  for (const member of members) {
    const outcome = await fetch(member).catch((error: unknown): Outcome => {
      log(`member ${member.lineageId} failed: ${errorMessage(error)}`);
      return 'failed';
    });
    summary.cancelled = outcome === 'cancelled';
    if (outcome === 'cancelled') break;
    if (outcome === 'alreadyLocal' || outcome === 'hydrated') here.add(member.lineageId);
    if (outcome !== 'absent') summary[outcome]++;
    run.done++;
    report();
  }
  log(JSON.stringify(summary));
  return summary;
}
