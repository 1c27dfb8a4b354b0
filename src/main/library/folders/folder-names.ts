// Which names a library's folders may have, so that they work on every colleague's system, and how a
// folder path from a page becomes a place on disk. None leads upwards or into a hidden folder.

import path from 'node:path';
import { textOr } from '../../../shared/plain.ts';
import { failure, type Reply } from '../../../shared/reply.ts';
import { isSkippedFolder } from '../../storage/library-names.ts';

const MAX_NAME_LEN = 80;
const NOT_ALLOWED = 'That folder name isn’t allowed.';

const REFUSALS: [refuses: (name: string) => boolean, sentence: string][] = [
  [(name) => name === '', 'A folder name is required.'],
  [(name) => name.length > MAX_NAME_LEN, `Folder names must be ${MAX_NAME_LEN} characters or fewer.`],
  [(name) => name === '.' || name.includes('..'), NOT_ALLOWED],
  [(name) => /[/\\]/.test(name), 'Folder names can’t contain slashes.'],
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused
  [(name) => /[<>:"|?*\u0000-\u001f]/.test(name), 'Folder names can’t contain < > : " | ? * or control characters.'],
  [(name) => name.startsWith('.'), 'Folder names can’t start with a dot.'],
  [(name) => name.endsWith('.'), 'Folder names can’t end with a dot or space.'],
  [(name) => /^(con|prn|aux|nul|com[1-9]|lpt[1-9])$/i.test(name), 'That name is reserved by the operating system.'],
  // The folder, with all that is in it, would vanish from the library.
  [isSkippedFolder, NOT_ALLOWED],
];

export function validateFolderName(given: unknown): Reply<{ name: string }> {
  const name = textOr(given).trim();
  const refusal = REFUSALS.find(([refuses]) => refuses(name));
  return refusal ? failure(refusal[1]) : { ok: true, name };
}

export interface FolderPlace {
  abs: string;
  rel: string;
}

/** Windows reads ".. " as "..". */
const leadsAstray = (name: string) => /^[.\s]*$/.test(name) || name.includes('\0') || isSkippedFolder(name);

/**
 * On the text alone. Names are used as written: " Team" and "Team" can be two folders. Other programs make folders such
 * as "Acme Inc.", and the rules for new names do not hold for those.
 */
export function resolveUnderRoot(root: string, rel: unknown): Reply<FolderPlace> {
  const names = textOr(rel).trim() === '' ? [] : textOr(rel).split(/[/\\]/).filter(Boolean);
  const astray = names.find(leadsAstray);
  if (astray !== undefined) {
    const verdict = validateFolderName(astray);
    return verdict.ok ? failure(NOT_ALLOWED) : verdict;
  }
  return { ok: true, abs: path.join(path.resolve(root), ...names), rel: names.join('/') };
}
