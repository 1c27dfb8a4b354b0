// One run at a time. Whoever asks during a run may know something that it does not, so all such requests together
// bring one more run, and get that one's answer.

export interface FoldedRuns<Answer> {
  run(): Promise<Answer>;
  underWay(): Promise<Answer> | null;
}

/** A request under another key waits for nothing: the work has to drop what it finds once its key has changed. */
export function foldRuns<Answer>(work: () => Promise<Answer>, keyOf: () => unknown = () => null): FoldedRuns<Answer> {
  let current: { key: unknown; again: boolean; answer: Promise<Answer> } | null = null;

  function begin(key: unknown): Promise<Answer> {
    const { promise, resolve, reject } = Promise.withResolvers<Answer>();
    const own = { key, again: true, answer: promise };
    current = own;
    async function untilNobodyAsks(): Promise<Answer> {
      try {
        for (;;) {
          own.again = false;
          const answer = await work();
          if (!own.again || current !== own) return answer;
        }
      } finally {
        if (current === own) current = null;
      }
    }
    untilNobodyAsks().then(resolve, reject);
    return promise;
  }

  return {
    run() {
      const key = keyOf();
      if (!current || current.key !== key) return begin(key);
      current.again = true;
      return current.answer;
    },
    underWay: () => current?.answer ?? null,
  };
}
