// Points the runtime's updates at the user's release channel, or at the one that their organisation fixes,
// and passes the page's wishes one way and the progress the other.

import type { Updates } from '../../../desktop/desktop.ts';
import { failure, type Reply } from '../../../shared/reply.ts';
import type { ReplyOf } from '../../../shared/requests/declared.ts';
import {
  NOT_PACKAGED,
  type ReleaseChannel,
  releaseChannelOf,
  SET_BY_ORGANIZATION,
} from '../../../shared/requests/updates.ts';
import type { GuardedHandle, SendEvent } from '../../gate/handle.ts';
import { orFailure } from '../or-failure.ts';
import type { Run } from '../run.ts';
import type { PreferencesStore } from '../settings/preferences-file.ts';
import type { VerifySignature } from './update-signature.ts';

const FIRST_CHECK_MS = 5000;
const POLICY_UNREADABLE = 'Your organization’s update settings couldn’t be read, so the channel wasn’t changed.';
const UNSAVED_WORK = 'Your changes aren’t saved yet, so the update was not installed.';

export interface UpdaterDeps {
  /** Only a release has them. */
  updates: Updates | undefined;
  guardedHandle: GuardedHandle;
  send: SendEvent;
  run: Pick<Run, 'clock' | 'print'>;
  preferences: Pick<PreferencesStore, 'getPreferences'>;
  /**
   * May throw; the updater then treats the policy as unreadable.
   */
  channelPolicy(): { channel: ReleaseChannel; locked: boolean };
  verifySignature: VerifySignature;
  hasUnsavedWork(): boolean;
}

function forwardEvents(updates: Updates, { send, run }: UpdaterDeps): void {
  updates.on('checking', () => send('update-checking', {}));
  updates.on('available', (version) => send('update-available', { version }));
  updates.on('notAvailable', (version) => send('update-not-available', { version }));
  updates.on('progress', (percent) => send('update-download-progress', { percent }));
  updates.on('downloaded', (version) => send('update-downloaded', { version }));
  updates.on('failed', (message) => {
    run.print(`[updater] error: ${message}`);
    send('update-error', { message });
  });
}

/**
 * Registers the page's requests at once, so before start the check, download and install are
 * answered with a failure. start sets isReady only when there are updates, after the installer
 * check and the event forwarding are in place.
 */
export function createUpdater(deps: UpdaterDeps) {
  const { updates, guardedHandle, preferences } = deps;
  const { clock, print } = deps.run;
  let isReady = false;

  function readPolicy() {
    try {
      return deps.channelPolicy();
    } catch {
      return null;
    }
  }

  /** False when there is no feed to point. */
  function pointFeed(channel: ReleaseChannel): boolean {
    // isReady is true only once start has found updates, so returning it also tells whether
    // useChannel was called.
    if (updates && isReady) print(`[updater] feed → ${updates.useChannel(channel)}`);
    return isReady;
  }

  // The channel comes from the preferences; the policy is read only to make sure that it can be.
  // If it cannot, the result is false and the feed stays where it was.
  const reapplyChannel = (): boolean =>
    isReady && readPolicy() !== null && pointFeed(releaseChannelOf(preferences.getPreferences().releaseChannel));

  function start(): void {
    if (!updates) {
      print('[updater] dev mode — auto-update disabled (packaged builds only)');
      return;
    }
    // Set before the first check can run. The verifier's module is imported only when an installer
    // is to be checked.
    updates.checkInstaller = async (file) =>
      (await import('./update-signature.ts')).makeVerifier(deps.verifySignature, updates.codeSigner, print)(file);
    forwardEvents(updates, deps);
    isReady = true;
    // With the policy unreadable at startup, stable is used, so that the feed points somewhere
    // before the first check.
    if (!reapplyChannel()) pointFeed('stable');
    // Only an explicit false turns the startup check off; a missing preference leaves it on.
    if (preferences.getPreferences().autoCheckUpdates === false) return;
    clock.after(FIRST_CHECK_MS, async () => {
      const checked = await act((ready) => ready.check());
      if (!checked.ok) print(`[updater] startup check failed: ${checked.error}`);
    });
  }

  async function act(work: (ready: Updates) => Promise<void>): Promise<Reply> {
    if (!updates) return failure(NOT_PACKAGED);
    if (!isReady) return failure('Updater not initialized.');
    return orFailure(() => work(updates).then(() => ({ ok: true as const })));
  }

  // The applied field tells whether the feed was pointed, not whether the wish was granted. With
  // the channel locked to stable, asking for beta fails, names stable and points the feed at
  // stable again, so applied is true; in a checkout a free choice succeeds with applied false.
  function setChannel(channel: ReleaseChannel): ReplyOf<'updates-set-channel'> {
    const policy = readPolicy();
    if (!policy) {
      print('[updater] the channel lock could not be read; the feed stays where it is');
      return { ...failure(POLICY_UNREADABLE), applied: false };
    }
    if (!policy.locked || policy.channel === channel) return { ok: true, channel, applied: pointFeed(channel) };
    return {
      ...failure(SET_BY_ORGANIZATION),
      channel: policy.channel,
      locked: true,
      applied: pointFeed(policy.channel),
    };
  }

  guardedHandle('updates-check', () => act((ready) => ready.check()));
  guardedHandle('updates-download', () => act((ready) => ready.download()));
  // Unsaved work is asked about before act, so nothing begins to quit. Without updates that
  // question is skipped, and act gives the not-packaged reply instead.
  guardedHandle('updates-install', () =>
    updates && deps.hasUnsavedWork() ? failure(UNSAVED_WORK) : act((ready) => ready.installSilentlyAndRestart()),
  );
  guardedHandle('updates-set-channel', (_, channel) => setChannel(releaseChannelOf(channel)));

  return { start, reapplyChannel };
}
