// On Windows a file's attributes tell whether its bytes are still in the cloud.

import fs from 'node:fs/promises';
import { createLruCache } from '../../kit/lru-cache.ts';
import { type Winutil, winutil } from './winutil.ts';

export type RecallState = 'local' | 'cloud' | 'unknown';

/** Recall on open, recall on data access, offline. */
export const RECALL_MASK = 0x40000 | 0x400000 | 0x1000;
const RECALL = Object.freeze({ timeoutMs: 4000, cacheEntries: 5000, cloudAnswerLifeMs: 10_000 });

interface System {
  platform?: NodeJS.Platform;
  utility?: Winutil;
}

export async function windowsRecallStateAsync(file: string, system: System = {}): Promise<RecallState> {
  const { platform = process.platform, utility = winutil } = system;
  if (platform !== 'win32') return 'local';
  const bits = await utility.attrs(file, { timeout: RECALL.timeoutMs });
  if (bits === null) return 'unknown';
  return bits & RECALL_MASK ? 'cloud' : 'local';
}

export function shouldProbeWindowsRecall(run: { platform: NodeJS.Platform; isDefaultRoot: boolean }): boolean {
  return run.platform === 'win32' && !run.isDefaultRoot;
}

/** Each probe starts a process, so "local" holds until the file changes and "cloud" for ten seconds. */
export function createRecallCache({
  probe = (file: string) => windowsRecallStateAsync(file),
  now = () => performance.now(),
} = {}) {
  const answers = createLruCache<string, { key: string; state: RecallState; at: number }>({
    maxEntries: RECALL.cacheEntries,
  });

  return async (file: string): Promise<RecallState> => {
    const found = await fs.lstat(file).catch(() => null);
    if (!found) return 'unknown';
    const key = `${found.size}:${found.mtimeMs}`;
    const known = answers.get(file);
    if (known?.key === key && (known.state === 'local' || now() - known.at < RECALL.cloudAnswerLifeMs)) {
      return known.state;
    }
    const state = await probe(file);
    if (state !== 'unknown') answers.set(file, { key, state, at: now() });
    return state;
  };
}

export const cachedRecallState = createRecallCache();
