// Reads one uploaded document of any kind. What goes wrong is said in a person's words, with the file's name.

import { errorCode, errorMessage } from '../../../shared/errors.ts';
import { fieldsOf } from '../../../shared/plain.ts';
import { isCancelled } from '../../kit/cancelled.ts';
import { extractFile, UNSUPPORTED_TYPE } from './extract-file.ts';
import { type ImportResult, PASSWORD_FAILURE } from './import-records.ts';
import { extractImport, kindFor, READER_FAILED, type SandboxOptions } from './import-sandbox.ts';

const PROTECTED = 'This file is protected by a password.';
const UNREADABLE = 'This file is damaged, or of a kind that can’t be read.';

/**
 * A password is named whichever way the file was read. Otherwise only the sandbox's own messages
 * are shown, except for `READER_FAILED`; a parser's message, such as that of RTF groups nested too
 * deeply, becomes `UNREADABLE`.
 */
function sentenceFor(error: unknown, sandboxed: boolean): string {
  if (fieldsOf(error).importErrorName === PASSWORD_FAILURE) return PROTECTED;
  return sandboxed && errorCode(error) !== READER_FAILED ? errorMessage(error) : UNREADABLE;
}

export async function readUpload(bytes: Uint8Array, filename: string, sandbox: SandboxOptions): Promise<ImportResult> {
  const sandboxed = kindFor(filename) !== undefined;
  try {
    // Without `await`, a rejection would slip past the `catch` below.
    if (sandboxed) return await extractImport(bytes, filename, sandbox);
    // The defaults stand first, so whatever `extractFile` returns overrides them.
    return { images: [], imagesSkipped: 0, ...(await extractFile(bytes, filename)) };
  } catch (error) {
    // Callers can still tell these two by their code or kind, so they stay unwrapped.
    if (errorCode(error) === UNSUPPORTED_TYPE || isCancelled(error)) throw error;
    throw new Error(`Couldn’t read “${filename}”. ${sentenceFor(error, sandboxed)}`, { cause: error });
  }
}
