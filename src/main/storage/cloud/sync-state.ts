// Whether a file's bytes are really on this disk, or still with the cloud client.

import fs from 'node:fs/promises';
import path from 'node:path';
import { errorCode, errorMessage } from '../../../shared/errors.ts';
import { parseJson } from '../../../shared/plain.ts';
import { pathExists } from '../../kit/files.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { syncedFolder } from './synced-folder.ts';
import { cachedRecallState, type RecallState } from './windows-recall.ts';

export const MAX_JSON_FILE_BYTES = 16 * 2 ** 20;
export const EOCD_SIG = Buffer.from([0x50, 0x4b, 0x05, 0x06]);
const END_RECORD_BYTES = 22;
const LONGEST_ZIP_COMMENT = 65_535;
/** NTFS keeps a file this small inside its own record, with no blocks. */
const NTFS_RESIDENT_BYTES = 1024;
/** No copy or download that is still under way leaves its file alone for this long. */
const AT_REST_MS = 3 * 60_000;

export type SyncingReason = 'cloud-placeholder' | 'icloud-placeholder' | 'dataless' | 'no-central-directory';

export interface PackageState {
  materialized: boolean;
  /** The file is there, but its bytes are not, or not all of them. */
  syncing: boolean;
  /** "forbidden": the user may not read it. "cut-off": it is not whole, and no more of it is coming. */
  reason: 'ready' | 'missing' | 'not-a-file' | 'forbidden' | 'cut-off' | SyncingReason;
  mtimeMs?: number;
  birthtimeMs?: number;
}

export interface CloudOptions {
  /** The folder listing flagged this entry (see `readdirEntries`). */
  cloud?: boolean;
  /** Whether the folder listing showed an iCloud stub for this file; without it the disk is asked. */
  hasStub?: boolean;
  platform?: NodeJS.Platform;
  recallState?: (file: string) => Promise<RecallState>;
}

export function icloudPlaceholderPath(file: string): string {
  return path.join(path.dirname(file), `.${path.basename(file)}.icloud`);
}

export const hasIcloudPlaceholderAsync = (file: string): Promise<boolean> => pathExists(icloudPlaceholderPath(file));

/** Whether a file that is no placeholder will stay as it is: nothing known syncs its folder, and nothing writes it. */
export function isAtRest(file: string, mtimeMs: number): boolean {
  return Math.abs(Date.now() - mtimeMs) > AT_REST_MS && !syncedFolder(path.dirname(file)).synced;
}

export async function hasZipEnd(file: string, knownSize?: number): Promise<boolean> {
  await using handle = await fs.open(file, 'r');
  const size = knownSize ?? (await handle.stat()).size;
  // Our own packages have no comment, so the short look nearly always settles it.
  for (const wanted of [END_RECORD_BYTES, END_RECORD_BYTES + LONGEST_ZIP_COMMENT]) {
    const length = Math.min(size, wanted);
    const { buffer } = await handle.read(Buffer.alloc(length), 0, length, size - length);
    if (buffer.includes(EOCD_SIG)) return true;
  }
  return false;
}

/** What the last bytes of a package that is no placeholder say about it. */
export async function stateOfBytes(file: string, { size, mtimeMs }: { size: number; mtimeMs: number }) {
  try {
    if (await hasZipEnd(file, size)) return 'ready';
    return isAtRest(file, mtimeMs) ? 'cut-off' : 'no-central-directory';
  } catch (error) {
    return errorCode(error) === 'EACCES' ? 'forbidden' : 'no-central-directory';
  }
}

/** Never on Linux: it has no placeholders, and some network and ZFS mounts report no blocks for whole files. */
export function blocksZeroMeansDataless(platform: NodeJS.Platform, size: number, blocks: number): boolean {
  if (platform === 'linux' || blocks !== 0) return false;
  return size > (platform === 'win32' ? NTFS_RESIDENT_BYTES : 0);
}

/** The value of a JSON file of a sensible size; undefined when it is empty, cut off or cannot be read. */
export async function readJsonFile(file: string): Promise<unknown> {
  try {
    if ((await fs.stat(file)).size > MAX_JSON_FILE_BYTES) return undefined;
    return parseJson(await fs.readFile(file, 'utf8'));
  } catch {
    return undefined;
  }
}

export async function isFlatFileMaterialized(file: string, platform = process.platform): Promise<boolean> {
  const found = await fs.stat(file).catch(() => null);
  if (!found?.isFile() || (await hasIcloudPlaceholderAsync(file))) return false;
  return !blocksZeroMeansDataless(platform, found.size, found.blocks) && (await readJsonFile(file)) !== undefined;
}

/** Without an answer the file counts as a placeholder: reading one by mistake would download it. */
export async function isWindowsCloudPlaceholder(file: string, options: CloudOptions = {}): Promise<boolean> {
  const { cloud, platform = process.platform, recallState = cachedRecallState } = options;
  if (!cloud || platform !== 'win32') return false;
  return (await recallState(file).catch(() => 'unknown')) !== 'local';
}

/** Why the bytes of an existing file are elsewhere, found without reading any; null when nothing says so. */
export async function placeholderReason(
  file: string,
  { size, blocks }: { size: number; blocks: number },
  options: CloudOptions = {},
): Promise<SyncingReason | null> {
  if (await isWindowsCloudPlaceholder(file, options)) return 'cloud-placeholder';
  if (options.hasStub ?? (await hasIcloudPlaceholderAsync(file))) return 'icloud-placeholder';
  return blocksZeroMeansDataless(options.platform ?? process.platform, size, blocks) ? 'dataless' : null;
}

export async function detectPackageState(
  file: string,
  options: CloudOptions & { log?: LogLine } = {},
): Promise<PackageState> {
  const found = await fs.stat(file).catch((error: unknown) => {
    const why = `${errorCode(error) ?? '?'} (${errorMessage(error)})`;
    options.log?.(`package-state: stat failed for ${path.basename(file)}: ${why}`);
    return null;
  });
  if (!found) return { materialized: false, syncing: false, reason: 'missing' };

  const times = { mtimeMs: found.mtimeMs, birthtimeMs: found.birthtimeMs };
  if (!found.isFile()) return { materialized: false, syncing: false, reason: 'not-a-file', ...times };
  const elsewhere = await placeholderReason(file, found, options);
  const reason = elsewhere ?? (await stateOfBytes(file, found));
  const syncing = elsewhere !== null || reason === 'no-central-directory';
  return { materialized: reason === 'ready', syncing, reason, ...times };
}
