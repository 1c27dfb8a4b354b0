// When reading a package fails: is it still syncing, or is it damaged?

import fs from 'node:fs/promises';
import { errorCode, errorMessage } from '../../../shared/errors.ts';
import { fieldsOf, textOr } from '../../../shared/plain.ts';
import type { PackageState } from './sync-state.ts';

export const STILL_SYNCING_MESSAGE =
  'This SOP is still syncing from your cloud storage. Give it a moment and try again.';

/**
 * Tested against the text of the error's message, in upper or lower case.
 */
const ZIP_STRUCTURE_PATTERNS = [
  /corrupted zip|can'?t find end of central directory|end of data reached/i,
  /(unexpected|invalid) signature|unsupported compression/i,
  /invalid (distance|stored block|block type)|incorrect (header|data) check/i,
];

export interface StatSignature {
  mtimeMs: number;
  size: number;
}

export interface PackageFailure {
  syncing: boolean;
  reason: 'read-timeout' | 'damaged' | 'changed-during-read' | 'zip-structure' | 'other' | PackageState['reason'];
  /** The sentence for the user. */
  message: string;
  /**
   * Keeps the technical cause when `message` holds only the friendly sentence.
   */
  underlying: string;
}

/**
 * Null when the file cannot be examined, which `signatureChanged` takes for a change.
 */
export async function statSignature(file: string): Promise<StatSignature | null> {
  const found = await fs.stat(file).catch(() => null);
  return found && { mtimeMs: found.mtimeMs, size: found.size };
}

/**
 * A missing signature on either side counts as changed, since sameness cannot be shown.
 */
export function signatureChanged(before: StatSignature | null | undefined, after: StatSignature | null | undefined) {
  return !before || !after || before.mtimeMs !== after.mtimeMs || before.size !== after.size;
}

export function isZipStructureError(error: unknown): boolean {
  return ZIP_STRUCTURE_PATTERNS.some((pattern) => pattern.test(errorMessage(error)));
}

/** `before` and `after` are the signatures around the failed read; `state` is taken after it. */
export function classifyPackageFailure(failed: {
  err: unknown;
  before?: StatSignature | null;
  after?: StatSignature | null;
  state?: PackageState | null;
  /** See `isAtRest`. */
  atRest?: boolean;
}): PackageFailure {
  const { err, before, after, state, atRest } = failed;
  const underlying = err ? errorMessage(err) : 'unknown';
  const syncing = (reason: PackageFailure['reason']) => ({
    syncing: true,
    reason,
    message: STILL_SYNCING_MESSAGE,
    underlying,
  });
  const lasting = (reason: PackageFailure['reason']) => ({ syncing: false, reason, message: underlying, underlying });

  // The order of these tests is the rule. What the error itself declares comes first, then a
  // change during the read, then the later state, and the wording of the message last.
  if (errorCode(err) === 'EPKGTIMEOUT' || fieldsOf(err).syncing) return syncing('read-timeout');
  if (errorCode(err) === 'EPKGDAMAGED') {
    const cause = textOr(fieldsOf(err).underlying, underlying);
    return { syncing: false, reason: 'damaged', message: underlying, underlying: cause };
  }
  // Without the test for `before`, a caller who took no signature would have every remaining
  // failure called a change. A null `after` does count as one.
  if (before && signatureChanged(before, after)) return syncing('changed-during-read');
  // This and "cut-off" must come before the test of `materialized`, which is false for them too:
  // waiting would not help here.
  if (state?.reason === 'forbidden') return lasting('forbidden');
  if (state?.reason === 'cut-off') return lasting('damaged');
  // Goes by `materialized`, not by `state.syncing`, so a file that is "missing" by now is also
  // reported as syncing.
  if (state && !state.materialized) return syncing(state.reason);
  // Broken structure alone is ambiguous: half a download looks the same as damage. Only a file at
  // rest, for which no more bytes are expected, is called damaged.
  if (isZipStructureError(err)) return atRest ? lasting('damaged') : syncing('zip-structure');
  return lasting('other');
}
