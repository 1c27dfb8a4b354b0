// Turns a process record into the text of its file, with everything that was kept from reading it.
// Each refusal's message is meant for the user.

import { codedError } from '../../shared/errors.ts';
import { isUnsupportedStep, type Process } from '../../shared/process.ts';
import { MAX_JSON_FILE_BYTES } from '../storage/cloud/sync-state.ts';
import { asWritten, keepsContent } from './kept-content.ts';

export const PROCESS_READ_ONLY_MESSAGE =
  'This process has more steps, history or detail than this version of Ostrel can change, so it opens read-only and its file was left as it is. Your changes are still on screen.';
const PROCESS_UNSAVEABLE_MESSAGE =
  'This process has content from a newer or damaged file that can’t be saved here. Your changes are still on screen.';
const PROCESS_TOO_LARGE_MESSAGE =
  'This process is too large to save. Remove some steps or shorten its text, then try again.';

const fits = (text: string) => Buffer.byteLength(text) <= MAX_JSON_FILE_BYTES;

/** Indented when that fits the size limit, else compact. */
export function serializeProcessForWrite(process: Process): string {
  if (process._readOnly) throw codedError('PROCESS_READ_ONLY', PROCESS_READ_ONLY_MESSAGE);
  const steps = process.steps.filter((step) => !isUnsupportedStep(step) || keepsContent(step));
  const intro = process.intro && asWritten(process.intro);
  const written = { ...process, intro, steps: steps.map(asWritten), history: process.history.map(asWritten) };
  const value = asWritten(written);

  try {
    for (const indent of [2, 0]) {
      const text = `${JSON.stringify(value, null, indent)}\n`;
      if (fits(text)) return text;
    }
  } catch (error) {
    // Kept content can be nested too deeply to be written.
    throw codedError('PROCESS_UNSAVEABLE', PROCESS_UNSAVEABLE_MESSAGE, error);
  }

  // Shortening their text would not help the user when the bulk is what they cannot see.
  const parts = [process, process.intro ?? {}, ...process.steps, ...process.history];
  const bulkIsKept = (process._newerFormat || parts.some(keepsContent)) && fits(JSON.stringify(process));
  throw bulkIsKept
    ? codedError('PROCESS_UNSAVEABLE', PROCESS_UNSAVEABLE_MESSAGE)
    : codedError('PROCESS_TOO_LARGE', PROCESS_TOO_LARGE_MESSAGE);
}
