// What the main window may ask of a video import.

import path from 'node:path';
import { fieldsOf, textOr, textOrNull } from '../../../../shared/plain.ts';
import { failure } from '../../../../shared/reply.ts';
import type { ReplyOf } from '../../../../shared/requests/declared.ts';
import { type GoChoices, HINT_MAX_CHARS } from '../../../../shared/video-import.ts';
import type { GuardedHandle } from '../../../gate/handle.ts';
import type { LogLine } from '../../../kit/log-file.ts';
import { profileText } from '../../../packages/text-cleaners.ts';
import { BUSY, type ImportJobs } from './jobs.ts';

/**
 * `path` and `index` are exclusive, so 4095 characters and index 999 are the largest that pass.
 * `indices` is inclusive: 200 entries are allowed.
 */
const LIMITS = Object.freeze({ path: 4096, indices: 200, index: 1000 });
const NO_CHOICE = failure('Choose the procedures to write.');

export interface RequestDeps {
  guardedHandle: GuardedHandle;
  jobs: ImportJobs;
  /** Null when the user closed the dialog. */
  pickFile(): Promise<string | null>;
  /** Fails with a sentence. */
  checkRecording(file: string): Promise<unknown>;
  log: LogLine;
}

const isIndex = (value: unknown): value is number =>
  typeof value === 'number' && Number.isInteger(value) && value >= 0 && value < LIMITS.index;

/**
 * One bad entry rejects the whole list. An empty list is valid and duplicates pass; it is up to
 * the caller whether empty makes sense.
 */
function readIndices(payload: unknown): number[] | null {
  const { indices } = fieldsOf(payload);
  return Array.isArray(indices) && indices.length <= LIMITS.indices && indices.every(isIndex) ? indices : null;
}

/**
 * Rejects nothing: unknown values fall back to `off` and false, and a long hint is cut. An empty
 * author or department adds no key at all, because spreading an empty string adds nothing.
 */
function readChoices(payload: unknown): GoChoices {
  const fields = fieldsOf<GoChoices>(payload);
  const author = profileText(fields.author);
  const department = profileText(fields.department);
  return {
    hint: textOr(fields.hint).slice(0, HINT_MAX_CHARS),
    privacy: fields.privacy === 'manual' ? 'manual' : 'off',
    keepFaces: fields.keepFaces === true,
    ...(author && { author }),
    ...(department && { department }),
  };
}

export function registerImportRequests({ guardedHandle, jobs, pickFile, checkRecording, log }: RequestDeps): void {
  async function start(payload: unknown): Promise<ReplyOf<'video-import-start'>> {
    // Asked before the dialog opens. `jobs.start` asks again, since another import may have begun
    // while the user was picking or the file was being checked.
    if (jobs.running()) return BUSY;
    const fields = fieldsOf(payload);
    const file = fields.source === 'pick' ? await pickFile() : textOr(fields.path);
    if (file === null) return { ok: false, cancelled: true };
    if (file.length >= LIMITS.path || !path.isAbsolute(file)) return failure('Choose a video file.');
    try {
      await checkRecording(file);
    } catch (error) {
      // The message of the error is shown to the user as it is, so `checkRecording` has to fail
      // with words meant for them.
      return failure(textOrNull(fieldsOf(error).message) ?? 'That file cannot be imported.');
    }
    const reply = await jobs.start(file);
    if (reply.ok) log(`[video] import started: ${reply.id}`);
    return reply;
  }

  guardedHandle('video-import-status', () => ({ ok: true, job: jobs.status() }));
  guardedHandle('video-import-start', (_, payload) => start(payload));
  guardedHandle('video-import-go', (_, payload) => jobs.go(readChoices(payload)));
  // Passed directly: this handler and the three below it take no arguments, so the payload is
  // ignored.
  guardedHandle('video-import-cancel', jobs.cancel);
  guardedHandle('video-import-retry', jobs.retry);
  guardedHandle('video-import-retry-dismiss', jobs.dismissFailed);
  guardedHandle('video-import-dismiss-rest', jobs.dismissRest);
  guardedHandle('video-import-choose', (_, payload) => {
    const indices = readIndices(payload);
    // An empty list goes through and means that no procedure is to be written.
    return indices ? jobs.choose(indices) : NO_CHOICE;
  });
  guardedHandle('video-import-more', (_, payload) => {
    const indices = readIndices(payload);
    // Unlike the choice above, writing more needs at least one index.
    return indices?.length ? jobs.writeMore(indices) : NO_CHOICE;
  });
}
