// Whether a file may be opened as a recording, as far as that can be told without reading it.

import { lstat } from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '../../../shared/errors.ts';
import { SUPPORTED_EXTENSIONS } from '../../../shared/recording.ts';

const MIN_BYTES = 1024;

export const RECORDING_GONE = 'The recording could not be found. It may have been moved or deleted.';
/** Helps with a recording in another format, and with most broken ones. */
export const EXPORT_ADVICE = 'Export it as MP4 (H.264) and try again.';
const RECORDING_UNREADABLE = 'The recording could not be read. Check that you may open the file.';

/** Gives the size in bytes, or throws a sentence. */
export async function checkRecording(videoPath: unknown): Promise<number> {
  if (typeof videoPath !== 'string' || !path.isAbsolute(videoPath) || videoPath.includes('\0')) {
    throw new Error('Not a video file path.');
  }
  if (!SUPPORTED_EXTENSIONS.includes(path.extname(videoPath).toLowerCase())) {
    throw new Error('This file type is not a supported video. Use an MP4 or MOV recording.');
  }
  const found = await lstat(videoPath).catch((cause) => {
    throw new Error(errorCode(cause) === 'ENOENT' ? RECORDING_GONE : RECORDING_UNREADABLE, { cause });
  });
  if (!found.isFile() || found.size < MIN_BYTES) throw new Error('Not a video file.');
  return found.size;
}
