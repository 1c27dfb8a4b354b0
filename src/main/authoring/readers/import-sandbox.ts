// PDF and Word files are never parsed in the main process. Each gets a process of its own, with limits of time and
// memory, from which only text and picture bytes come back; and those are believed only within the caps.

import path from 'node:path';
import type { Helpers } from '../../../desktop/desktop.ts';
import { codedError, errorMessage } from '../../../shared/errors.ts';
import { fieldsOf, integerOrNull, type PlainRecord, textOr, textOrNull } from '../../../shared/plain.ts';
import { unlessCancelled } from '../../kit/cancelled.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { extensionOf } from './extract-file.ts';
import {
  createElementList,
  IMPORT_LIMITS,
  type ImportedImage,
  type ImportKind,
  type ImportLimits,
  type ImportResult,
  type ReaderJob,
} from './import-records.ts';

/** Is shown how a file was read, and changes nothing. None of its functions throws or waits. */
export interface ImportOnlooker {
  /**
   * Asked once, before the process starts. Only on true does the job ask for a trace, and only
   * then is `read` or `failed` called once the reading has ended.
   */
  wants(kind: ImportKind): boolean;
  read(job: ReaderJob, result: ImportResult): void;
  failed(job: ReaderJob, error: unknown): void;
}

/**
 * A limit given here replaces its own default alone: with just `timeoutMs` set, the memory limits
 * stay as in `IMPORT_LIMITS`.
 */
export interface SandboxOptions extends Partial<ImportLimits> {
  onlooker?: ImportOnlooker;
  helpers: Helpers;
  log: LogLine;
  signal?: AbortSignal;
}

/** The reader itself gave up. The message is in its own words, and `importErrorName` is its error's name. */
export const READER_FAILED = 'EIMPORTREADER';

const READER_SCRIPT = path.join(import.meta.dirname, 'reader-process.ts');
const SENTENCES = Object.freeze({
  noStart: 'Ostrel couldn’t start its safe document reader, so this file was not opened. Restart Ostrel and try again.',
  time: 'The document took too long to read and was stopped.',
  memory: 'The document needs more memory to read than is allowed and was stopped.',
  stopped: 'The document reader stopped unexpectedly.',
  overCaps: 'The document has more images than Ostrel can import at once.',
});

const KINDS = new Map<string, ImportKind>([
  ['.pdf', 'pdf'],
  ['.docx', 'docx'],
]);

/**
 * Goes by the ending alone, in upper or lower case: 'Plan.PDF' gives 'pdf', and 'plan.txt' gives
 * undefined.
 */
export const kindFor = (filename: string): ImportKind | undefined => KINDS.get(extensionOf(filename));

/**
 * Takes an unchecked record, so whatever has no known type falls through to the `stopped`
 * sentence, as does the empty record for a process that ended without an outcome. Only 'failed'
 * carries `READER_FAILED` and `importErrorName`, by which a caller can tell an encrypted file.
 */
function failureOf({ type, error, name }: PlainRecord): Error {
  if (type === 'out-of-memory') return new Error(SENTENCES.memory);
  if (type === 'crashed') return new Error(`The document could not be read (${textOrNull(error) ?? 'reader failed'}).`);
  if (type !== 'failed') return new Error(SENTENCES.stopped);
  const failure = codedError(READER_FAILED, textOrNull(error) ?? 'The document could not be read.');
  return Object.assign(failure, { importErrorName: textOr(name) });
}

/**
 * Messages, the timer and the end of the process race to settle one promise. The first wins and
 * later calls do nothing, so an 'ended' after a good result cannot turn it into a failure.
 */
function runReader(job: ReaderJob, { helpers, log, signal }: SandboxOptions): Promise<ImportResult> {
  const { promise, resolve, reject } = Promise.withResolvers<ImportResult>();
  // Applies the caps again on this side and numbers the pictures from 1 as they arrive; the index
  // in the message is not used.
  const pictures = createElementList(job.kind);

  function unavailable(cause: unknown): Error {
    log(`[import] worker unavailable (${errorMessage(cause)}); ${job.kind} import refused`);
    return codedError('EIMPORTSANDBOX', SENTENCES.noStart, cause);
  }

  function hear(message: PlainRecord): void {
    if (message.type === 'picture') {
      const { imageBytes, contentType } = fieldsOf<ImportedImage>(message.image);
      if (imageBytes instanceof Uint8Array) pictures.addPicture(imageBytes, textOr(contentType));
      // One picture over the caps fails the whole import, while those the reader itself left out
      // arrive as a number in `imagesSkipped`.
      if (pictures.skipped() > 0) reject(new Error(SENTENCES.overCaps));
    } else if (message.type === 'read') {
      const trace = textOrNull(message.trace);
      const count = (value: unknown) => Math.max(0, integerOrNull(value) ?? 0);
      // Pictures have to come before this message, because it settles the promise and the reader
      // is then killed.
      resolve({
        text: textOr(message.text),
        images: pictures.result().images,
        imagesSkipped: count(message.imagesSkipped),
        imagesUnshown: count(message.imagesUnshown),
        ...(trace && { trace }),
      });
    } else {
      reject(failureOf(message));
    }
  }

  try {
    const reader = helpers.start(READER_SCRIPT, { name: 'document reader' });
    const timer = setTimeout(() => reject(new Error(SENTENCES.time)), job.limits.timeoutMs);
    reader.on('message', (message) => hear(fieldsOf(message)));
    // Without a pid no process came up, which is told as a reader that could not start and not as
    // one that stopped.
    reader.on('ended', () => reject(reader.pid === undefined ? unavailable('no process') : failureOf({})));
    reader.post(job);
    // Cleans up after success and failure alike; without it a reader that ran out of time would go
    // on working.
    return unlessCancelled(signal, promise).finally(() => {
      clearTimeout(timer);
      reader.kill();
    });
  } catch (error) {
    return Promise.reject(unavailable(error));
  }
}

export async function extractImport(bytes: Uint8Array, filename: string, options: SandboxOptions) {
  const { helpers, log, onlooker, signal, ...limits } = options;
  const kind = kindFor(filename);
  if (!kind) throw new Error(`Not a sandboxed import type: ${filename}`);
  const job = { kind, bytes, limits: { ...IMPORT_LIMITS, ...limits }, wantsTrace: onlooker?.wants(kind) === true };
  const reading = runReader(job, { helpers, log, signal });
  // A side branch: the caller gets `reading` itself, so the onlooker can neither delay nor change
  // the outcome. The second handler also keeps a failed reading from surfacing here as an
  // unhandled rejection.
  if (job.wantsTrace)
    reading.then(
      (result) => onlooker?.read(job, result),
      (error: unknown) => onlooker?.failed(job, error),
    );
  return reading;
}
