// This computer as a writer of one library's log: its id, and a counter that stays above all it has issued or seen.

import { randomUUID } from 'node:crypto';
import { fieldsOf, integerOrNull } from '../../../shared/plain.ts';
import { isSafeToken } from '../../kit/safe-names.ts';
import { createStateFile } from '../../kit/state-file.ts';
import { fileOfRoot } from '../root-key.ts';

export const STATE_DIRNAME = 'engine-device';

/** No library gets this far. A value from here on is a stray file's, and would soon leave no room in a record's name. */
export const UNBELIEVABLE_LC = 10 ** 11;

export type DeviceClock = Awaited<ReturnType<typeof openDeviceClock>>;

export const isValidDeviceId = (id: unknown): id is string => isSafeToken(id, { maxLen: 64 });

export const statePath = (stateDir: string, root: string): string => fileOfRoot(stateDir, root, '.json');

export async function openDeviceClock(stateDir: string, root: string, app_version: string) {
  const file = createStateFile(statePath(stateDir, root), { read: (stored) => fieldsOf(stored) });
  const storedId = file.get().device_id;
  const device_id = isValidDeviceId(storedId) ? storedId : randomUUID();
  if (device_id !== storedId) {
    const written = await file.set({ device_id, lc: 0, app_version, mintedAt: new Date().toISOString() });
    if (!written) throw new Error('the device id could not be stored');
  }

  let lc = 0;
  function observe(seen: unknown): number {
    const value = integerOrNull(seen) ?? 0;
    if (value > lc && value < UNBELIEVABLE_LC) lc = value;
    return lc;
  }
  observe(file.get().lc);

  let writing: Promise<unknown> = Promise.resolve();
  /** A write that fails or is cut off does no harm: the next opening observes the log. */
  function flush(): Promise<unknown> {
    if (file.get().lc !== lc) writing = file.set({ ...file.get(), device_id, lc, app_version });
    return writing;
  }

  return {
    device_id,
    observe,
    flush,
    next(): number {
      lc++;
      void flush();
      return lc;
    },
  };
}
