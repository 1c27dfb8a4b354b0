// A held file is first moved aside: its maker can no longer save into it, and what lies there can be looked at once more
// before it goes. After a crash the sweep finds it by its name.

import { retryBusy } from '../../kit/busy-retry.ts';
import { tidying } from '../../kit/plan-trace.ts';
import { placeNew } from '../../kit/write-file.ts';
import type { Area } from '../surroundings.ts';

export interface Aside {
  file: string;
  /** Never fails: what cannot be put back now is put back by the sweep. */
  putBack(from?: string): Promise<void>;
}

export async function moveAside({ files, clock, machine }: Area, held: string, what: string): Promise<Aside> {
  const file = `${held}.discarding.m${machine}.${clock.now()}`;
  await retryBusy(() => files.rename(held, file), { what, target: held, clock });
  return { file, putBack: (from = file) => tidying('undo', () => placeNew(from, held, files)).catch(() => {}) };
}
