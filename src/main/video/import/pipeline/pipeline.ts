// From one screen recording to SOPs that wait in Review. Nothing goes to the model before the user has said "Start",
// and with the privacy review on, nothing before they have seen it.

import type { ImportResult } from '../../../../shared/video-import.ts';
import { stopIfCancelled } from '../../../kit/cancelled.ts';
import { PassingError } from '../../engine/door.ts';
import { isCeiling, requestInVain } from '../asking/locate.ts';
import { createModel } from '../asking/model.ts';
import { cleanLine } from '../asking/request.ts';
import type { ImportOrder, RunLink, VideoImport } from '../contract.ts';
import { checkBeforeSending } from './check.ts';
import { lookForFaces } from './faces.ts';
import { chooseProcedures, findProcedures } from './find-procedures.ts';
import { judgeNarration, listen, readRecording } from './first-look.ts';
import { doneAt, type KeptImport, type PipelineDeps } from './kept.ts';
import { land } from './landing.ts';
import { createStills } from './stills.ts';
import { settleWriting, writeUpRecording } from './write-up.ts';

/** False when there is nothing to write from. A recording that is read stays open, and is not read again. */
async function prepare(kept: KeptImport): Promise<boolean> {
  const { gate, signal } = kept.link;
  // Set up before the long work, so that a Start given while it still runs can warm the reviewer
  // up early.
  gate.onGo(({ privacy }) => privacy === 'manual' && kept.reviewer.warmUp(signal));

  // A duration of 0 marks a recording not yet read. A retry finds it filled and goes straight on
  // to listening.
  if (kept.recording.duration === 0) await readRecording(kept);
  // This and the check of the regions come before the gate, so a recording with nothing to write
  // ends without asking the user for a Start.
  if (kept.candidates.length === 0) return false;
  await listen(kept);
  judgeNarration(kept);
  await lookForFaces(kept);
  if (kept.regions.length === 0) return false;

  const choices = await gate.awaitGo();
  stopIfCancelled(signal);
  // The hint is cleaned before it is stored, so later stages and the result see the same text.
  kept.choices = { ...choices, hint: cleanLine(choices.hint) };
  return choices.privacy === 'off' || checkBeforeSending(kept);
}

/** Goes on where an earlier try has failed. */
async function goThrough(kept: KeptImport): Promise<void> {
  // The reviewer is closed on success and on failure alike. Once preparation has returned true, a
  // retry skips it, and with it the gate and the review.
  kept.isPrepared ||= await prepare(kept).finally(kept.reviewer.close);
  if (!kept.isPrepared) return;
  // Null means not yet chosen, while an empty list counts as a choice. The search runs only when
  // the choice is still null, so a retry keeps what was picked.
  kept.chosen ??= await chooseProcedures(kept, await findProcedures(kept));
  kept.unwritten ??= await settleWriting(kept, kept.chosen);
  await writeUpRecording(kept, kept.unwritten);
  await land(kept);
}

/** What is not picked now can't be written any more. */
async function writeMore(kept: KeptImport, indices: number[]): Promise<void> {
  // The filter goes through the offers and not the indices, so a repeated index picks once and an
  // unknown one picks nothing.
  const picked = kept.rest.filter(({ i }) => indices.includes(i)).map(({ procedure }) => procedure);
  // With chosen filled, the search is skipped. With unwritten back at null, the writing is settled
  // anew for these picks. What has landed stays, so the result and the group grow.
  Object.assign(kept, { rest: [], chosen: picked, unwritten: null });
  kept.link.onProgress({ stage: 'scope', chosen: picked });
  await goThrough(kept);
}

function begin(order: ImportOrder, deps: PipelineDeps, link: RunLink): KeptImport {
  // A symbol is unique even for equal ids, so the engine can tell the work of this run from that
  // of others when it is disposed of.
  const owner = Symbol(order.id);
  const kept: KeptImport = {
    ...order,
    ...deps,
    link,
    owner,
    model: createModel(deps, () => kept.link),
    stills: createStills({
      ...deps,
      ...order,
      owner,
      // Read at each call, because every retry brings a new link with its own signal.
      signal: () => kept.link.signal,
      momentOf: (t) => doneAt(kept, t),
    }),
    recording: { duration: 0, width: 0, height: 0, keyframes: [], thumbs: [], actions: [] },
    candidates: [],
    transcribedSeconds: 0,
    segments: [],
    regions: [],
    choices: { hint: '', privacy: 'off', keepFaces: false },
    review: null,
    isPrepared: false,
    chosen: null,
    unwritten: null,
    rest: [],
    waiting: [],
    landed: [],
  };
  return kept;
}

function resultOf(kept: KeptImport | undefined): ImportResult {
  if (!kept) return { sops: [], candidates: 0, transcribedSeconds: 0, videoSeconds: 0 };
  const { landed, rest, review } = kept;
  // The start serves only to order the group, and is left out of the result, as the procedure is
  // left out of each offer.
  return {
    sops: landed.map(({ start: _, ...sop }) => sop),
    candidates: kept.candidates.length,
    ...(rest.length > 0 && { rest: rest.map(({ procedure: _, ...offer }) => offer) }),
    ...(kept.choices.hint && { scoped: true }),
    ...(review && { privacy: { redacted: review.figures.redacted, kept: review.figures.kept } }),
    transcribedSeconds: kept.transcribedSeconds,
    videoSeconds: Math.round(kept.recording.duration),
  };
}

export function videoToProcedures(order: ImportOrder, deps: PipelineDeps): VideoImport {
  let kept: KeptImport | undefined;
  // Set on failure. SOPs that wait to land always allow another try; otherwise a prepared import
  // allows it unless it hit the ceiling, and an unprepared one only after a PassingError.
  let canRetry = false;

  async function goOn(link: RunLink, work: (kept: KeptImport) => Promise<void>): Promise<void> {
    if (!kept) return;
    // The link is replaced before any work begins, since the model and the stills reach the signal
    // through kept.
    kept.link = link;
    kept.model.answers.rewind();
    try {
      await work(kept);
    } catch (error) {
      const inVain = requestInVain(error);
      // An answer that led nowhere is forgotten, or the next try would be given the same one
      // again.
      if (inVain) kept.model.answers.forget(inVain);
      // What is written only has to land.
      canRetry = kept.waiting.length > 0 || (kept.isPrepared ? !isCeiling(error) : error instanceof PassingError);
      throw error;
    }
  }

  return {
    async run(link) {
      // Only run makes new state. Retry and more go on with it, and do nothing if run was never
      // called.
      kept = begin(order, deps, link);
      await goOn(link, goThrough);
    },
    retry: (link) => goOn(link, goThrough),
    more: (indices, link) => goOn(link, (material) => writeMore(material, indices)),
    canRetry: () => canRetry,
    refusal: deps.destination.refusal,
    // Can be asked at any time: before run it gives zeros, and after a failure the SOPs that did
    // land.
    result: () => resultOf(kept),
    spent: () => kept?.model.spent() ?? { calls: 0, inputTokens: 0 },
    async release() {
      if (kept) deps.engine.dispose(kept.owner);
    },
  };
}
