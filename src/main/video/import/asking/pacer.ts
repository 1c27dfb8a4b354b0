// Every request of a video import passes here: so many sends and tokens in any minute, two requests at a time, and
// further tries where they may help. The minute is shared by all imports; each has its own tally and its own ceiling.

import type { Clock } from '../../../../shared/clock.ts';
import { finiteOrNull, type PlainRecord } from '../../../../shared/plain.ts';
import { cancelledError, stopIfCancelled } from '../../../kit/cancelled.ts';
import type { LogLine } from '../../../kit/log-file.ts';
import type { Spent } from '../contract.ts';
import { AiCallError, CeilingError, classify, describeError, type FailureClass, httpStatusOf } from './failures.ts';
import type { CallKind } from './request.ts';

export const MAX_CALLS_PER_IMPORT = 60;
export const MAX_INPUT_TOKENS_PER_IMPORT = 800_000;
/** With a quarter more, for what a plan cannot foresee: titles, and asking again. */
const CEILING = Object.freeze({ calls: 1.25 * MAX_CALLS_PER_IMPORT, tokens: 1.25 * MAX_INPUT_TOKENS_PER_IMPORT });

const PACE = Object.freeze({ callsPerMinute: 8, tokensPerMinute: 150_000 });
const CONCURRENCY = 2;
const MAX_ATTEMPTS = 4;
const WINDOW_MS = 60_000;
/**
 * Added to each wait for room: a send at 0 makes way at 60010.
 */
const MARGIN_MS = 10;
const FIRST_BACKOFF_MS = 2000;
/**
 * Shorter waits for room are not reported through onWait; waits before another try are reported
 * whatever their length.
 */
const LONG_WAIT_MS = 1500;

interface PacerDeps {
  clock: Clock;
  log: LogLine;
  random?(): number;
}

export interface PacedCall {
  kind: CallKind;
  estTokens: number;
  signal: AbortSignal;
  onWait(ms: number): void;
}

export type Pacer = ReturnType<typeof createPacer>;
type Send<Reply> = () => Promise<Reply>;

const seconds = (ms: number) => `${(ms / 1000).toFixed(1)}s`;

/** `begin` is given the function that ends the wait, and returns the one that calls it off. */
async function cancellably(signal: AbortSignal, begin: (over: () => void) => () => void): Promise<void> {
  // Has to come first, because an abort listener added to a signal that has already aborted is
  // never called.
  stopIfCancelled(signal);
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const callOff = begin(resolve);
  const cancel = () => {
    callOff();
    reject(cancelledError());
  };
  signal.addEventListener('abort', cancel);
  await promise.finally(() => signal.removeEventListener('abort', cancel));
}

export function createPacer({ clock, log, random = Math.random }: PacerDeps) {
  // Sends of the last minute, oldest first. Window, queue and running count belong to the pacer,
  // so all its sessions share them.
  let window: { t: number; tokens: number }[] = [];
  const queue = new Set<() => void>();
  let running = 0;
  let numbered = 0;

  const pause = (ms: number, signal: AbortSignal) => cancellably(signal, (over) => clock.after(ms, over));

  async function takeSlot(signal: AbortSignal): Promise<void> {
    if (running < CONCURRENCY) {
      running++;
      return;
    }
    await cancellably(signal, (over) => {
      queue.add(over);
      return () => queue.delete(over);
    });
  }

  function passSlotOn(): void {
    const [next] = queue;
    // The place goes straight to the longest waiter and running stays as it is, so a newcomer
    // cannot slip in between. Cancelled waiters have already left the queue.
    if (next && queue.delete(next)) next();
    else running--;
  }

  /** Until enough of the oldest sends have left the window. A request above the budget goes into an empty one. */
  function timeUntilRoom(estTokens: number): number {
    const now = clock.elapsed();
    window = window.filter(({ t }) => t > now - WINDOW_MS);
    let tokens = window.reduce((sum, sent) => sum + sent.tokens, estTokens);
    let wait = 0;
    // Lets the oldest sends go one by one until the new request fits. With 100k sent at 0 s and
    // 40k at 10 s, a request of 30k at 20 s makes 170k; without the first it is 70k, so the wait
    // is 60000 - 20000 + 10 = 40010 ms.
    for (const [left, sent] of window.entries()) {
      if (window.length - left < PACE.callsPerMinute && tokens <= PACE.tokensPerMinute) break;
      tokens -= sent.tokens;
      wait = sent.t + WINDOW_MS - now + MARGIN_MS;
    }
    return wait;
  }

  // Room is worked out again after each pause, since another call may have sent meanwhile. Nothing
  // is awaited between the last check and the push, so two calls cannot take the same room.
  async function admit({ estTokens, signal, onWait }: PacedCall) {
    let told = false;
    for (let ms = timeUntilRoom(estTokens); ms > 0; ms = timeUntilRoom(estTokens)) {
      if (!told && ms >= LONG_WAIT_MS) onWait(ms);
      told ||= ms >= LONG_WAIT_MS;
      await pause(ms, signal);
    }
    stopIfCancelled(signal);
    const sent = { t: clock.elapsed(), tokens: estTokens };
    window.push(sent);
    return sent;
  }

  function retryWait(failure: FailureClass, attempt: number): number {
    // Waits of 2, 4 and 8 seconds, each cut by up to a quarter at random.
    if (!failure.rate) return Math.round(FIRST_BACKOFF_MS * 2 ** Math.min(3, attempt - 1) * (0.75 + 0.25 * random()));
    // Without a usable header, waits out the current minute of the clock: 45 s into it the base is
    // 15 s, and 1 to 5 s come on top.
    const base = failure.retryAfterMs ?? WINDOW_MS - (clock.now() % WINDOW_MS);
    return base + 1000 + Math.floor(random() * 4000);
  }

  // Each attempt is admitted and recorded in the window anew, but the caller's place is held
  // throughout, even during the pauses between attempts.
  async function tryOften<Reply extends { usage: PlainRecord }>(call: PacedCall, send: Send<Reply>) {
    const { kind, estTokens, signal } = call;
    const number = ++numbered;
    for (let attempt = 1; ; attempt++) {
      const note = (what: string) => log(`[video] ai #${number} ${kind} attempt ${attempt} ${what}`);
      const askedAt = clock.elapsed();
      const sent = await admit(call);
      const sentAt = clock.elapsed();
      const cost = `wait ${seconds(sentAt - askedAt)} est_in ${estTokens}`;
      try {
        const reply = await send();
        const input = finiteOrNull(reply.usage.input_tokens) ?? 0;
        const output = finiteOrNull(reply.usage.output_tokens) ?? 0;
        // An answer by rule has asked no model.
        if (reply.usage.input_tokens === 0) window = window.filter((other) => other !== sent);
        note(`ok ${seconds(clock.elapsed() - sentAt)} ${cost} in ${input} out ${output}`);
        return reply;
      } catch (error) {
        // A cancelled call ends as cancelled, not as a failure of the model, whatever error the
        // abort caused in send.
        stopIfCancelled(signal);
        const failure = classify(error);
        const status = httpStatusOf(error) ?? 'error';
        if (!failure.retry || attempt >= MAX_ATTEMPTS) {
          note(`failed ${status} ${cost}: ${describeError(error)}`);
          throw new AiCallError(kind, attempt, error);
        }
        const ms = retryWait(failure, attempt);
        note(`${status} → retry in ${seconds(ms)} est_in ${estTokens}`);
        call.onWait(ms);
        await pause(ms, signal);
      }
    }
  }

  function session() {
    const spent = { calls: 0, inputTokens: 0 };

    async function run<Reply extends { usage: PlainRecord }>(call: PacedCall, send: Send<Reply>): Promise<Reply> {
      stopIfCancelled(call.signal);
      if (spent.calls >= CEILING.calls || spent.inputTokens + call.estTokens > CEILING.tokens) {
        const tokens = `${CEILING.tokens / 1000}k input tokens`;
        throw new CeilingError(`This import reached its limit of ${CEILING.calls} AI requests or about ${tokens}.`);
      }
      // Booked before anything is awaited, so that calls started together cannot pass the ceiling
      // together. Further attempts within one run are not booked again.
      spent.calls++;
      spent.inputTokens += call.estTokens;
      try {
        await takeSlot(call.signal);
        // The place is given back only once it was taken; a call cancelled in the queue fails on
        // the line above and has none to return.
        return await tryOften(call, send).finally(passSlotOn);
      } catch (error) {
        // What got no reply is not paid for, and leaves its room to another try.
        spent.calls--;
        spent.inputTokens -= call.estTokens;
        throw error;
      }
    }

    return { run, spent: (): Spent => ({ ...spent }) };
  }

  return { session };
}
