// What a page may ask about processes. The file's format and the rules of an edit are in the room `processes`;
// this one brings them together with the listing, the locks and the downloads.

import { systemClock } from '../../shared/clock.ts';
import { errorMessage } from '../../shared/errors.ts';
import { fieldsOf } from '../../shared/plain.ts';
import { type Failure, failure } from '../../shared/reply.ts';
import type { GuardedHandle } from '../gate/handle.ts';
import { plainSentenceFor } from '../kit/disk-sentences.ts';
import { diskFiles } from '../kit/files.ts';
import { isValidDocId } from '../packages/ids.ts';
import { nameConflictCopies } from './conflict-copies.ts';
import { createFinder } from './finding.ts';
import { createProcessOpener, isOpenToken } from './opening.ts';
import type { ProcessSurroundings } from './surroundings.ts';
import { createWriter } from './writing.ts';

export type ProcessRequestsRoom = ReturnType<typeof createProcessRequests>;

type Defaulted = 'files' | 'clock' | 'platform';
/**
 * Files, clock and platform may be left out, since they have defaults below; everything else must
 * be handed in.
 */
type Options = Omit<ProcessSurroundings, Defaulted> &
  Partial<Pick<ProcessSurroundings, Defaulted>> & { guardedHandle: GuardedHandle };

export function createProcessRequests({ guardedHandle, ...given }: Options) {
  // `given` is spread last, so that a caller can replace a default. Leave a key out rather than
  // pass undefined, which would replace the default too.
  const around: ProcessSurroundings = { files: diskFiles, clock: systemClock, platform: process.platform, ...given };
  const finder = createFinder(around);
  const writer = createWriter(around, finder);
  const opener = createProcessOpener(around, finder);

  // The error’s own text goes to the log, and the page gets a plain sentence. Used as the
  // rejection handler, it turns a throw into an ordinary failed reply.
  function failed(error: unknown): Failure {
    around.log(`[process] failed: ${errorMessage(error)}`);
    return failure(plainSentenceFor(error));
  }

  guardedHandle('process-save', (_message, payload) => writer.save(fieldsOf(payload)).catch(failed));
  guardedHandle('process-update', (_message, payload) => writer.update(fieldsOf(payload)).catch(failed));
  guardedHandle('process-move', (_message, payload) =>
    writer.move(fieldsOf(payload), fieldsOf(payload).destRel).catch(failed),
  );
  guardedHandle('process-delete', (_message, payload) => writer.remove(fieldsOf(payload)).catch(failed));
  guardedHandle('process-open', (_message, payload) => opener.open(fieldsOf(payload)).catch(failed));
  guardedHandle('process-open-cancel', (_message, token) => {
    if (isOpenToken(token)) opener.cancel(token);
    // Says whether the token was well formed, not whether an opening was stopped.
    return { ok: isOpenToken(token) };
  });
  guardedHandle('process-containing', (_message, payload) => {
    const { lineageId } = fieldsOf(payload);
    // A malformed id is answered with an empty list rather than a failure.
    if (!isValidDocId(lineageId)) return { ok: true, processes: [] };
    return finder.containing(lineageId).then((processes) => ({ ok: true as const, processes }), failed);
  });

  return {
    nameConflictCopies: () => nameConflictCopies(around),
    findProcess: finder.find,
    processStepsView: opener.processStepsView,
    // An error counts as true: if it is unknown whether the old title is gone, the caller must not
    // be told that it is.
    keepsOldTitle: (...sop: Parameters<typeof writer.keepsOldTitle>) => writer.keepsOldTitle(...sop).catch(() => true),
    // For the processes that wait in Review.
    admitProcess: (...held: Parameters<typeof writer.admit>) => writer.admit(...held).catch(failed),
    isAdmitted: writer.isAdmitted,
    // `edit` resolves to the bare process, so the reply is wrapped here; a rejection goes through
    // `failed` like the others.
    editProcess: (...edit: Parameters<typeof writer.edit>) =>
      writer.edit(...edit).then((process) => ({ ok: true as const, process }), failed),
  };
}
