// The process in which one PDF or Word file is read. A thread does the reading, and this one watches the memory:
// unpacked streams lie outside the heap that a thread's own limit bounds.

import { Worker } from 'node:worker_threads';
import type { HelperPort } from '../../../desktop/desktop.ts';
import { errorCode, errorMessage } from '../../../shared/errors.ts';
import { fieldsOf, finiteOrNull } from '../../../shared/plain.ts';
import type { ReaderJob, ReaderMessage } from './import-records.ts';
import type { ThreadReply } from './reader-thread.ts';

const WATCH_EVERY_MS = 25;

const isOutOfMemory = (error: unknown) =>
  errorCode(error) === 'ERR_WORKER_OUT_OF_MEMORY' || /out of memory/i.test(errorMessage(error));

function read(job: unknown, post: (message: ReaderMessage) => void): void {
  const { kind, bytes, limits, wantsTrace } = fieldsOf<ReaderJob>(job);
  const limit = (name: keyof ReaderJob['limits']) => finiteOrNull(fieldsOf(limits)[name]) ?? 0;
  const thread = new Worker(new URL('./reader-thread.ts', import.meta.url), {
    workerData: { kind, bytes, wantsTrace },
    resourceLimits: {
      maxOldGenerationSizeMb: limit('maxOldGenerationSizeMb'),
      maxYoungGenerationSizeMb: limit('maxYoungGenerationSizeMb'),
    },
  });

  setInterval(() => {
    if (process.memoryUsage.rss() < limit('maxProcessMb') * 2 ** 20) return;
    post({ type: 'out-of-memory' });
    void thread.terminate();
  }, WATCH_EVERY_MS);

  thread.on('message', (reply: ThreadReply) => {
    if (!reply.ok) return post({ type: 'failed', error: reply.error, name: reply.name });
    const { ok: _, images, ...read } = reply;
    for (const image of images) post({ type: 'picture', image });
    post({ type: 'read', ...read });
  });
  thread.on('error', (error) =>
    post(isOutOfMemory(error) ? { type: 'out-of-memory' } : { type: 'crashed', error: errorMessage(error) }),
  );
  // Only the first outcome counts.
  thread.on('exit', () => post({ type: 'stopped' }));
}

export function serve(port: HelperPort): void {
  port.onMessage((job) => read(job, port.post));
}
