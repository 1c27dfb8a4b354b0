// One program per user-data folder. The lock is a database transaction that is never ended: the one lock of the
// operating system that Node can take synchronously everywhere, and it dies with its process.
// A refused start leaves a note with its arguments in an inbox that the holder watches.

import { randomUUID } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  watch,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { errorMessage } from '../shared/errors.ts';
import { fieldsOf, listOf, parseJson, textOr } from '../shared/plain.ts';

export interface Start {
  args: string[];
  workingFolder: string;
}

export interface SingleInstance {
  take(): boolean;
  /** Whether the holder has taken the note of this refused start. */
  isHandedOver(): boolean;
  /** Until this is called, second starts wait in the inbox. */
  listen(): void;
  /** The program is ending: whoever starts now waits for the lock, and so does whoever was heard a moment ago. */
  leaveStarts(): void;
  release(): void;
}

const SQLITE_BUSY = 5;
/** An older note was meant for a program that has ended since. */
const NOTE_LIFE_MS = 60_000;
/** For so long a start looks whether its note was taken or is back. */
const START_PATIENCE_MS = 2000;

export function createSingleInstance(deps: {
  userData: string;
  thisStart: Start;
  onSecondStart(start: Start): void;
  log(line: string): void;
}): SingleInstance {
  const inbox = path.join(deps.userData, 'starts');
  const ownNote = path.join(inbox, `${Date.now()}-${randomUUID()}.json`);
  let handedOver = false;
  let listening = false;
  let letGo: (() => void) | null = null;
  let taken: { file: string; text: string; at: number }[] = [];

  function handOver(): void {
    if (handedOver) return;
    handedOver = true;
    writeNote(ownNote, JSON.stringify(deps.thisStart));
  }

  function readInbox(): void {
    if (!listening || !letGo) return;
    try {
      for (const name of readdirSync(inbox).sort()) {
        if (!name.endsWith('.json')) continue;
        const file = path.join(inbox, name);
        const note = { file, text: readFileSync(file, 'utf8'), at: Date.now() };
        const start = takeNote(note);
        if (!start) continue;
        taken = [...taken.filter(isRecent), note];
        deps.onSecondStart(start);
      }
    } catch (error) {
      deps.log(`a second start could not be read: ${errorMessage(error)}`);
    }
  }

  function hold(lock: DatabaseSync): () => void {
    rmSync(ownNote, { force: true });
    const first = setImmediate(readInbox);
    const stopWatching = watchFolder(inbox, readInbox);
    return () => {
      clearImmediate(first);
      stopWatching();
      lock.close();
    };
  }

  return {
    take() {
      if (letGo) return true;
      try {
        mkdirSync(inbox, { recursive: true, mode: 0o700 });
        const lock = tryLock(path.join(deps.userData, 'instance.lock'));
        if (lock) letGo = hold(lock);
        else handOver();
        return lock !== null;
      } catch (error) {
        // No other program is known to run. Let this one go on and tell its user what is wrong with the folder.
        deps.log(`running without the single-instance lock: ${errorMessage(error)}`);
        return !handedOver;
      }
    },
    isHandedOver: () => handedOver && !existsSync(ownNote),
    listen() {
      listening = true;
      readInbox();
    },
    leaveStarts() {
      listening = false;
      for (const { file, text } of taken.filter(isRecent)) {
        try {
          writeNote(file, text);
        } catch (error) {
          deps.log(`a second start could not be given back: ${errorMessage(error)}`);
        }
      }
    },
    release() {
      letGo?.();
      letGo = null;
    },
  };
}

function tryLock(file: string): DatabaseSync | null {
  const lock = new DatabaseSync(file);
  try {
    lock.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE');
    return lock;
  } catch (error) {
    lock.close();
    if (fieldsOf(error).errcode === SQLITE_BUSY) return null;
    throw error;
  }
}

const isRecent = ({ at }: { at: number }): boolean => Date.now() - at < START_PATIENCE_MS;

function writeNote(file: string, text: string): void {
  writeFileSync(`${file}.tmp`, text, { mode: 0o600 });
  renameSync(`${file}.tmp`, file);
}

function takeNote({ file, text }: { file: string; text: string }): Start | null {
  const fresh = Date.now() - statSync(file).mtimeMs < NOTE_LIFE_MS;
  const { args, workingFolder } = fieldsOf<Start>(parseJson(text));
  rmSync(file);
  if (!fresh || typeof workingFolder !== 'string') return null;
  return { args: listOf(args).map((arg) => textOr(arg)), workingFolder };
}

function watchFolder(folder: string, changed: () => void): () => void {
  try {
    const watcher = watch(folder, { persistent: false }, changed).on('error', () => {});
    return () => watcher.close();
  } catch {
    // The system has run out of watches.
    const timer = setInterval(changed, 500).unref();
    return () => clearInterval(timer);
  }
}
