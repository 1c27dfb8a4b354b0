// The road of every request that builds: through the send gate, to the library, and only then out of the session.

import { errorCode, errorMessage } from '../../../shared/errors.ts';
import { BLANK_TITLE, ILLUSTRATED_TITLE, type StoredManifest } from '../../../shared/manifest.ts';
import { fieldsOf, textOr } from '../../../shared/plain.ts';
import { type Failure, failure } from '../../../shared/reply.ts';
import type { BlurHold, BuildRequest, NewSopReply } from '../../../shared/requests/capture.ts';
import type { Documents } from '../../documents/documents.ts';
import { sentenceFor } from '../../documents/sentences.ts';
import type { GuardedHandle } from '../../gate/handle.ts';
import { cancelledError, isCancelled } from '../../kit/cancelled.ts';
import { plainSentenceFor } from '../../kit/disk-sentences.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { helperError } from '../../kit/log-words.ts';
import type { Sessions } from '../session/sessions.ts';
import { type BuildContext, type Fragments, removeWorkingDir } from './fragments.ts';
import { readAuthorship, readSequence, readUploadedFiles } from './read-material.ts';
import { type BlurTicket, CaptureHeld, type SendGate } from './send-gate.ts';

export interface NewSopDeps {
  gate: SendGate;
  sessions: Pick<Sessions, 'finish'>;
  writeNew: Documents['writeNew'];
  log: LogLine;
}

export type NewSops = ReturnType<typeof createNewSops>;

/** The reply for whatever a build has thrown. */
export function buildFailure(error: unknown): BlurHold {
  if (error instanceof CaptureHeld) return error.blurHold;
  return failure(plainSentenceFor(error));
}

const CANCELLED = 'Canceled. What you added is still here.';

export function createNewSops({ gate, sessions, writeNew, log }: NewSopDeps) {
  const underWay = new Set<AbortController>();

  /** The SOP is written by now, so a failure here is no failure of the request. */
  function clearFinishedCaptureSession({ sid, used }: BlurTicket): void {
    try {
      sessions.finish(sid, used);
    } catch (error) {
      log(`could not clear the finished capture session: ${errorMessage(error)}`);
    }
  }

  /** Never throws. With `usesSession` the work gets a ticket, and its success takes the used frames out of the session. */
  async function runBuild<Answer extends { ok: boolean }>(
    request: unknown,
    { usesSession }: { usesSession: boolean },
    work: (context: BuildContext) => Promise<Answer>,
  ): Promise<Answer | BlurHold> {
    const issued = usesSession
      ? gate.submitTicket({ anyway: fieldsOf<BuildRequest>(request).blurAnyway === true })
      : null;
    if (issued && 'held' in issued) return issued.held;
    const stopper = new AbortController();
    const { signal } = stopper;
    underWay.add(stopper);
    try {
      const answer = await work({ ...readAuthorship(request), blurTicket: issued?.ticket, signal });
      if (answer.ok && issued) clearFinishedCaptureSession(issued.ticket);
      return answer;
    } catch (error) {
      if (signal.aborted) return failure(CANCELLED);
      // Without the message, which may quote what was sent.
      if (!(error instanceof CaptureHeld)) log(`a build failed: ${helperError(error)}`);
      return buildFailure(error);
    } finally {
      underWay.delete(stopper);
    }
  }

  /** A build that is already being written to the library goes through. */
  function cancelBuilds(): void {
    for (const stopper of underWay) stopper.abort(cancelledError(CANCELLED));
  }

  /** Writes the fragment as a new SOP. Its working folder is gone afterwards, whatever happened. */
  async function storeNewSop(
    built: { ok: true; document: StoredManifest; wd?: string } | Failure,
    defaultTitle: string,
    signal: AbortSignal | undefined,
  ): Promise<NewSopReply> {
    if (!built.ok) return built;
    const title = textOr(built.document.title).trim() || defaultTitle;
    try {
      signal?.throwIfAborted();
      return { ok: true, ...(await writeNew({ ...built.document, title }, built.wd)), title };
    } catch (error) {
      await removeWorkingDir(built.wd);
      if (isCancelled(error)) throw error;
      log(`a new SOP could not be written: ${errorMessage(error)}`);
      // Without a code it is the document's check that speaks, in a sentence of its own.
      return failure(errorCode(error) ? sentenceFor(error, 'create') : errorMessage(error));
    }
  }

  return { runBuild, storeNewSop, cancelBuilds };
}

export function registerBuildRequests(
  handle: GuardedHandle,
  fragments: Fragments,
  { runBuild, storeNewSop, cancelBuilds }: NewSops,
): void {
  handle('capture-submit', (_, request) =>
    runBuild(request, { usesSession: true }, async (context) =>
      storeNewSop(await fragments.buildCaptureFragment(context, 'new'), ILLUSTRATED_TITLE, context.signal),
    ),
  );
  handle('capture-build-manual', (_, request) =>
    runBuild(request, { usesSession: true }, async (context) => {
      const sequence = readSequence(fieldsOf(request).sequence);
      return storeNewSop(await fragments.buildManualFragment(sequence, context, 'new'), BLANK_TITLE, context.signal);
    }),
  );
  handle('capture-build-cancel', () => {
    cancelBuilds();
    return { ok: true };
  });
  handle('capture-upload-images', (_, request) =>
    runBuild(request, { usesSession: false }, async (context) => {
      const { files, ordered } = fieldsOf(request);
      const built = await fragments.buildImagesFragment(readUploadedFiles(files), context, ordered === true);
      return storeNewSop(built, ILLUSTRATED_TITLE, context.signal);
    }),
  );
}
