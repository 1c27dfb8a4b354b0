// What a library leaves in its old folder when it moves and the folder has to stay: where it went, and which files it
// took along. Other computers sync or share that folder. They find it read-only, and their later work comes along.

import fs from 'node:fs/promises';
import path from 'node:path';
import { fieldsOf, textOr } from '../../../shared/plain.ts';
import { INTERNAL_PARENT } from '../../kit/internal-folder.ts';
import { confinedRealFile } from '../../kit/path-confine.ts';
import { writeFileSafely } from '../../kit/write-file.ts';
import { readJsonFile } from '../cloud/sync-state.ts';

/** The first line names the place, and each further one a file. There can be a hundred thousand. */
export const MOVED_BASENAME = 'moved.txt';
const EARLIER_BASENAME = 'moved.json';
/** They tell of one folder alone, so they never move along. */
export const MOVED_MARKS = Object.freeze([MOVED_BASENAME, EARLIER_BASENAME]);
const LONGEST_PLACE_BYTES = 32 * 1024;

export interface MovedMark {
  /** As the computer that moved it names the folder. */
  to: string;
  /** The checksum of each file that was taken along, then or later, by its path below the root, with "/" between the names. */
  copied: ReadonlyMap<string, string>;
}

const movedMarkPath = (root: string): string => path.join(root, INTERNAL_PARENT, MOVED_BASENAME);
const earlierMarkPath = (root: string): string => path.join(root, INTERNAL_PARENT, EARLIER_BASENAME);

/** As an earlier release has left it. */
async function readEarlierMark(root: string): Promise<MovedMark | null> {
  const found = confinedRealFile(earlierMarkPath(root), root);
  const { to, copied } = fieldsOf(found.ok ? await readJsonFile(found.safePath) : undefined);
  const sums = Object.entries(fieldsOf(copied)).map(([file, sum]): [string, string] => [file, textOr(sum)]);
  return textOr(to) ? { to: textOr(to), copied: new Map(sums) } : null;
}

/** Where the library has gone; null for one that is where it belongs. */
export async function movedTo(root: string): Promise<string | null> {
  const found = confinedRealFile(movedMarkPath(root), root);
  if (!found.ok) return (await readEarlierMark(root))?.to ?? null;
  try {
    await using file = await fs.open(found.safePath);
    const { buffer, bytesRead } = await file.read(Buffer.alloc(LONGEST_PLACE_BYTES));
    return buffer.toString('utf8', 0, bytesRead).split('\n', 1)[0] || null;
  } catch {
    return null;
  }
}

/** With every file, for whoever takes the later ones along. */
export async function readMovedMark(root: string): Promise<MovedMark | null> {
  const to = await movedTo(root);
  if (to === null) return null;
  if (!confinedRealFile(movedMarkPath(root), root).ok) return readEarlierMark(root);
  const [, ...lines] = (await fs.readFile(movedMarkPath(root), 'utf8')).split('\n');
  const copied = lines.map((line): [string, string] => {
    const at = line.indexOf(' ');
    return [line.slice(at + 1), line.slice(0, at)];
  });
  return { to, copied: new Map(copied) };
}

export const writeMovedMark = (root: string, { to, copied }: MovedMark): Promise<void> =>
  writeFileSafely(movedMarkPath(root), [to, ...[...copied].map(([file, sum]) => `${sum} ${file}`)].join('\n'), {
    what: 'noting that the library has moved',
  });

/** Call it for each file that lies in both folders by now: whoever follows next, even after a kill, must not bring it again. */
export async function noteCopied(root: string, file: string, sum: string): Promise<void> {
  const earlier = confinedRealFile(movedMarkPath(root), root).ok ? null : await readEarlierMark(root);
  if (earlier) await writeMovedMark(root, earlier);
  const found = confinedRealFile(movedMarkPath(root), root);
  if (found.ok) await fs.appendFile(found.safePath, `\n${sum} ${file}`);
}

export async function removeMovedMark(root: string): Promise<void> {
  for (const mark of [movedMarkPath(root), earlierMarkPath(root)]) await fs.rm(mark, { force: true });
}
