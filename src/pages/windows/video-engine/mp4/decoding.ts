// A decoder as a plain loop: chunks go in as there is room, and what comes out is taken in order.

interface Decoder<Chunk> extends EventTarget {
  readonly decodeQueueSize: number;
  readonly state: CodecState;
  decode(chunk: Chunk): void;
  flush(): Promise<void>;
  close(): void;
}

interface Decoding<Chunk, Output> {
  /** Makes and configures the decoder. */
  start(callbacks: { output(output: Output): void; error(error: DOMException): void }): Decoder<Chunk>;
  chunks: AsyncIterable<Chunk>;
  /** How many chunks may wait inside the decoder. */
  queueLimit: number;
}

/** The caller closes what it is given. What it never got is closed here, however the loop ends. */
export async function* decoded<Chunk, Output extends { close(): void }>(job: Decoding<Chunk, Output>) {
  const ready: Output[] = [];
  let failure: unknown;
  let wake = () => {};

  function output(result: Output): void {
    ready.push(result);
    wake();
  }

  function error(cause: unknown): void {
    failure ??= cause;
    wake();
  }

  async function* takeUntil(isEnough: () => boolean) {
    for (;;) {
      for (let next = ready.shift(); next; next = ready.shift()) yield next;
      if (failure) throw failure;
      if (isEnough()) return;
      await new Promise<void>((resolve) => {
        wake = resolve;
      });
    }
  }

  const decoder = job.start({ output, error });
  decoder.addEventListener('dequeue', () => wake());
  try {
    for await (const chunk of job.chunks) {
      yield* takeUntil(() => decoder.decodeQueueSize <= job.queueLimit);
      decoder.decode(chunk);
    }
    // Taken while it flushes: a decoder with few buffers stands still until its pictures are closed.
    let isFlushed = false;
    decoder.flush().then(() => {
      isFlushed = true;
      wake();
    }, error);
    yield* takeUntil(() => isFlushed);
  } finally {
    if (decoder.state !== 'closed') decoder.close();
    for (const left of ready) left.close();
  }
}
