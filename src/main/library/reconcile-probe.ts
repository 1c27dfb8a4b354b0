// Watches packages for a moment, to see that all of them are on this disk and nobody is writing to them.

import { type Clock, systemClock } from '../../shared/clock.ts';
import { signatureChanged, statSignature } from '../storage/cloud/package-integrity.ts';
import { detectPackageState } from '../storage/cloud/sync-state.ts';

const SAMPLE_MS = 2500;

/**
 * `checked` is the number of paths asked about, even when the probe stopped at the first of them.
 */
export interface SettleObservation {
  allPresent: boolean;
  allStable: boolean;
  sampledOverMs: number;
  checked: number;
  detail: 'no-paths' | 'placeholder-or-unreadable' | 'unstattable' | 'stable' | 'changed-during-sample';
}

export async function probeFilesSettled(
  paths: string[],
  { sampleMs = SAMPLE_MS, clock = systemClock }: { sampleMs?: number; clock?: Pick<Clock, 'elapsed' | 'sleep'> } = {},
): Promise<SettleObservation> {
  // Shared by the early returns: with 0 ms sampled and nothing stable, none of them can pass for
  // settled.
  const unsampled = { allPresent: false, allStable: false, sampledOverMs: 0, checked: paths.length };
  // An empty list would otherwise come out as stable, because no signature in it changed.
  if (paths.length === 0) return { ...unsampled, detail: 'no-paths' };
  for (const file of paths) {
    if (!(await detectPackageState(file)).materialized) return { ...unsampled, detail: 'placeholder-or-unreadable' };
  }

  const startedAt = clock.elapsed();
  const before = await Promise.all(paths.map(statSignature));
  // The files counted as present a moment ago, but one gives no signature to compare, so the probe
  // ends without waiting.
  if (before.includes(null)) return { ...unsampled, allPresent: true, detail: 'unstattable' };
  await clock.sleep(sampleMs);
  const after = await Promise.all(paths.map(statSignature));

  const allStable = !before.some((signature, index) => signatureChanged(signature, after[index]));
  const detail = allStable ? 'stable' : 'changed-during-sample';
  // The time is measured and not copied from `sampleMs`, so it also covers both rounds of
  // signatures.
  return { allPresent: true, allStable, sampledOverMs: clock.elapsed() - startedAt, checked: paths.length, detail };
}
