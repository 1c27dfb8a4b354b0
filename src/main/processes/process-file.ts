// Reads, probes and writes one process file. A file that cannot be read or understood is never changed.

import type { Stats } from 'node:fs';
import path from 'node:path';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { errorCode, errorMessage } from '../../shared/errors.ts';
import type { Process } from '../../shared/process.ts';
import { failure, type Reply } from '../../shared/reply.ts';
import { plainSentenceFor } from '../kit/disk-sentences.ts';
import { diskFiles, type Files } from '../kit/files.ts';
import type { LogLine } from '../kit/log-file.ts';
import { isReadOnlyFile, type WriteOptions, writeFileSafely } from '../kit/write-file.ts';
import {
  type CloudOptions,
  MAX_JSON_FILE_BYTES,
  placeholderReason,
  type SyncingReason,
} from '../storage/cloud/sync-state.ts';
import { parseProcess } from './parse-process.ts';
import { serializeProcessForWrite } from './serialize-process.ts';

/** Long enough for a sync client that replaces a file by deleting it first. */
const STAT_RETRY_MS = 120;
const FILE_READ_ONLY = 'This process’s file is read-only, so Ostrel can’t change it. Your changes are still on screen.';

/**
 * `reason` fixes the two flags: ready and malformed are materialized, missing and not-a-file are
 * neither, and the remaining reasons are syncing. Both times are filled in unless the file is
 * missing.
 */
export interface ProcessFileState {
  materialized: boolean;
  syncing: boolean;
  reason: 'ready' | 'malformed' | 'missing' | 'not-a-file' | 'read-failed' | 'empty' | SyncingReason;
  /** Only when ready. */
  process?: Process;
  mtimeMs?: number;
  birthtimeMs?: number;
}

export interface ProbeOptions extends CloudOptions {
  log?: LogLine;
  files?: Files;
  clock?: Clock;
}

export async function readProcessFile(file: string): Promise<Reply<{ process: Process }>> {
  try {
    // The size is checked before the read, so an oversized file is not loaded into memory. A file
    // of exactly the limit still passes.
    const { size } = await diskFiles.stat(file);
    if (size > MAX_JSON_FILE_BYTES) return failure(`Process file too large (${size} bytes)`);
    return { ok: true, process: parseProcess(await diskFiles.readFile(file, 'utf8')) };
  } catch (error) {
    return failure(plainSentenceFor(error));
  }
}

export async function writeProcessFile(file: string, process: Process, options: WriteOptions = {}): Promise<Reply> {
  try {
    // This comes before the first look at the disk, because it throws for a read-only or oversized
    // process, and such a refusal must leave the file as it was.
    const text = serializeProcessForWrite(process);
    // lstat sees a link itself, where stat would see its target and the check below would never
    // fire. Any failure of lstat counts as no file, and the write goes ahead.
    const present = await diskFiles.lstat(file).catch(() => null);
    if (present?.isSymbolicLink()) return failure('A file with that name is a symlink.');
    if (present && isReadOnlyFile(present)) return failure(FILE_READ_ONLY);
    // The caller's options are spread last, so a `what` of their own replaces this one.
    await writeFileSafely(file, text, { what: 'saving the process', ...options });
    return { ok: true };
  } catch (error) {
    // Unlike a failed read, a failed write also passes on the code, so a caller can tell
    // PROCESS_TOO_LARGE from a disk error.
    return failure(plainSentenceFor(error), errorCode(error));
  }
}

/** Never reads a cloud placeholder, which would download it. */
export async function detectProcessFileState(file: string, options: ProbeOptions = {}): Promise<ProcessFileState> {
  const { files = diskFiles, clock = systemClock } = options;
  const name = path.basename(file);
  const log: LogLine = (line) => options.log?.(`process-state: ${line}`);

  const found = await statTwice(file, files, clock, log);
  if (!found) return { materialized: false, syncing: false, reason: 'missing' };
  const times = { mtimeMs: found.mtimeMs, birthtimeMs: found.birthtimeMs };
  const here = { materialized: true, syncing: false, ...times };
  const onItsWay = { materialized: false, syncing: true, ...times };

  if (!found.isFile()) {
    log(`${name} is not a regular file`);
    return { ...onItsWay, syncing: false, reason: 'not-a-file' };
  }
  // This must come before the read, which would start the download. It follows the check for a
  // regular file, so folders and the like never get here.
  const elsewhere = await placeholderReason(file, found, options);
  if (elsewhere) return { ...onItsWay, reason: elsewhere };
  // Reported as malformed although nobody parsed it: the file is here, and waiting for a sync
  // would not make it usable.
  if (found.size > MAX_JSON_FILE_BYTES) {
    log(`${name} is ${found.size} bytes — too large to be a Process, not read`);
    return { ...here, reason: 'malformed' };
  }

  const text = await files.readFile(file, 'utf8').catch((error: unknown) => {
    log(`read failed for ${name}: ${errorCode(error) ?? '?'} — treating as syncing`);
    return null;
  });
  // Null stands for a failed read and '' for a file without content. Both count as still syncing,
  // whereas a text of blanks goes on to the parser.
  if (!text) return { ...onItsWay, reason: text === null ? 'read-failed' : 'empty' };
  try {
    return { ...here, reason: 'ready', process: parseProcess(text) };
  } catch (error) {
    // The JSON reader's own message quotes the file, and people's texts have no place in a log.
    log(`${name} read OK but did not parse: ${error instanceof SyntaxError ? 'not JSON' : errorMessage(error)}`);
    return { ...here, reason: 'malformed' };
  }
}

/**
 * Any error earns the second try, not just a missing file. Null means that both tries failed,
 * which the caller reports as missing, so the log is where the two codes can be told apart.
 */
async function statTwice(file: string, files: Files, clock: Clock, log: LogLine): Promise<Stats | null> {
  const name = path.basename(file);
  let firstCode: string;
  try {
    return await files.stat(file);
  } catch (error) {
    firstCode = errorCode(error) ?? '?';
  }
  await clock.sleep(STAT_RETRY_MS);
  try {
    const found = await files.stat(file);
    log(`stat retry succeeded for ${name} (first attempt ${firstCode})`);
    return found;
  } catch (error) {
    log(`stat failed twice for ${name}: ${firstCode} then ${errorCode(error) ?? '?'} (${errorMessage(error)})`);
    return null;
  }
}
