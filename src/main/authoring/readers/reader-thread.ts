// The thread of the reader's process that meets the foreign file. It answers once.

import { parentPort, workerData } from 'node:worker_threads';
import { errorMessage } from '../../../shared/errors.ts';
import { fieldsOf, textOr, type Untested } from '../../../shared/plain.ts';
import type { ImportResult, ReaderJob } from './import-records.ts';

export type ThreadReply = ({ ok: true } & ImportResult) | { ok: false; error: string; name: string };

async function read({ kind, bytes, wantsTrace }: Untested<ReaderJob>): Promise<ImportResult> {
  if (!(bytes instanceof Uint8Array)) throw new TypeError('A reader takes bytes');
  // Each reader is loaded only when its kind is asked for.
  if (kind === 'pdf') return (await import('./pdf/extract-pdf.ts')).extractPdfWithImages(bytes, wantsTrace === true);
  if (kind !== 'docx') throw new Error(`unknown import kind: ${kind}`);
  // A view on the same memory; offset and length matter, as the array may cover only part of its
  // buffer.
  return (await import('./docx/extract-docx.ts')).extractDocx(
    Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length),
  );
}

/**
 * A failed reading becomes an ordinary reply, so the thread's `error` event is left for real
 * crashes. The name travels separately because only the message text is sent.
 */
const reply = await read(fieldsOf(workerData)).then(
  (result): ThreadReply => ({ ok: true, ...result }),
  (error: unknown): ThreadReply => ({ ok: false, error: errorMessage(error), name: textOr(fieldsOf(error).name) }),
);
parentPort?.postMessage(reply);
