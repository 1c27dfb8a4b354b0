// The text of the uploads that are safe to read in the main process. An upload is bytes, never a path.

import path from 'node:path';
import { codedError } from '../../../shared/errors.ts';
import type { PlainFile } from './import-records.ts';
import { plainLines } from './plain-lines.ts';
import { rtfToText } from './rtf-to-text.ts';

export const UNSUPPORTED_TYPE = 'EUNSUPPORTEDTYPE';

export const extensionOf = (filename: string): string => path.extname(filename).toLowerCase();

/** What Windows calls "Unicode" is UTF-16 with a byte-order mark, and "ANSI" its code page for western Europe. */
function extractText(bytes: Uint8Array): string {
  const [first, second] = bytes;
  const utf16 = (first === 0xff && second === 0xfe && 'utf-16le') || (first === 0xfe && second === 0xff && 'utf-16be');
  if (utf16) return new TextDecoder(utf16).decode(bytes);
  const text = new TextDecoder().decode(bytes);
  if (!text.includes('\ufffd')) return text;
  // A damaged byte or two do not make another code page of it.
  const signs = text.match(/[\u0080-\uffff]/g) ?? [];
  const lost = signs.filter((sign) => sign === '\ufffd').length;
  return lost > signs.length / 2 ? new TextDecoder('windows-1252').decode(bytes) : text;
}

export async function extractFile(bytes: Uint8Array, filename: string): Promise<PlainFile> {
  const extension = extensionOf(filename);
  if (extension === '.txt' || extension === '.md')
    return { text: plainLines(extractText(bytes), extension === '.md'), imagesUnshown: 0 };
  if (extension === '.rtf') return rtfToText(bytes);
  throw codedError(UNSUPPORTED_TYPE, `Unsupported file type: ${extension || '(none)'}`);
}
