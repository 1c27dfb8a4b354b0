// From the stretches of activity to the procedures in them, by what was said. One request at a time.

import type { SpeechSegment, TimeRange } from '../../../../shared/recording.ts';
import { stopIfCancelled } from '../../../kit/cancelled.ts';
import { coverageGaps } from '../../signals/activity-regions.ts';
import { transcriptLines } from '../../signals/transcript.ts';
import { where } from '../asking/locate.ts';
import { askUntilUsable, nullIfUnusable, type VideoAiRequest } from '../asking/request.ts';
import { triageInBatches } from '../finding/batches.ts';
import { buildHintRequest, knownIndices, offeredTitle, parseHint } from '../finding/hint.ts';
import { doubtAboutGap, PAD_SECONDS, type PlannedProcedure, planRanges, timesIn } from '../finding/plan.ts';
import { agreeSplit, buildSplitRequest, parseSplit, SPLIT_MIN_SECONDS, SPLIT_VOTES } from '../finding/splits.ts';
import {
  buildGapTriageRequest,
  buildRegionTriageRequest,
  type Excerpt,
  type Procedure,
  parseTriage,
  type Region,
  replyShape,
  spanText,
  type Triage,
} from '../finding/triage.ts';
import { type KeptImport, keyframeTimes } from './kept.ts';

const TRIAGE_CONTEXT_SECONDS = 20;
/** In one search, over all stretches together. */
const GAP_CHECKS_MAX = 4;

/**
 * Takes each segment that overlaps the range, not just those inside it. For 100 to 160 with a
 * margin of 20, one that ends at 81 or starts at 179 counts; one that ends at exactly 80 does not.
 */
const saidIn = ({ segments }: KeptImport, { start, end }: TimeRange, margin = 0): SpeechSegment[] =>
  segments.filter((segment) => segment.end > start - margin && segment.start < end + margin);

const excerptOf = (kept: KeptImport, region: Region): Excerpt => ({
  region,
  transcript: transcriptLines(saidIn(kept, region, TRIAGE_CONTEXT_SECONDS)),
});

/**
 * A null from parse means that the reply cannot be used. It is reported under the request's name
 * before askUntilUsable gets to see it.
 */
function ask<T>({ model }: KeptImport, name: string, request: VideoAiRequest, parse: (reply: string) => T | null) {
  function parseOrTell(reply: string): T | null {
    const value = parse(reply);
    if (value === null) model.onReject(name, 'unreadable');
    return value;
  }
  return askUntilUsable(model.call, request, parseOrTell, { what: `${name} reply` });
}

/**
 * Hands all stretches to triageInBatches, with askOne as the way to ask about a single one.
 * findProcedures looks the answers up by position, so they must come back in the order of the
 * regions.
 */
function triageAll(kept: KeptImport, regions: Region[]): Promise<Triage[]> {
  const { model, recording, link } = kept;

  function onReject(reason: string): void {
    model.onReject('triage', reason);
    link.onProgress({ stage: 'again' });
  }

  function askOne(excerpt: Excerpt): Promise<Triage> {
    const parse = (reply: string) => {
      const triage = parseTriage(reply, excerpt.region);
      if (!triage) onReject(`unreadable: ${replyShape(reply)}`);
      return triage;
    };
    const request = buildRegionTriageRequest(excerpt, recording.duration);
    return askUntilUsable(model.call, request, parse, { what: 'triage reply' }).catch(where('judging', excerpt.region));
  }

  const excerpts = regions.map((region) => excerptOf(kept, region));
  const batching = { duration: recording.duration, call: model.call, askOne, onReject };
  return triageInBatches(excerpts, batching).catch(where('judging'));
}

/** A second look at a busy stretch that the first left out. The import can do without its answer. */
async function recheckGap(kept: KeptImport, gap: Region, marked: Procedure[]): Promise<Procedure[]> {
  const request = buildGapTriageRequest(excerptOf(kept, gap), kept.recording.duration, marked);
  // The order of the two catches matters: nullIfUnusable gets the error as it was thrown, and only
  // what it throws itself goes on to where. A null answer then counts as nothing found.
  const answer = await ask(kept, 'coverage re-check', request, (reply) => parseTriage(reply, gap))
    .catch(nullIfUnusable)
    .catch(where('judging', gap));
  // An offer that raises a doubt is logged and dropped; the others carry gap: true, which tells
  // them from those of the first look.
  return (answer?.procedures ?? []).flatMap((procedure) => {
    const doubt = doubtAboutGap(procedure, kept.recording.actions);
    if (doubt) kept.log(`[video] coverage offer rejected: ${spanText(procedure)} — ${doubt}`);
    return doubt ? [] : { ...procedure, gap: true };
  });
}

async function splitCheck(kept: KeptImport, whole: Procedure, keyframes: number[]): Promise<Procedure[]> {
  const said = saidIn(kept, whole);
  // Too short to hold two tasks, or without words to judge by: it stays whole and costs no
  // request.
  if (whole.end - whole.start < SPLIT_MIN_SECONDS || said.length === 0) return [whole];
  const request = buildSplitRequest(transcriptLines(said), whole);
  const votes: Procedure[][] = [];
  let parts = [whole];
  // The same question is put again until SPLIT_VOTES answers are in, and agreeSplit weighs all of
  // them each time. As soon as they agree on no more than one part, further votes are saved. Each
  // vote is awaited before the next is asked.
  do {
    const vote = ask(kept, 'split-check', request, (reply) => parseSplit(reply, whole, keyframes));
    votes.push(await vote.catch(where('judging', whole)));
    parts = agreeSplit(votes, whole);
  } while (parts.length > 1 && votes.length < SPLIT_VOTES);
  return parts;
}

/** In time order. A silent stretch is one procedure, without asking. */
export async function findProcedures(kept: KeptImport): Promise<PlannedProcedure[]> {
  const narrated = kept.regions.filter(({ silent }) => !silent);
  const answers = await triageAll(kept, narrated);
  const planned: PlannedProcedure[] = [];
  // Shared by all regions: what a gap check finds is added, so that later gap requests are told of
  // it as well.
  const marked = answers.flatMap(({ procedures }) => procedures);
  let gapChecksLeft = GAP_CHECKS_MAX;

  async function refine(region: Region, { procedures, detours }: Triage, keyframes: number[]): Promise<Triage> {
    const found: Procedure[] = [];
    const gaps = coverageGaps(region, [...procedures, ...detours], kept.recording.actions, kept.segments);
    // The slice is cut once, before the counter falls. With 4 checks left, a region with three
    // gaps uses 3, and a later one with two gaps has only its first looked at.
    for (const gap of gaps.slice(0, gapChecksLeft)) {
      gapChecksLeft--;
      const late = await recheckGap(kept, gap, marked);
      found.push(...late);
      marked.push(...late);
    }
    // Only the procedures of the first look are checked for a split; those found in a gap go in as
    // they are.
    for (const procedure of procedures) found.push(...(await splitCheck(kept, procedure, keyframes)));
    return { procedures: found, detours };
  }

  for (const region of kept.regions) {
    const keyframes = timesIn(keyframeTimes(kept), region, PAD_SECONDS);
    // A silent region is not among the narrated, so indexOf gives -1 and the answer is undefined.
    // That is what leads to the whole stretch being taken below.
    const answer = answers[narrated.indexOf(region)];
    const whole = { procedures: [{ title: '', start: region.start, end: region.end }], detours: [] };
    planned.push(...planRanges(answer ? await refine(region, answer, keyframes) : whole, keyframes));
  }
  // Reported only after every region is planned, so a search that fails midway announces no
  // procedures.
  for (const { start, end } of planned) kept.link.onProgress({ stage: 'procedure', start, end });
  return planned;
}

/**
 * Each procedure is described together with all that was said during it. The reply is read as
 * positions in planned, so the list must not be reordered between asking and choosing.
 */
function matchHint(kept: KeptImport, planned: PlannedProcedure[]): Promise<number[]> {
  const described = planned.map((procedure) => {
    const texts = saidIn(kept, procedure).map(({ text }) => text);
    return { ...procedure, said: texts.join(' ') };
  });
  const { hint } = kept.choices;
  // The hint is the user's own text and goes out with the request, so what the review hides is
  // taken out of it too. Without a review it is sent as typed.
  const request = buildHintRequest(kept.review?.redact(hint) ?? hint, described);
  return ask(kept, 'hint-match', request, (reply) => parseHint(reply, planned.length)).catch(where('judging'));
}

/** Those that the hint asks for or, when it asks for none, that the user picks. The others are kept for later. */
export async function chooseProcedures(kept: KeptImport, planned: PlannedProcedure[]): Promise<PlannedProcedure[]> {
  const { link, choices } = kept;
  kept.rest = [];
  // Without a hint everything found is taken, and rest stays empty.
  if (!choices.hint || planned.length === 0) return planned;

  const offers = planned.map((procedure, i) => ({ ...offerOf(procedure, i), procedure }));
  let indices = await matchHint(kept, planned);
  if (indices.length === 0) {
    const answer = await link.gate.awaitChoice({
      reason: 'no-match',
      hint: choices.hint,
      procedures: planned.map(offerOf),
    });
    indices = knownIndices(answer, planned.length);
  }
  // The user may have cancelled while the request or the choice was pending; this stops before
  // rest is filled or a scope is reported.
  stopIfCancelled(link.signal);
  // Filtering planned keeps its order, whatever the order of the indices. Of three procedures,
  // indices [2, 0] give the first and the third, and rest holds the second.
  const chosen = planned.filter((_, i) => indices.includes(i));
  // When nothing is chosen, rest stays empty and the offers are not kept.
  if (chosen.length > 0) kept.rest = offers.filter(({ i }) => !indices.includes(i));
  link.onProgress({ stage: 'scope', chosen });
  return chosen;
}

/**
 * The i is the position in planned, and both the user's answer and rest refer to a procedure by
 * it.
 */
function offerOf(procedure: Procedure, i: number) {
  return { i, title: offeredTitle(procedure), start: procedure.start, end: procedure.end };
}
