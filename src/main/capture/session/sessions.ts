// The life of a capture session: it starts, stops, is taken up again, and ends in an SOP or is thrown away.

import { existsSync } from 'node:fs';
import { blursWithout, savedBlurs, toSavedBlur } from '../../../shared/blurs.ts';
import { type CaptureMode, type CapturePurpose, type CaptureState, capturePurpose } from '../../../shared/capture.ts';
import { captureKey } from '../../../shared/capture-key.ts';
import type { Clock } from '../../../shared/clock.ts';
import type { SendEvent } from '../../gate/handle.ts';
import type { LogLine } from '../../kit/log-file.ts';
import type { PictureFolder } from './picture-folder.ts';
import { renumbered, type SessionStore } from './session-store.ts';

export interface SessionsDeps {
  store: SessionStore;
  folder: PictureFolder;
  send: SendEvent;
  clock: Clock;
  log: LogLine;
}

export type Sessions = ReturnType<typeof createSessions>;

/** What stays of a session after a build has taken some of its frames; null when nothing does. */
export function captureWithoutUsed(state: CaptureState, used: ReadonlySet<string>): CaptureState | null {
  const frames = renumbered(state.frames.filter(({ image_path }) => !used.has(image_path) && existsSync(image_path)));
  if (frames.length === 0) return null;
  const usedKeys = new Set([...used].map(captureKey));
  const stored = savedBlurs(state.blurs);
  const blurs = stored.whole ? blursWithout(stored.blurs, (key) => usedKeys.has(key)).map(toSavedBlur) : state.blurs;
  return { ...state, active: false, purpose: 'new', frames, blurs, blur_done: undefined };
}

export function createSessions({ store, folder, send, clock, log }: SessionsDeps) {
  let lastStartSecond = 0;

  /** An id tells the time to the second, and a late frame must not take the next session for its own. */
  function newSessionId(now: number): string {
    lastStartSecond = Math.max(Math.floor(now / 1000), lastStartSecond + 1);
    const digits = new Date(lastStartSecond * 1000).toISOString().replace(/\D/g, '');
    return `${digits.slice(0, 8)}_${digits.slice(8, 14)}`;
  }

  /** A session that holds frames goes to the backup. */
  function open(mode: CaptureMode, purpose: CapturePurpose): string {
    const now = clock.now();
    const session_id = newSessionId(now);
    store.write({ active: true, session_id, mode, purpose, started_at: new Date(now).toISOString(), frames: [] });
    return session_id;
  }

  function setActive(active: boolean): void {
    const state = store.read();
    // An edit that took no screenshots leaves the place to those that wait for a new SOP.
    if (!active && state.purpose === 'edit' && state.frames.length === 0) store.reset();
    else if (state.active !== active) store.write({ ...state, active });
  }

  /** As `open`, and the page is told. */
  function startSession(mode: CaptureMode, purpose: CapturePurpose): string {
    const session_id = open(mode, purpose);
    send('session-started', { session_id, mode });
    return session_id;
  }

  return {
    open,
    setActive,
    startSession,

    /** Takes up the screenshots that wait, for a new SOP or for an edit that is still open; else starts afresh. */
    startOrResume(mode: CaptureMode): void {
      const { session_id, frames, mode: ownMode = mode } = store.read();
      if (!session_id || frames.length === 0) return void startSession(mode, 'new');
      setActive(true);
      send('session-started', { session_id, mode: ownMode });
    },

    stopSession(): void {
      setActive(false);
      send('session-stopped', {});
    },

    /** Answers the number of frames that came back. */
    restoreBackup(): number {
      const backup = store.readBackup();
      if (!backup || backup.frames.length === 0) return 0;
      store.restore({
        ...backup,
        active: true,
        mode: backup.mode ?? 'window',
        purpose: capturePurpose(backup.purpose),
      });
      log(`[capture] restored ${backup.frames.length} frame(s) from the session backup`);
      return backup.frames.length;
    },

    /** With no frames in the session, it is the backup that the user wants gone. */
    discard(): { framesCleared: number; filesDeleted: number } {
      const framesCleared = store.read().frames.length;
      const hasBackup = !store.reset();
      if (hasBackup && framesCleared === 0) store.clearBackup();
      send('session-stopped', {});
      const filesDeleted = folder.sweep();
      log(`[capture] discard: cleared ${framesCleared} frame record(s), deleted ${filesDeleted} temp file(s)`);
      return { framesCleared, filesDeleted };
    },

    /** Takes the frames that went into an SOP out of their session. One that has replaced it meanwhile is left alone. */
    finish(sessionId: string, used: ReadonlySet<string>): void {
      const state = store.read();
      if ((state.session_id ?? '') === sessionId) {
        const left = captureWithoutUsed(state, used);
        if (left) store.write(left);
        else store.reset();
      } else {
        store.dropBackups((backup) => backup.session_id === sessionId && !captureWithoutUsed(backup, used));
      }
      folder.sweep();
    },
  };
}
