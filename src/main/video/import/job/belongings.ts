// What imports hold on to: a recording that is open and a scratch folder, both unblurred. Whoever is done with an import
// gives them back here, in the background; the next import and the end of the program can wait for that.

import type { Clock } from '../../../../shared/clock.ts';
import { errorMessage } from '../../../../shared/errors.ts';
import type { ImportJob } from '../../../../shared/video-import.ts';
import type { LogLine } from '../../../kit/log-file.ts';
import type { VideoImport } from '../contract.ts';

export interface ImportMaterial {
  job: ImportJob;
  video: VideoImport;
  scratch: string;
}

interface BelongingsDeps {
  makeScratch(): Promise<string>;
  removeScratch(dir: string): Promise<void>;
  clock: Clock;
  log: LogLine;
}

export type Belongings = ReturnType<typeof createBelongings>;

export function createBelongings(deps: BelongingsDeps) {
  const scratchDirs = new Set<string>();
  /** Runs and clean-ups that have not ended. */
  const unfinished = new Set<Promise<unknown>>();

  function follow(work: Promise<unknown>): void {
    const ending = work
      .catch((error) => deps.log(`[video] ${errorMessage(error)}`))
      .finally(() => unfinished.delete(ending));
    unfinished.add(ending);
  }

  /** False when the time ran out first. */
  function endWithin(ms: number, works: readonly Promise<unknown>[] = [...unfinished]): Promise<boolean> {
    const { promise, resolve } = Promise.withResolvers<boolean>();
    const stopTimer = deps.clock.after(ms, () => resolve(false));
    void Promise.all(works).then(() => resolve(true));
    return promise.finally(stopTimer);
  }

  async function makeScratch(): Promise<string> {
    const dir = await deps.makeScratch();
    scratchDirs.add(dir);
    return dir;
  }

  const removeScratch = (dir: string): Promise<void> =>
    deps.removeScratch(dir).finally(() => void scratchDirs.delete(dir));

  return {
    follow,
    endWithin,
    makeScratch,
    removeScratch,
    release: ({ video, scratch }: ImportMaterial) => video.release().finally(() => removeScratch(scratch)),
    unfinished: () => [...unfinished],
    /** They have been waited for long enough. */
    giveUp: (works: readonly Promise<unknown>[]) => works.forEach((work) => void unfinished.delete(work)),
    scratchDirs: () => [...scratchDirs],
  };
}
