// The thread that reads a long log. Nobody else is held up here, so it reads one file after the other.

import { parentPort, workerData } from 'node:worker_threads';
import { readStoredTextNow } from '../store-files.ts';
import { type ReadRecord, readLogRecord, type UnreadFile } from './read-records.ts';
import { parseRecord } from './record.ts';

/** What the main thread takes over in a few milliseconds. */
const AT_A_TIME = 300;

function readNow(unread: UnreadFile): ReadRecord {
  const stored = readStoredTextNow(`${unread.folder}/${unread.name}`);
  return { ...unread, ...(stored.ok ? parseRecord(unread.name, stored.text) : stored) };
}

const files: UnreadFile[] = workerData;
let some: ReadRecord[] = [];
for (const [at, file] of files.entries()) {
  some.push(file.cloud ? await readLogRecord(file) : readNow(file));
  if (some.length < AT_A_TIME && at < files.length - 1) continue;
  parentPort?.postMessage(some);
  some = [];
}
