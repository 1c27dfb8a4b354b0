// Reads the files of the log that no earlier reading has seen. After a start that can be all of them, tens of thousands,
// and then a thread does it.

import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { sideBySide } from '../../kit/side-by-side.ts';
import { FILES_AT_ONCE } from '../../library/listing/library-walk.ts';
import { readStoredText } from '../store-files.ts';
import { parseRecord } from './record.ts';

export interface UnreadFile {
  folder: string;
  name: string;
  /** A Windows placeholder. */
  cloud?: true;
}

export type ReadRecord = UnreadFile & ReturnType<typeof parseRecord>;

/** A thread takes longer to start than these take to be read. */
const FEW = 100;

export async function readLogRecord(unread: UnreadFile): Promise<ReadRecord> {
  const stored = await readStoredText(`${unread.folder}/${unread.name}`, unread);
  return { ...unread, ...(stored.ok ? parseRecord(unread.name, stored.text) : stored) };
}

/** Hands over the records as they come. Fails when it is called off. */
export async function readRecords(
  files: UnreadFile[],
  hear: (read: ReadRecord[]) => void,
  signal?: AbortSignal,
): Promise<void> {
  if (files.length <= FEW) return hear(await sideBySide(files, FILES_AT_ONCE, readLogRecord));
  const worker = new Worker(new URL('record-worker.ts', import.meta.url), { execArgv: [], workerData: files });
  worker.on('message', hear);
  try {
    await once(worker, 'exit', { signal });
  } finally {
    void worker.terminate();
  }
}
