// Opening, editing and taking apart a process while it waits.

import { hasBlurredText } from '../../../shared/blurred-runs.ts';
import { fieldsOf, isOneOf, listOf, type PlainRecord, textOr } from '../../../shared/plain.ts';
import type { Process } from '../../../shared/process.ts';
import { failure } from '../../../shared/reply.ts';
import type { ReplyOf } from '../../../shared/requests/declared.ts';
import { isValidDocId } from '../../packages/ids.ts';
import { OVERTAKEN, processChangedElsewhere } from '../../process-requests/writing.ts';
import { manifestOrNull } from '../../versions/store.ts';
import { lineageOfHeld } from '../arrivals/held-sops.ts';
import { readWaiting } from '../arrivals/markers.ts';
import type { Lookups } from '../lookups.ts';
import type { ReviewSurroundings } from '../surroundings.ts';
import {
  dropFromEach,
  GONE_MEANWHILE,
  NOT_IN_REVIEW,
  readHeldProcess,
  removeHeldProcess,
  replaceHeldProcess,
} from './held-processes.ts';

/**
 * The page may have been open since before a draft's title was blurred. No listing names the drafts, so the held
 * process is the one that knows.
 */
function withBlurredTitles({ steps }: Process, sent: PlainRecord): PlainRecord {
  // Keyed by lineage, not by position, because the page may have moved, added or removed steps. If
  // two steps share a lineage, the later blurred title counts for both.
  const blurred = new Map<unknown, string>();
  for (const step of steps) {
    if ('title_snapshot' in step && hasBlurredText(step.title_snapshot))
      blurred.set(step.ref_lineage_id, step.title_snapshot);
  }
  const shown = (step: unknown) => {
    const title_snapshot = blurred.get(fieldsOf(step).ref_lineage_id);
    // Only the title is replaced; all else in the step stays as the page sent it.
    return title_snapshot === undefined ? step : { ...fieldsOf(step), title_snapshot };
  };
  return { ...sent, steps: listOf(sent.steps).map(shown) };
}

export function createHeldProcessRequests({ area, documents, processes, log }: ReviewSurroundings, lookups: Lookups) {
  // Area and keys are asked for on every call, so a changed role counts from the next request on.
  const find = (id: string) => readHeldProcess(area(), lookups.visibleKeys(), id);

  async function open(id: string): Promise<ReplyOf<'arrivals-process-open'>> {
    const found = await find(id);
    if (!found) return failure(NOT_IN_REVIEW);
    const { process, hand, owner } = found;
    const view = await processes().processStepsView(process, { token: id });
    const held = { id, mine: lookups.ownReadKeys().includes(owner), hand, waiting: await readWaiting(area(), found) };
    // `slug`, `folder` and `held` stand after the view, so they win over fields of the same name
    // in it.
    return { ok: true, process, ...view, slug: null, folder: '', held };
  }

  // The lock puts savings of one process in this program in a row, with the read inside it. Other
  // computers know nothing of the lock; the comparison in replaceHeldProcess is there for them.
  const update = (id: string, request: unknown) =>
    documents.lineageLocks.run(`process:${id}`, async (): Promise<ReplyOf<'arrivals-process-update'>> => {
      const sent = fieldsOf(request);
      const held = await find(id);
      if (!held) return failure(NOT_IN_REVIEW);
      // Catches what was saved between the opening of the page and this read. What is saved
      // between this read and the write is caught by replaceHeldProcess.
      if (held.process.updated_at !== textOr(sent.expectUpdatedAt))
        return failure(processChangedElsewhere().message, OVERTAKEN);
      // The blurred titles go in before the edit, or an old page would write the readable title
      // back into the file.
      const edited = await processes().editProcess(held.process, withBlurredTitles(held.process, sent));
      if (!edited.ok) return edited;

      const written = await replaceHeldProcess(area(), held, edited.process);
      if (written.ok) return { ok: true, id, held: true };
      log(`saving a held process failed: ${written.error}`);
      // The page gets these two codes as they are. Any other error is only in the log, and the
      // page gets a general sentence.
      return isOneOf([OVERTAKEN, 'gone'], written.code) ? written : failure('The process could not be saved.');
    });

  async function ungroup(id: string): Promise<ReplyOf<'arrivals-process-ungroup'>> {
    const held = await find(id);
    // Only the process file and its markers go. The SOPs that it grouped are not touched and go on
    // waiting.
    return held ? removeHeldProcess(area(), held, area().trash) : failure(GONE_MEANWHILE);
  }

  async function removeMember(id: string, request: unknown): Promise<ReplyOf<'arrivals-process-remove-member'>> {
    const { docId } = fieldsOf(request);
    if (!isValidDocId(docId)) return failure('Invalid id');
    const member = await lookups.heldFor(docId);
    // Steps name their SOPs by lineage, but the request may carry the id of a held package, so
    // that is translated first. An id without a readable held package is taken for a lineage
    // itself.
    const manifest = member && (await manifestOrNull(area(), member.file));
    return dropFromEach(area(), lookups.visibleKeys(), [manifest ? lineageOfHeld(manifest) : docId], [id]);
  }

  return { open, update, ungroup, removeMember };
}
