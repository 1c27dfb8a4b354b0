// The manifest of a working folder. "Nothing there" and "cannot be read just now" are kept apart:
// the first is an answer, the second an error, so that nobody takes held work for none.

import path from 'node:path';
import { errorCode } from '../../../shared/errors.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { isOneOf, isRecord, type PlainRecord, parseJson } from '../../../shared/plain.ts';
import type { Files } from '../../kit/files.ts';
import { writeFileSafely } from '../../kit/write-file.ts';
import type { Disk } from '../surroundings.ts';

export interface WorkingManifest {
  /** The name of the manifest's file without ".json". */
  slug: string;
  doc: StoredManifest;
}

/** The room's own records begin so. A manifest may begin with a dot, too: older releases made such stems. */
const OWN_RECORD_PREFIX = '.ostrel-';

function nullWhenAbsent(error: unknown): null {
  if (isOneOf(['ENOENT', 'ENOTDIR'], errorCode(error))) return null;
  throw error;
}

export async function namesIn(folder: string, files: Files): Promise<string[]> {
  return (await files.readdir(folder).catch(nullWhenAbsent)) ?? [];
}

/** Links are not followed and do not count. */
export async function foldersIn(folder: string, files: Files): Promise<string[]> {
  const entries = (await files.readdir(folder, { withFileTypes: true }).catch(nullWhenAbsent)) ?? [];
  return entries.filter((entry) => entry.isDirectory()).map((entry) => entry.name);
}

/** Null when the file is not there or holds no record. */
export async function readRecord(file: string, files: Files): Promise<PlainRecord | null> {
  const value = parseJson((await files.readFile(file, 'utf8').catch(nullWhenAbsent)) ?? '');
  return isRecord(value) ? value : null;
}

export async function manifestNamesIn(folder: string, files: Files): Promise<string[]> {
  return (await namesIn(folder, files)).filter((name) => name.endsWith('.json') && !name.startsWith(OWN_RECORD_PREFIX));
}

/** Null unless the folder holds exactly one manifest. */
export async function workingManifestIn(folder: string, files: Files): Promise<WorkingManifest | null> {
  const [name, ...others] = await manifestNamesIn(folder, files);
  if (name === undefined || others.length > 0) return null;
  const doc = await readRecord(path.join(folder, name), files);
  return doc && { slug: name.slice(0, -'.json'.length), doc };
}

export function writeWorkingManifest(folder: string, { slug, doc }: WorkingManifest, { files, clock }: Disk) {
  return writeFileSafely(path.join(folder, `${slug}.json`), JSON.stringify(doc, null, 2), { files, clock });
}
