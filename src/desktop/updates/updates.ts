// Finds, fetches and hands over to a newer release, each only when asked. What was found belongs to one feed:
// turning to another forgets it, and silences whatever is still under way.

import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import fs from 'node:fs/promises';
import path from 'node:path';
import { errorMessage } from '../../shared/errors.ts';
import { createQueue } from '../../shared/queue.ts';
import type { UpdateEvents, Updates } from '../desktop.ts';
import { createEmitter } from '../emitter.ts';
import type { Feed, Offer } from './feed.ts';
import type { Release } from './release.ts';
import { isNewer } from './versions.ts';

export interface UpdatesDeps {
  release: Release;
  version: string;
  /** Holds the downloaded installer and nothing else. */
  folder: string;
  fetch: typeof fetch;
  /** Quits, and calls `run` as the process's last act. False when a window would not close; then it never does. */
  quitThen(run: () => void): boolean;
  /**
   * Defaults to the running system. It goes into what a feed is asked for, and decides whether an
   * installer has to pass `checkInstaller`.
   */
  platform?: NodeJS.Platform;
}

/**
 * All that is known about one feed. A change of feed replaces the whole record, so work that began
 * earlier can only write into the one that was left.
 */
interface Following {
  feed: Feed;
  leave(): void;
  found?: Offer;
  downloaded?: Offer;
  checking?: Promise<void>;
  downloading?: Promise<void>;
}

/** It blocks, because the last look is taken when the process can no longer wait for anything. */
function isIntact(file: string, { sha256 }: Offer): boolean {
  try {
    // The digest comes in lower-case hex, so `sha256` has to be written that way to match.
    return createHash('sha256').update(readFileSync(file)).digest('hex') === sha256;
  } catch {
    // A missing or unreadable file counts as changed.
    return false;
  }
}

export function createUpdates(deps: UpdatesDeps): Updates {
  const { release, version, folder, platform = process.platform } = deps;
  const events = createEmitter<UpdateEvents>();
  let following: Following | undefined;
  // Shared by all feeds, unlike `following`, because they all download into the same folder.
  const inTurn = createQueue();

  const fileOf = (offer: Offer) => path.join(folder, offer.file);
  const emptyFolder = () => fs.rm(folder, { recursive: true, force: true });

  function useChannel(channel: string): string {
    const address = `${release.feed}/${channel}`;
    const before = following;
    // Choosing the same channel again keeps what was found and downloaded.
    if (before?.feed.address === address) return address;
    const stop = new AbortController();
    const meantFor = { channel, platform, arch: process.arch };
    const feed = { address, meantFor, publicKey: release.publicKey, fetch: deps.fetch, signal: stop.signal };
    following = { feed, leave: () => stop.abort() };
    before?.leave();
    // Takes back an offer, or ends a check, that listeners still believe in. The version named is
    // the running one.
    if (before?.found || before?.checking) events.emit('notAvailable', version);
    return address;
  }

  /** Whoever asks while the same work is under way waits for that. */
  async function once(kind: 'checking' | 'downloading', work: (own: Following) => Promise<void>): Promise<void> {
    const own = following;
    if (!own) throw new Error('No update channel was chosen.');
    // The promise is kept under its kind, so a check and a download do not wait for each other
    // here. It is deleted at the end, whether good or bad, and the next call starts afresh.
    own[kind] ??= work(own)
      .catch((error: unknown) => {
        // Work for a feed that was left ends quietly: its caller gets no error and listeners hear
        // no failure.
        if (own.feed.signal.aborted) return;
        events.emit('failed', errorMessage(error));
        throw error;
      })
      .finally(() => delete own[kind]);
    return own[kind];
  }

  async function check(own: Following): Promise<void> {
    // A check during a download ends at once, without any event.
    if (own.downloading) return;
    events.emit('checking');
    const offer = await (await import('./feed.ts')).readOffer(own.feed);
    own.feed.signal.throwIfAborted();
    own.found = isNewer(offer.version, version) ? offer : undefined;
    // The hash decides, not the version. If 1.5.0 is downloaded and found again with the same
    // hash, it is announced as downloaded and need not be fetched twice. Another hash, or no newer
    // offer, forgets it.
    if (own.downloaded?.sha256 !== own.found?.sha256) own.downloaded = undefined;
    if (own.downloaded) events.emit('downloaded', offer.version);
    else events.emit(own.found ? 'available' : 'notAvailable', offer.version);
  }

  async function fetchChecked(offer: Offer, feed: Feed): Promise<void> {
    const { fetchInstaller } = await import('./feed.ts');
    await emptyFolder();
    // The mode, for the owner alone, applies because the folder was just removed; an existing one
    // would keep its own.
    await fs.mkdir(folder, { recursive: true, mode: 0o700 });
    try {
      await fetchInstaller(offer, fileOf(offer), feed, (percent) => events.emit('progress', percent));
      // Looked up on `updates` at the time of the call, so a check assigned later is the one that
      // runs. Null accepts the file; a sentence refuses it and becomes the error's message.
      const refusal = platform === 'win32' ? await updates.checkInstaller(fileOf(offer)) : null;
      if (refusal !== null) throw new Error(refusal);
      // The feed may have been left during the check of the installer, and then the file must go
      // too.
      feed.signal.throwIfAborted();
    } catch (error) {
      await emptyFolder();
      throw error;
    }
  }

  async function download(own: Following): Promise<void> {
    const offer = own.found;
    if (!offer) throw new Error('Check for updates first.');
    // The fetch begins by emptying the folder, so the earlier file can no longer be offered for
    // installing.
    own.downloaded = undefined;
    // A download of the feed before may still be clearing the folder.
    await inTurn(() => fetchChecked(offer, own.feed));
    own.downloaded = offer;
    events.emit('downloaded', offer.version);
  }

  async function installSilentlyAndRestart(): Promise<void> {
    const own = following;
    const offer = own?.downloaded;
    if (!own || !offer) throw new Error('No update has been downloaded.');
    const file = fileOf(offer);
    if (!isIntact(file, offer)) {
      const sentence = 'The downloaded update has changed since it was checked, so it was not installed.';
      // `found` stays, so the same offer can be downloaded again without another check.
      own.downloaded = undefined;
      events.emit('failed', sentence);
      await emptyFolder();
      throw new Error(sentence);
    }
    // Closing the windows may take a while, so the file is hashed again just before it is started.
    // If it has changed by then, the program ends without installing.
    const isEnding = deps.quitThen(() => {
      if (isIntact(file, offer)) spawn(file, ['--silent', '--restart'], { detached: true, stdio: 'ignore' }).unref();
    });
    if (!isEnding) throw new Error('A window is still open, so the update was not installed.');
  }

  const updates: Updates = {
    codeSigner: release.codeSigner,
    // Stands until another check is assigned; with it, a download on Windows ends in this refusal.
    checkInstaller: async () => 'Nothing has checked the update’s signature, so it was not installed.',
    useChannel,
    check: () => once('checking', check),
    download: () => once('downloading', download),
    installSilentlyAndRestart,
    on: events.on,
  };
  return updates;
}
