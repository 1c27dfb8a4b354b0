// One run establishes the open library's identity and publishes it. It runs again by itself
// while the identity file has not arrived, and while a fresh mint may still lose to another computer's.

import { type Cancel, type Clock, systemClock } from '../../../shared/clock.ts';
import { errorMessage } from '../../../shared/errors.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { hydrateProcessFile } from '../cloud/hydrate.ts';
import { syncedFolder } from '../cloud/synced-folder.ts';
import { winutil } from '../cloud/winutil.ts';
import { findAncestorLibrary, realFolder } from '../library-bounds.ts';
import { hasNotArrived, identityPath, readIdentity } from './identity-file.ts';
import type { IdentityPublisher } from './identity-publisher.ts';
import type { FlaggedIdentity } from './identity-view.ts';
import { ensureLibraryIdentity, type IdentityResult, MINT_SETTLE_MS, withoutIdentity } from './library-identity.ts';
import { locationFlags } from './location-flags.ts';

const RUNS = Object.freeze({
  recheckAfterMintMs: 120_000,
  deferredRetryMs: [15_000, 30_000, 60_000, 120_000],
  lastDeferredRetryMs: 300_000,
  fetchTimeoutMs: 60_000,
});

export interface IdentityRunDeps {
  stateDir: string;
  publisher: IdentityPublisher;
  /**
   * Asked again when a rerun is planned and when it is due. The answer is compared as a plain
   * string, so it must be spelled exactly like the root that was given to the run.
   */
  getActiveRoot(): string;
  log: LogLine;
  trash(file: string): Promise<void>;
  /**
   * Called after the result is published, in runs that end with an id. What it returns is not
   * awaited.
   */
  afterIdentity?(root: string): unknown;
  /** Brings a root's identity file down from the cloud; false when it is not here afterwards. */
  fetchIdentity?: (root: string) => Promise<boolean>;
  clock?: Clock;
}

/**
 * A rejection in here is not caught by `establish`; it ends the run with the state 'error'.
 */
async function fetchIdentityFile(givenRoot: string): Promise<boolean> {
  const root = await realFolder(givenRoot);
  await winutil.pin(identityPath(root));
  return (await hydrateProcessFile(identityPath(root), { root, timeoutMs: RUNS.fetchTimeoutMs })).ok;
}

export function createIdentityRuns(deps: IdentityRunDeps) {
  const { stateDir, publisher, trash, fetchIdentity = fetchIdentityFile, clock = systemClock } = deps;
  const log: LogLine = (line) => deps.log(`[library-id] ${line}`);
  // Counts the deferred runs in a row for each root, and keeps its counts while another library is
  // open.
  const deferredAttempts = new Map<string, number>();
  // One slot serves both kinds of rerun, so planning one replaces whatever was planned before.
  let cancelRerun: Cancel | undefined;

  async function establish(root: string, reason: string): Promise<IdentityResult> {
    // This has to come before `ensure`, which would mint. A nested folder that already has an
    // identity file passes, keeps its id and is merely flagged later.
    if ((await findAncestorLibrary(root)) && (await readIdentity(root)).state === 'absent') {
      log(`${reason}: not minted — this folder is inside another library (flagged)`);
      return withoutIdentity('refused', 'inside-another-library');
    }
    // With a new library nobody asked for, the result can be marked as `emptied`. After a change
    // of root, a fresh mint does not set that mark.
    const unasked = reason === 'startup';
    const ensure = () => ensureLibraryIdentity({ root, stateDir, log, trash, now: clock.now, unasked });
    const result = await ensure();
    // The first window waits for the start-up run, and a fetch can take minutes; the rerun does it instead.
    if (!hasNotArrived(result) || reason === 'startup' || !(await fetchIdentity(root))) return result;
    // The second reading is final for this run: if the file is still unusable, the result says so
    // and a rerun fetches again.
    log(`${reason}: library.json downloaded from the cloud; reading it again`);
    return ensure();
  }

  // Runs for results without an id as well, so that the nesting of a refused folder is still
  // reported.
  async function withFlags(root: string, result: IdentityResult): Promise<FlaggedIdentity> {
    const { duplicates, nesting, movedTo } = await locationFlags({ root, id: result.id });
    for (const [what, flags] of Object.entries({ duplicate: duplicates, nesting })) {
      for (const { kind, label } of flags) log(`${what} at this location: ${kind} (${label}) — flagged, not acted on`);
    }
    if (movedTo) log(`somebody has moved this library to ${movedTo} — read-only here`);
    return { ...result, duplicates, nesting, movedTo };
  }

  function rerunAfter(ms: number, root: string, reason: string): void {
    // A slow run for a library that was left must not cancel the timer of the open one. The same
    // check is made again when the timer fires, since the root may have changed by then.
    if (root !== deps.getActiveRoot()) return;
    cancelRerun?.();
    cancelRerun = clock.after(ms, () => {
      if (root === deps.getActiveRoot()) void runLibraryIdentity(root, reason);
    });
  }

  function lookAgainLater(root: string, reason: string): void {
    const attempts = deferredAttempts.get(root) ?? 0;
    // Attempts 0 to 3 wait 15, 30, 60 and 120 s. From attempt 4 the list has no entry, and the
    // wait is 300 s.
    const delay = RUNS.deferredRetryMs[attempts] ?? RUNS.lastDeferredRetryMs;
    deferredAttempts.set(root, attempts + 1);
    log(`${reason}: library.json is not here yet; looking again in ${delay / 1000} s`);
    rerunAfter(delay, root, 'deferred-retry');
  }

  // `lastMintAt` comes from this computer's stored record, so a restart continues the same 15
  // minutes instead of beginning them anew.
  function letMintSettle(root: string, reason: string, lastMintAt: string): void {
    const settledAt = Date.parse(lastMintAt) + MINT_SETTLE_MS;
    const left = settledAt - clock.now();
    // Written this way round so that a date that cannot be parsed, which gives NaN, also ends
    // here.
    if (!(left > 0)) return;
    // With 900 s left the rerun comes after 120 s, with 60 s left after 60 s, and with 200 ms left
    // after a full second.
    rerunAfter(Math.max(1000, Math.min(RUNS.recheckAfterMintMs, left)), root, 'post-mint-settle');
    if (!syncedFolder(root).synced) return;
    publisher.holdRegistration(root, settledAt);
    log(`${reason}: registration waits until the new id has settled (synced folder)`);
  }

  /** Never fails. `reason` names the cause, for the log. */
  async function runLibraryIdentity(root: string, reason: string): Promise<FlaggedIdentity> {
    // One handler covers both steps, so a failure while looking for flags also gives a result
    // without an id, and nothing is registered in that run.
    const result = await establish(root, reason)
      .then((established) => withFlags(root, established))
      .catch((error): FlaggedIdentity => {
        log(`${reason}: failed (${errorMessage(error)}) — ignored`);
        return { ...withoutIdentity('error', errorMessage(error)), duplicates: [], nesting: [], movedTo: null };
      });
    const elsewhere = result.seenAtOtherPaths.length;
    if (elsewhere > 0) {
      log(
        `same id previously seen at ${elsewhere} other path(s); now at ${root} — recorded only (the moved-or-copied decision is made later)`,
      );
    }
    publisher.publish(root, result);
    log(`${reason}: ${result.state}${result.minted ? ' (minted)' : ''}`);

    if (hasNotArrived(result)) lookAgainLater(root, reason);
    else deferredAttempts.delete(root);
    // Must stay ahead of `syncRegistration`, so that the hold on a fresh id is in place before
    // registration is attempted. Results without an identity carry no `lastMintAt` and skip this.
    if (result.lastMintAt) letMintSettle(root, reason, result.lastMintAt);
    if (result.id) {
      void publisher.syncRegistration(root, result.id.toLowerCase()).then((word) => word && log(`registry: ${word}`));
      deps.afterIdentity?.(root);
    }
    return result;
  }

  return { runLibraryIdentity };
}
