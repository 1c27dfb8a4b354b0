// Makes a folder name, valid on every system, of the name that somebody typed for a new library.

import { replaceInvisible } from '../../../shared/invisible.ts';
import { textOr } from '../../../shared/plain.ts';
import { isDeviceName } from '../../kit/safe-names.ts';

const NAME_MAX = 100;

/** `problem` is a sentence, or the word "empty", which the caller words. */
export function libraryFolderName(typed: unknown): { ok: true; name: string } | { ok: false; problem: string } {
  const name = replaceInvisible(textOr(typed), '')
    .replace(/[\\/:*?"<>|]/g, '-')
    .trim()
    .replace(/[. ]+$/, '');
  const refuse = (problem: string) => ({ ok: false as const, problem });
  if (name === '') return refuse('empty');
  if (name.startsWith('.')) return refuse('A library’s name can’t start with a dot.');
  if (isDeviceName(name)) return refuse(`“${name}” can’t be a folder name. Choose another name.`);
  return [...name].length > NAME_MAX ? refuse(`Use ${NAME_MAX} characters or fewer.`) : { ok: true, name };
}
