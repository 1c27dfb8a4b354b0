// Makes a folder name, valid on every system, of the name that somebody typed for a new library.

import { textOr } from '../../../shared/plain.ts';

const NAME_MAX = 100;
const INVISIBLE = /[\p{Cc}\u00ad\u061c\u200b-\u200f\u2028-\u202e\u2060-\u2069\ufeff]/gu;
const WINDOWS_DEVICE = /^(con|prn|aux|nul|com\d|lpt\d)(\.|$)/i;

/** `problem` is a sentence, or the word "empty", which the caller words. */
export function libraryFolderName(typed: unknown): { ok: true; name: string } | { ok: false; problem: string } {
  const name = textOr(typed)
    .replace(INVISIBLE, '')
    .replace(/[\\/:*?"<>|]/g, '-')
    .trim()
    .replace(/[. ]+$/, '');
  const refuse = (problem: string) => ({ ok: false as const, problem });
  if (name === '') return refuse('empty');
  if (name.startsWith('.')) return refuse('A library’s name can’t start with a dot.');
  if (WINDOWS_DEVICE.test(name)) return refuse(`“${name}” can’t be a folder name. Choose another name.`);
  return [...name].length > NAME_MAX ? refuse(`Use ${NAME_MAX} characters or fewer.`) : { ok: true, name };
}
