// Many stretches in one request; one that the reply leaves out is asked about alone.

import { type ModelCall, withAskAgainNote } from '../asking/request.ts';
import { ASK_AGAIN_EACH } from './prompts.ts';
import { buildRegionsTriageRequest, type Excerpt, parseRegionsTriageParts, replyShape, type Triage } from './triage.ts';

/**
 * Counted in excerpts. 81 of them make batches of 40, 40 and 1, and that last one goes straight to
 * askOne.
 */
const TRIAGE_BATCH = 40;

export interface Batching {
  duration: number;
  call: ModelCall;
  askOne(excerpt: Excerpt): Promise<Triage>;
  onReject(reason: string): void;
}

async function askTogether(batch: Excerpt[], { duration, call, onReject }: Batching): Promise<(Triage | null)[]> {
  const request = buildRegionsTriageRequest(batch, duration);
  const regions = batch.map(({ region }) => region);
  // The second request goes out only when the first reply is unreadable. A readable reply with
  // gaps returns at once, and triageInBatches fills its nulls through askOne.
  for (const asked of [request, withAskAgainNote(request, ASK_AGAIN_EACH)]) {
    const reply = await call(asked);
    const answers = parseRegionsTriageParts(reply, regions);
    // Numbered from 1, like the keys in the reply. An unreadable reply leaves this undefined,
    // which also counts as a reject below.
    const open = answers?.flatMap((answer, at) => (answer ? [] : at + 1));
    const reason = open ? `excerpt ${open.join(', ')} left without an answer` : 'unreadable';
    if (open?.length !== 0) onReject(`${reason}: ${replyShape(reply)}`);
    if (answers) return answers;
  }
  // With an empty list, answers[at] is undefined for the whole batch, so each excerpt is asked
  // about alone.
  return [];
}

/** The answers come in the order of the excerpts. */
export async function triageInBatches(excerpts: Excerpt[], batching: Batching): Promise<Triage[]> {
  const all: Triage[] = [];
  for (let from = 0; from < excerpts.length; from += TRIAGE_BATCH) {
    const batch = excerpts.slice(from, from + TRIAGE_BATCH);
    const answers = batch.length > 1 ? await askTogether(batch, batching) : [];
    for (const [at, excerpt] of batch.entries()) all.push(answers[at] ?? (await batching.askOne(excerpt)));
  }
  return all;
}
