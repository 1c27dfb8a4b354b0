// A proposal, or a change that waits, can outlive its SOP: somebody deleted that, or merged it into another.
// Its text then has a card like a new SOP's, and can become an SOP of its own.

import path from 'node:path';
import type { StoredManifest } from '../../shared/manifest.ts';
import { textOr } from '../../shared/plain.ts';
import type { ArrivalItem, ArrivalNote } from '../../shared/requests/review.ts';
import { shownText } from '../kit/shown-text.ts';
import { docIdOrNull } from '../packages/ids.ts';
import { OSTREL_EXT } from '../storage/library-names.ts';
import { firstVersionFields } from '../versions/removing/split.ts';
import { fieldsNamed } from '../versions/removing/tip-lists.ts';
import { manifestOrNull, removeSeen, startRun } from '../versions/store.ts';
import { heldSummary } from './arrivals/listing.ts';
import { EDIT_MARKERS, heldChangeKind } from './changes/change-record.ts';
import type { Lookups } from './lookups.ts';
import { lineageDirs, proposalsIn } from './proposals/pending-area.ts';
import type { ReviewSurroundings } from './surroundings.ts';

export type Orphans = ReturnType<typeof createOrphans>;

const NOTE: ArrivalNote = Object.freeze({
  code: 'sop-gone',
  notice: 'The SOP this was made for is no longer in the library. Approve it to keep it as an SOP of its own.',
});
const NO_TIES: StoredManifest = Object.freeze(fieldsNamed({}, [...EDIT_MARKERS, 'pending_publish', 'proposed_by']));

/** Nobody's sync client takes longer to bring an SOP after the text that was written for it. */
const AWAITED_FOR_MS = 7 * 24 * 60 * 60_000;

export function createOrphans({ area, library, documents, hasEnded }: ReviewSurroundings, lookups: Lookups) {
  const { index } = library;

  async function hasLainLong(file: string): Promise<boolean> {
    const found = await area()
      .files.lstat(file)
      .catch(() => null);
    return found !== null && area().clock.now() - found.ctimeMs > AWAITED_FOR_MS;
  }

  /** False while the SOP for which `file` was written may only be on its way here, or in the cloud. */
  async function hasGone(lineageId: string, file: string): Promise<boolean> {
    if (index.pathsOfLineage(lineageId).length > 0) return false;
    for (const unread of library.filesWithoutLineage()) {
      if ((index.lastKnownLineageAt(unread) ?? lineageId) !== lineageId) continue;
      if ((await library.probe(unread)).facts === 'syncing') return false;
    }
    return !hasEnded || index.hasKnownLineage(lineageId) || (await hasLainLong(file)) || hasEnded(lineageId);
  }

  const proposalCard = (manifest: StoredManifest): ArrivalItem => ({
    ...heldSummary(manifest),
    owner: '',
    madeBy: shownText(manifest.proposed_by),
    mine: false,
    review: NOTE,
    mtimeMs: Date.parse(textOr(manifest.updated_at)) || 0,
  });

  async function orphansIn(dir: string): Promise<ArrivalItem[]> {
    if (index.pathsOfLineage(path.basename(dir)).length > 0) return [];
    const orphans: ArrivalItem[] = [];
    for (const manifest of await proposalsIn(area(), dir, index.pathOf))
      if (await isOrphan(path.join(dir, manifest.id + OSTREL_EXT))) orphans.push(proposalCard(manifest));
    return orphans;
  }

  async function isChangeOrphan({ id, kind, lineageId }: ArrivalItem): Promise<boolean> {
    if (!kind || index.pathsOfLineage(lineageId).length > 0) return false;
    const held = await lookups.heldFor(id);
    return held !== null && hasGone(lineageId, held.file);
  }

  /** The held items, those without an SOP marked, and after them the proposals without one. */
  async function withOrphans(held: ArrivalItem[]): Promise<ArrivalItem[]> {
    if (!lookups.scope().land) return held;
    const items: ArrivalItem[] = [];
    for (const item of held) items.push((await isChangeOrphan(item)) ? { ...item, review: NOTE } : item);
    // One that was being released when the program died has both files.
    for (const dir of await lineageDirs(area()))
      items.push(...(await orphansIn(dir)).filter(({ id }) => !held.some((item) => item.id === id)));
    return items;
  }

  /** Only to those who may add SOPs to the library is it one. */
  const isOrphan = async (proposal: string): Promise<boolean> =>
    lookups.scope().land && hasGone(path.basename(path.dirname(proposal)), proposal);

  async function proposalFor(id: string): Promise<string | null> {
    const file = await lookups.proposalPathFor(id);
    return file !== null && (await isOrphan(file)) ? file : null;
  }

  /** The file of a change or a proposal that has lost its SOP, with the lineage. */
  async function find(id: string): Promise<{ file: string; lineageId: string } | null> {
    if (!lookups.scope().land) return null;
    const file = (await lookups.heldFor(id))?.file ?? (await lookups.proposalPathFor(id));
    const manifest = file && (await manifestOrNull(area(), file));
    if (!manifest || !(manifest.pending_publish === true || heldChangeKind(manifest))) return null;
    const lineageId = docIdOrNull(manifest.lineage_id);
    if (lineageId === null || !(await hasGone(lineageId, file))) return null;
    // It may only have been late, and a walk of a moment ago does not know.
    await index.refresh();
    return (await hasGone(lineageId, file)) ? { file, lineageId } : null;
  }

  /**
   * Makes an orphan a new SOP that waits, under the id that it has. Nothing happens to anything else. It takes no
   * clock, so that two computers that do this make the same file.
   */
  async function release(id: string): Promise<void> {
    const orphan = await find(id);
    if (!orphan) return;
    await documents.lineageLocks.run(orphan.lineageId, async () => {
      const seen = await area().packages.seePackage(orphan.file);
      const { title, updated_at } = seen.manifest;
      const first = firstVersionFields(textOr(seen.manifest.id), textOr(title), textOr(updated_at));
      const fields = { ...first, ...NO_TIES, version_pending: true };
      if (seen.manifest.pending_publish !== true) {
        return area().packages.stampInto(seen.file, seen, fields, seen.signature);
      }
      const dir = await lookups.ownDir();
      if (dir === null) throw new Error('the owner folder could not be made');
      const run = startRun(area());
      await run.packages.stampInto(path.join(dir, id + OSTREL_EXT), seen, fields, 'absent');
      await removeSeen(run, seen);
    });
  }

  return { withOrphans, isOrphan, proposalFor, release };
}
