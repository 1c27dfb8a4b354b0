// One program per user-data folder. The lock is a database transaction that is never ended: the one lock of the
// operating system that Node can take synchronously everywhere, and it dies with its process.
// A refused start leaves a note with its arguments in an inbox that the holder watches.

import { randomUUID } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, statSync, watch, writeFileSync } from 'node:fs';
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
  /** Until this is called, second starts wait in the inbox. */
  listen(): void;
  release(): void;
}

const SQLITE_BUSY = 5;
/** An older note was meant for a program that has ended since. */
const NOTE_LIFE_MS = 60_000;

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

  function handOver(): void {
    if (handedOver) return;
    handedOver = true;
    writeFileSync(`${ownNote}.tmp`, JSON.stringify(deps.thisStart), { mode: 0o600 });
    renameSync(`${ownNote}.tmp`, ownNote);
  }

  function readInbox(): void {
    if (!listening || !letGo) return;
    try {
      for (const name of readdirSync(inbox).sort()) {
        const start = name.endsWith('.json') ? takeNote(path.join(inbox, name)) : null;
        if (start) deps.onSecondStart(start);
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
    listen() {
      listening = true;
      readInbox();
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

function takeNote(file: string): Start | null {
  const fresh = Date.now() - statSync(file).mtimeMs < NOTE_LIFE_MS;
  const { args, workingFolder } = fieldsOf<Start>(parseJson(readFileSync(file, 'utf8')));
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
