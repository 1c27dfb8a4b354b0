// Brings down one file only, a folder's identity, so that the program knows which library it is before switching to it.
// The page shows that it is waiting, and may cancel.

import path from 'node:path';
import { errorMessage } from '../../../shared/errors.ts';
import type { SendEvent } from '../../gate/handle.ts';
import { mayBeReadOnly } from '../../kit/busy-retry.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { isNetworkPath } from '../../kit/network-guard.ts';
import { type HydrateAnswer, hydrateProcessFile } from '../cloud/hydrate.ts';
import { winutil } from '../cloud/winutil.ts';
import { identityPath } from '../identity/identity-file.ts';

/**
 * Kept short enough for somebody who is waiting at the page, unlike the library download, which
 * passes no time limit of its own.
 */
const IDENTITY_TIMEOUT_MS = 30_000;

export const MARKER_MESSAGES = Object.freeze({
  timeout: 'That library took too long to download from your cloud. Check your connection and try again.',
  blocked:
    'Windows is blocking apps from downloading online-only files. Allow automatic file downloads in Windows Settings (Privacy & security), or choose “Always keep on this device” on the folder.',
  other: 'That library couldn’t be downloaded from your cloud. Check your connection and try again.',
});

type IdentityDownload = HydrateAnswer | { ok: false; reason: 'invalid'; code?: undefined };

/**
 * A cancel is kept apart from a failure and carries no error text, so a caller can end quietly.
 */
export type MarkerAnswer = { ok: true } | { ok: false; canceled: true } | { ok: false; error: string; reason: string };
export type MarkerDownloader = ReturnType<typeof createMarkerDownloader>;

export async function downloadLibraryIdentity(asked: {
  target: string;
  signal?: AbortSignal;
}): Promise<IdentityDownload> {
  const { target, signal } = asked;
  // Refused before the file is touched: a relative path would depend on the working directory, and
  // a network path is not a folder to hydrate here.
  if (!path.isAbsolute(target) || isNetworkPath(target)) return { ok: false, reason: 'invalid' };
  return hydrateProcessFile(identityPath(target), { root: target, timeoutMs: IDENTITY_TIMEOUT_MS, signal });
}

/** Windows answers "not allowed" when its privacy settings forbid programs to download online-only files. */
export const isBlockedByWindows = (answer: { code?: string }, platform: NodeJS.Platform): boolean =>
  platform === 'win32' && mayBeReadOnly(answer);

/**
 * The timeout is looked at before the platform, so a slow download on Windows is not reported as
 * blocked.
 */
export function failureMessage(answer: { reason: string; code?: string }, platform: NodeJS.Platform): string {
  if (answer.reason === 'timeout') return MARKER_MESSAGES.timeout;
  return isBlockedByWindows(answer, platform) ? MARKER_MESSAGES.blocked : MARKER_MESSAGES.other;
}

export function createMarkerDownloader(deps: {
  send: SendEvent;
  log: LogLine;
  download?: typeof downloadLibraryIdentity;
  platform?: NodeJS.Platform;
}) {
  const { send, download = downloadLibraryIdentity, platform = process.platform } = deps;
  const log: LogLine = (line) => deps.log(`[library-marker] ${line}`);
  // Also marks which run is the latest: a run that no longer finds its own controller here has
  // been replaced.
  let current: AbortController | null = null;

  async function fetchIdentity(target: string, signal: AbortSignal): Promise<MarkerAnswer> {
    // The result is not looked at, since the download below is tried either way. A rejection would
    // end in run's catch as incomplete.
    await winutil.pin(identityPath(target));
    const answer = await download({ target, signal });
    // Success is looked at before the signal, so an identity that arrived despite a late cancel
    // still counts.
    if (answer.ok) {
      log('downloaded from the cloud');
      return { ok: true };
    }
    // After an abort the reason no longer matters: whatever error the broken-off read gives is
    // answered as cancelled, without a message for the user.
    if (signal.aborted || answer.reason === 'cancelled') {
      log('download cancelled');
      return { ok: false, canceled: true };
    }
    log(`download failed: ${answer.reason}${answer.code ? ` (${answer.code})` : ''}`);
    return { ok: false, error: failureMessage(answer, platform), reason: answer.reason };
  }

  /** Never fails. A new run replaces the one under way, which ends as cancelled and leaves the page waiting. */
  async function run(target: string): Promise<MarkerAnswer> {
    current?.abort();
    const own = new AbortController();
    current = own;
    send('library-marker-download', { active: true });
    try {
      // The await is needed: without it a rejection would pass by the catch, and the finally would
      // report the end while the download was still going.
      return await fetchIdentity(target, own.signal);
    } catch (error) {
      log(`download failed: ${errorMessage(error)}`);
      return { ok: false, error: MARKER_MESSAGES.other, reason: 'incomplete' };
    } finally {
      // If run B replaced run A, A finds B's controller here and sends nothing, so the page goes
      // on waiting until B ends.
      if (current === own) {
        current = null;
        send('library-marker-download', { active: false });
      }
    }
  }

  // Answers ok even when nothing is running. The page is told by run's finally, once the download
  // has really ended, and not from here.
  function cancel(): { ok: true } {
    current?.abort();
    return { ok: true };
  }

  return { run, cancel };
}
