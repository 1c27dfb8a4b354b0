// The session's file, the backup of those before it, and a note of those that the user does not want back.
// The file is the only truth: every operation reads it and writes it whole, without waiting in between, so that no
// two can interleave. Everybody who signs in on this computer has files of their own.

import { chmodSync, existsSync, mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs';
import path from 'node:path';
import type { CaptureFrame, CaptureState, TypedTexts } from '../../../shared/capture.ts';
import { fieldsOf, listOf, textOrNull } from '../../../shared/plain.ts';
import { storedIn } from '../../kit/state-file.ts';
import { writeFileSafelySync } from '../../kit/write-file.ts';
import { readState, readTyped } from './read-state.ts';

export const CAPTURE_STATE = 'capture_state.json';
const OWNER_ONLY = Object.freeze({ mode: 0o600 });

export type SessionStore = ReturnType<typeof createSessionStore>;

export const renumbered = (frames: CaptureFrame[]): CaptureFrame[] =>
  frames.map((frame, at) => ({ ...frame, index: at + 1 }));

const captureSessionIdentity = ({ session_id = '', started_at = '', frames }: CaptureState) =>
  [session_id, started_at, frames.length].join('|');

function shouldBackupCaptureState(previous: CaptureState, next: CaptureState): boolean {
  if (previous.frames.length === 0) return false;
  return (
    next.frames.length === 0 ||
    Boolean(previous.session_id && next.session_id && previous.session_id !== next.session_id)
  );
}

/** What follows the first file's name in those that hold frames. */
const HOLDS_FRAMES = /^(\.of-[\w-]+)?(\.bak|\.swap)?$/;

/** `firstFile` is that of whoever signed in first. */
export function createSessionStore(firstFile: string) {
  const ownerFile = `${firstFile}.owner`;
  const listeners: (() => void)[] = [];
  let [file, backupFile, declinedFile, swapFile] = filesOf(firstFile);

  function filesOf(file: string): [string, string, string, string] {
    return [file, `${file}.bak`, `${file}.bak.declined`, `${file}.swap`];
  }

  const read = (): CaptureState => readState(storedIn(file)) ?? { active: false, frames: [] };
  const typed = (): TypedTexts => readTyped(fieldsOf(storedIn(file)).typed);
  /** The one on offer and those behind it, each to be offered in its turn. */
  function backups(): CaptureState[] {
    const stored = readState(storedIn(backupFile));
    if (!stored) return [];
    const { behind = [], ...first } = stored;
    return [first, ...behind];
  }
  const readBackup = () => backups()[0] ?? null;

  function put(target: string, record: object): void {
    mkdirSync(path.dirname(target), { recursive: true });
    writeFileSafelySync(target, JSON.stringify(record), OWNER_ONLY);
  }

  /** What was typed outlasts every session, until it is in an SOP or the user takes it away. */
  function replace(state: CaptureState): void {
    put(file, { ...state, typed: fieldsOf(storedIn(file)).typed });
    for (const listener of listeners) listener();
  }

  /** The identities of the backups that the user has declined. Earlier releases knew of one. */
  function declined(): unknown[] {
    const { identity, identities } = fieldsOf(storedIn(declinedFile));
    return [identity, ...listOf(identities)];
  }
  const isOpen = (backup: CaptureState) =>
    backup.frames.length > 0 && !declined().includes(captureSessionIdentity(backup));

  /** The first backup, while the user has not declined it: those that were declined stand behind the others. */
  function offered(): CaptureState | null {
    const backup = readBackup();
    return backup && isOpen(backup) ? backup : null;
  }

  function putBackups([first, ...behind]: CaptureState[]): void {
    if (first) put(backupFile, { ...first, ...(behind.length > 0 && { behind }) });
    else rmSync(backupFile, { force: true });
  }

  /**
   * No session is given up for another. What an edit left is offered after what waits for a new SOP, and a session whose
   * last screenshot the user has deleted after the first of the others.
   */
  function backUp(previous: CaptureState, next: CaptureState): void {
    const others = backups().filter((backup) => isOpen(backup) && backup.session_id !== previous.session_id);
    const [first, ...behind] = others;
    const isEmptied = previous.session_id === next.session_id;
    const givesWay = first && (isEmptied || (first.purpose !== 'edit' && previous.purpose === 'edit'));
    putBackups(givesWay ? [first, previous, ...behind] : [previous, ...others]);
  }

  /** Fails, and changes nothing, when frames would be replaced that could not be kept. */
  function write(next: CaptureState): void {
    const previous = read();
    if (shouldBackupCaptureState(previous, next)) backUp(previous, next);
    replace(next);
  }

  /** The backup takes the session's place; a session with frames waits under a third name, and then takes the backup's. */
  function restore(restored: CaptureState): void {
    const previous = read();
    if (shouldBackupCaptureState(previous, restored)) put(swapFile, { ...previous, behind: backups().slice(1) });
    try {
      replace(restored);
    } finally {
      settleSwap();
    }
  }

  function settleSwap(): void {
    const waiting = readState(storedIn(swapFile));
    if (waiting && waiting.session_id !== read().session_id) renameSync(swapFile, backupFile);
    else rmSync(swapFile, { force: true });
  }

  function standStill(): void {
    const state = read();
    if (state.active) write({ ...state, active: false });
  }

  function dropBackups(isGone: (backup: CaptureState) => boolean): void {
    const all = backups();
    if (all.some(isGone)) putBackups(all.filter((backup) => !isGone(backup)));
  }

  function clearBackup(): void {
    const left = backups().slice(1);
    putBackups(left);
    if (left.length === 0) rmSync(declinedFile, { force: true });
  }

  return {
    read,
    typed,
    keepTyped: (texts: TypedTexts): void => put(file, { ...read(), typed: texts }),
    readBackup,
    offered,
    write,
    restore,
    clearBackup,
    dropBackups,
    onChange: (listener: () => void): void => void listeners.push(listener),

    /** Screenshots may show what only the person who took them may see, so the next one finds none of them. */
    belongTo(owner: string): void {
      const firstOwner = textOrNull(fieldsOf(storedIn(ownerFile)).owner);
      if (firstOwner === null) put(ownerFile, { owner });
      const own = firstOwner === null || firstOwner === owner ? firstFile : `${firstFile}.of-${owner}`;
      if (own === file) return;
      try {
        standStill();
      } finally {
        // Also when the disk is full.
        [file, backupFile, declinedFile, swapFile] = filesOf(own);
        for (const listener of listeners) listener();
      }
      settleSwap();
      // A kill, or a full disk, may have left theirs running.
      standStill();
    },

    /**
     * Ends the session for good. The backups of others stay; the one that an edit had displaced comes back. Answers
     * whether a backup ended with it.
     */
    reset(): boolean {
      const ended = read();
      const isOwnBackup = readBackup()?.session_id === ended.session_id;
      const displaced = ended.purpose === 'edit' && !isOwnBackup ? offered() : null;
      const returns = displaced !== null && displaced.purpose !== 'edit';
      replace(returns ? { ...displaced, active: false } : { active: false, frames: [] });
      if (isOwnBackup || returns) clearBackup();
      // What the user had deleted from it goes with it.
      if (ended.frames.length > 0) dropBackups(({ session_id }) => session_id === ended.session_id);
      return isOwnBackup || returns;
    },

    /** Answers the frame's index; null when its session has stopped or another has taken its place. */
    commitCaptureFrame(frame: Omit<CaptureFrame, 'index'>, sessionId: string | undefined): number | null {
      const state = read();
      if (!state.active || state.session_id !== sessionId) return null;
      const index = state.frames.length + 1;
      write({ ...state, frames: [...state.frames, { ...frame, index }] });
      return index;
    },

    /** Answers whether there was a backup to decline. */
    markCaptureBackupDeclined(nowIso: string): boolean {
      const [first, ...behind] = backups();
      if (!first) return false;
      putBackups([...behind, first]);
      put(declinedFile, { identities: [...declined(), captureSessionIdentity(first)], declined_at: nowIso });
      return true;
    },

    /** Everybody's frames; null while a file that can't be read may name more. */
    keptFrames(): CaptureFrame[] | null {
      const [dir, name] = [path.dirname(firstFile), path.basename(firstFile)];
      const files = existsSync(dir) ? readdirSync(dir) : [];
      const states = files
        .filter((other) => other.startsWith(name) && HOLDS_FRAMES.test(other.slice(name.length)))
        .map((other) => readState(storedIn(path.join(dir, other))));
      if (states.includes(null)) return null;
      return states.flatMap((state) => (state ? [state, ...(state.behind ?? [])] : [])).flatMap(({ frames }) => frames);
    },

    /** After a start: finishes a restore that a kill cut short, and closes files that older releases left open to all. */
    recover(): void {
      settleSwap();
      for (const name of [file, backupFile, declinedFile]) if (existsSync(name)) chmodSync(name, OWNER_ONLY.mode);
    },
  };
}
