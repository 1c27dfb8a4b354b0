// Compares all pairs of a library in a thread of its own: that takes seconds, and the thread remembers its scores.

import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { createQueue } from '../../../shared/queue.ts';
import type { Vector } from '../embedding/vector.ts';
import type { Scored, ScoreQuestion } from './score-table.ts';

interface Thread {
  worker: Worker;
  /** The vectors that it holds, and their numbers. */
  numbers: Map<Vector, number>;
  ended: AbortController;
}

export type Comparer = ReturnType<typeof createComparer>;

export function createComparer() {
  const inTurn = createQueue();
  let thread: Thread | null = null;
  let lastNumber = 0;

  function end(own = thread): void {
    if (thread === own) thread = null;
    own?.ended.abort();
    void own?.worker.terminate();
  }

  function start(): Thread {
    const worker = new Worker(new URL('score-worker.ts', import.meta.url), { execArgv: [] });
    const own: Thread = { worker, numbers: new Map(), ended: new AbortController() };
    worker.on('error', () => end(own)).on('exit', () => end(own));
    return own;
  }

  async function ask(vectors: readonly Vector[], floor: number): Promise<Scored[]> {
    thread ??= start();
    const { worker, numbers: held, ended } = thread;
    const numbers = new Map(vectors.map((vector) => [vector, held.get(vector) ?? ++lastNumber]));
    const question: ScoreQuestion = {
      members: vectors.map((vector) => numbers.get(vector) ?? 0),
      fresh: [...numbers].filter(([vector]) => !held.has(vector)).map(([vector, number]) => [number, vector]),
      floor,
    };
    thread.numbers = numbers;
    worker.ref();
    worker.postMessage(question);
    const [pairs] = await once(worker, 'message', { signal: ended.signal });
    worker.unref();
    return pairs;
  }

  return {
    /** The pairs that score at least `floor`. Whatever is left out of `vectors` is forgotten. */
    pairsOf: async (vectors: readonly Vector[], floor: number): Promise<Scored[]> =>
      vectors.length < 2 ? [] : inTurn(() => ask(vectors, floor)),
    stop: (): void => end(),
  };
}
