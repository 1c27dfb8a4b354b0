// What every part of the work on one open recording is given.

import type { Clock } from '../../../shared/clock.ts';
import type { HiddenPages, Routes } from './hidden-pages.ts';

export interface EngineSurroundings {
  pages: HiddenPages;
  /** The routes by which a page reads the recording. */
  recordingRoutes: Routes;
  clock: Clock;
  log(line: string): void;
}
