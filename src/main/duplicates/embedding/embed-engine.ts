// Turns a text into a vector, on this computer. Texts take turns in one hidden window, which is closed when it has
// been idle for a minute, and after every failure: a model that has failed once fails for all later texts.

import type { DeskWindow, Message } from '../../../desktop/desktop.ts';
import type { Cancel, Clock } from '../../../shared/clock.ts';
import { codedError, errorCode, errorMessage } from '../../../shared/errors.ts';
import { fieldsOf, finiteOrNull, type PlainRecord, textOr } from '../../../shared/plain.ts';
import { createQueue } from '../../../shared/queue.ts';
import type { Gate } from '../../gate/gate.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { createLruCache } from '../../kit/lru-cache.ts';
import { EMBEDDING_MODEL } from '../../models/model-rows.ts';
import type { Models } from '../../models/models.ts';
import { EMBED_HOST_URL } from './embed-window.ts';
import { contentHash, readVector, type Vector } from './vector.ts';

/**
 * Counted from the end of the last text, since each new turn cancels the timer.
 */
export const IDLE_DISPOSE_MS = 60_000;
/**
 * Applies to each exchange by itself: once to the start of the page and once to each text. The
 * first text in a new window may therefore wait for two such spans.
 */
export const PATIENCE_MS = 5 * 60_000;
/**
 * The numbers of one vector take 768 × 4 = 3072 bytes, so 2000 of them come to about 6 MB, well
 * below the byte limit.
 */
const CACHE = Object.freeze({ maxEntries: 2000, maxBytes: 24 * 2 ** 20 });
const NOT_RUNNING = 'EMBED_NOT_RUNNING';

export interface EmbedResult {
  vector: Vector;
  cached: boolean;
  /** What the worker spent on the text. */
  ms: number;
}

export type Embed = (text: string) => Promise<Pick<EmbedResult, 'vector'>>;

export interface EmbedEngineDeps {
  gate: Pick<Gate, 'guardedHandle' | 'guardedOn'>;
  models: Pick<Models, 'status'>;
  openWindow(modelDir: string): DeskWindow;
  clock: Clock;
  log: LogLine;
}

interface Session {
  window: DeskWindow;
  /** The one answer that is waited for: a text's by its id, or the start's. */
  awaited: (PromiseWithResolvers<PlainRecord> & { id: number | undefined }) | null;
}

/** Such a failure says nothing about the text: the service could not start, or was ended. */
export const isNotRunning = (error: unknown): boolean => errorCode(error) === NOT_RUNNING;

const disposed = () => codedError(NOT_RUNNING, 'engine disposed');

export function createEmbedEngine({ gate, models, openWindow, clock, log }: EmbedEngineDeps) {
  const cache = createLruCache<string, Vector>(CACHE);
  const inTurn = createQueue();
  // At most one at a time. The queue lets one text in after another, so one `awaited` slot is
  // enough.
  let session: Session | null = null;
  let cancelIdle: Cancel | undefined;
  let lastId = 0;
  /** Grows at every disposal, which also ends the texts that wait their turn. */
  let era = 0;

  // Does nothing unless `ended` is still the current session, so a late event from an earlier
  // window cannot end its successor. The session is cleared before the window is destroyed,
  // because the "closed" event that follows calls this again and must find nothing to do.
  function close(ended: Session | null, why: unknown): void {
    if (!ended || session !== ended) return;
    session = null;
    ended.awaited?.reject(why);
    if (!ended.window.destroyed) ended.window.destroy();
  }

  function exchange(own: Session, id: number | undefined, begin: () => unknown): Promise<PlainRecord> {
    // Set before `begin` runs, so that even an immediate answer finds someone waiting.
    own.awaited = { id, ...Promise.withResolvers() };
    const { promise } = own.awaited;
    // `Promise.try` also catches what `begin` throws synchronously; either way the session closes,
    // and that rejects the promise.
    Promise.try(begin).catch((error: unknown) => close(own, error));
    // The timer starts now, and the function that `after` returns cancels it once the promise
    // settles.
    return promise.finally(clock.after(PATIENCE_MS, () => close(own, new Error('the model did not answer in time'))));
  }

  async function start(inEra: number): Promise<Session> {
    const model = await models.status(EMBEDDING_MODEL);
    if (!model.ok) throw new Error(model.error);
    // A disposal during the status check found no session to close, so the era is the only sign
    // that this start is no longer wanted.
    if (era !== inEra) throw disposed();
    const own: Session = { window: openWindow(model.folder), awaited: null };
    // Set before the page loads, because `sessionOf` must recognise the page when it asks for its
    // configuration and reports ready.
    session = own;
    own.window.page.on('gone', (reason) => close(own, new Error(`the embedding page ended (${reason})`)));
    own.window.on('closed', () => close(own, disposed()));
    // Loading alone does not finish the start: the wait ends with "embed:ready", whose missing id
    // equals the undefined id given here.
    await exchange(own, undefined, () => own.window.page.load(EMBED_HOST_URL));
    return own;
  }

  async function inWindow(text: string, inEra: number): Promise<EmbedResult> {
    if (era !== inEra) throw disposed();
    // A failed start is rethrown with the code that `isNotRunning` looks for, so the caller does
    // not hold it against the text.
    const own =
      session ??
      (await start(inEra).catch((error: unknown) => {
        throw codedError(NOT_RUNNING, errorMessage(error), error);
      }));
    if (session !== own) throw disposed();
    // Ids are never used twice, so a late answer to text 7 cannot settle the wait for text 8.
    const id = ++lastId;
    const result = await exchange(own, id, () => own.window.page.send('embed:request', { id, text }));
    const vector = readVector(result.vector);
    if (!vector) throw new Error('embed returned no vector');
    return { vector, cached: false, ms: finiteOrNull(result.ms) ?? 0 };
  }

  // Looks in the cache twice: at once, and again when its turn comes. If the same text is asked
  // for twice in a row, the second call queues and then finds the vector that the first one
  // stored. The era is taken at the call and not at the turn, so a disposal also ends the texts
  // still queued.
  function embedText(text: string): Promise<EmbedResult> {
    const [hash, inEra] = [contentHash(text), era];
    const fromCache = () => {
      const vector = cache.get(hash);
      return vector && { vector, cached: true, ms: 0 };
    };
    async function embedNow(): Promise<EmbedResult> {
      cancelIdle?.();
      try {
        const result = fromCache() ?? (await inWindow(text, inEra));
        cache.set(hash, result.vector);
        return result;
      } finally {
        // After a failure that closed the session there is no window left to dispose of, so no
        // timer is set.
        if (session) cancelIdle = clock.after(IDLE_DISPOSE_MS, dispose);
      }
    }
    const known = cache.has(hash) && fromCache();
    return known ? Promise.resolve(known) : inTurn(embedNow);
  }

  function dispose(): void {
    // Raised even when there is no session, since a start may still be waiting for the model's
    // status. The engine stays usable: a later text carries the new era and opens a new window,
    // and the cached vectors are kept.
    era++;
    cancelIdle?.();
    if (!session) return;
    const { entries, approxBytes, hits, misses, evictions } = cache.stats();
    const held = `${entries} ${entries === 1 ? 'entry' : 'entries'} (~${Math.round(approxBytes / 1024)} KB)`;
    log(`[embed] dispose: vector cache ${held}, hits=${hits} misses=${misses} evictions=${evictions}`);
    close(session, disposed());
  }

  const sessionOf = ({ page }: Message) => (session?.window.page.id === page.id ? session : null);

  function answered(message: Message, payload: unknown): void {
    const [awaited, report] = [sessionOf(message)?.awaited, fieldsOf(payload)];
    if (awaited?.id === report.id) awaited?.resolve(report);
  }

  gate.guardedHandle('embed:get-config', (message) => sessionOf(message) && { modelId: EMBEDDING_MODEL });
  gate.guardedOn('embed:ready', answered);
  gate.guardedOn('embed:result', answered);
  // Not matched by id: an error from the current page closes the whole session, which rejects
  // whatever is being waited for.
  gate.guardedOn('embed:error', (message, payload) => {
    if (!sessionOf(message)) return;
    const error = textOr(fieldsOf(payload).error);
    log(`[embed] worker error: ${error}`);
    close(session, new Error(error || 'embed error'));
  });

  return { embedText, dispose };
}
