// Whether a file may be opened as a recording, as far as that can be told without reading it, and why one can't be read.

import { lstat, open } from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '../../../shared/errors.ts';
import { SUPPORTED_EXTENSIONS } from '../../../shared/recording.ts';

const MIN_BYTES = 1024;

export const RECORDING_GONE = 'The recording could not be found. It may have been moved or deleted.';
/** Helps with a recording in another format, and with most broken ones. */
const EXPORT_ADVICE = 'Export it as MP4 (H.264) and try again.';
const CUT_OFF = 'This recording is incomplete: its end is missing. Copy or download it again, then try again.';
/** Of which an MP4 or MOV file consists on the outside. */
const OUTER_BOXES = ['ftyp', 'styp', 'moov', 'moof', 'mdat', 'sidx', 'mfra', 'free', 'skip', 'wide', 'uuid', 'pnot'];
const BOX_HEADER_BYTES = 16;

/** `what` could not be done with it. */
export class UnreadableRecording extends Error {
  constructor(what: string) {
    super(`${what} ${EXPORT_ADVICE}`);
  }
}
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

/** Whether one of the file's outermost boxes is longer than what is left of the file. */
async function isCutOff(videoPath: string): Promise<boolean> {
  await using file = await open(videoPath);
  const { size } = await file.stat();
  const header = Buffer.alloc(BOX_HEADER_BYTES);
  for (let offset = 0; offset + BOX_HEADER_BYTES <= size; ) {
    await file.read(header, 0, BOX_HEADER_BYTES, offset);
    const isBox = OUTER_BOXES.includes(header.toString('latin1', 4, 8));
    const stated = header.readUInt32BE(0);
    const length = stated === 1 ? Number(header.readBigUInt64BE(8)) : stated || size - offset;
    if (!isBox || length < 8) return false;
    if (offset + length > size) return true;
    offset += length;
  }
  return false;
}

/** What to tell the user after a failure. */
export async function whyUnreadable(error: unknown, videoPath: string): Promise<unknown> {
  const isCut = error instanceof UnreadableRecording && (await isCutOff(videoPath).catch(() => false));
  return isCut ? new Error(CUT_OFF, { cause: error }) : error;
}
