// The import that can go on: a failed one to be tried again, or a finished one with procedures left to write. It keeps
// its recording and its scratch folder for half an hour.

import type { Cancel, Clock } from '../../../../shared/clock.ts';
import { type Failure, failure } from '../../../../shared/reply.ts';
import type { ImportJob } from '../../../../shared/video-import.ts';
import type { LogLine } from '../../../kit/log-file.ts';
import type { Belongings, ImportMaterial } from './belongings.ts';
import type { Herald } from './herald.ts';

const KEPT_MS = 30 * 60_000;

interface ShelfDeps {
  belongings: Belongings;
  herald: Herald;
  clock: Clock;
  log: LogLine;
}

export type Shelf = ReturnType<typeof createShelf>;

export function createShelf({ belongings, herald, clock, log }: ShelfDeps) {
  let kept: (ImportMaterial & { stopTimer: Cancel }) | null = null;

  function drop(): void {
    if (!kept) return;
    kept.stopTimer();
    belongings.follow(belongings.release(kept));
    kept.job.canRetry = false;
    delete kept.job.result?.rest;
    kept = null;
  }

  /** Only an import that has ended in this way. */
  function dismiss(state: ImportJob['state']): void {
    const job = kept?.job;
    if (job?.state !== state) return;
    drop();
    herald.now(job);
  }

  function keep(material: ImportMaterial): void {
    const { state } = material.job;
    const stopTimer = clock.after(KEPT_MS, () => {
      if (state === 'failed') log('[video] a failed import kept for try again was put away after 30 minutes');
      dismiss(state);
    });
    kept = { ...material, stopTimer };
  }

  /** One whose SOPs could not land stays where it is. */
  async function take(state: ImportJob['state'], nothing: string): Promise<ImportMaterial | Failure> {
    const asked = kept;
    const refusal = asked?.job.state === state ? await asked.video.refusal() : null;
    if (!asked || asked !== kept || asked.job.state !== state) return failure(nothing);
    if (refusal) return failure(refusal);
    asked.stopTimer();
    kept = null;
    return asked;
  }

  return { keep, take, drop, dismiss, holds: ({ video }: ImportMaterial) => kept?.video === video };
}
