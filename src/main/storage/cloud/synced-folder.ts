// Whether a folder lies in a tree that a cloud client keeps in sync.

import os from 'node:os';
import path from 'node:path';
import { RECALL_MASK } from './windows-recall.ts';
import { winutil } from './winutil.ts';

const WIN_ENV_ROOTS = ['OneDrive', 'OneDriveCommercial', 'OneDriveConsumer'];
/** Pinned, unpinned, and everything that marks a placeholder. */
export const WIN_CLOUD_ATTRS = 0x80000 | 0x100000 | RECALL_MASK;

/**
 * Each pattern must match a whole path segment: "OneDrive - Work" counts, "OneDrive backup" does
 * not.
 */
const SEGMENT_PATTERNS = [
  /^onedrive( - .+|-sharedlibraries-.+)?$/i,
  /^dropbox( \(.+\))?$/i,
  /^(google drive|my drive|shared drives|icloud drive)$/i,
  /^(proton ?drive|protondrive-.+)$/i,
];

type SyncedReason = 'cloud-storage' | 'icloud' | 'onedrive-root' | 'provider-folder' | 'cloud-attributes';

interface System {
  platform?: NodeJS.Platform;
  env?: NodeJS.ProcessEnv;
  homeDir?: string;
  attrsSync?: (folder: string) => number | null;
}

/**
 * The first match wins, and the attribute check comes last because by default it starts a process,
 * while the checks before it only compare strings.
 */
function syncedReason(folder: string, system: System): SyncedReason | null {
  const { platform = process.platform, env = process.env, homeDir = os.homedir() } = system;
  const paths = platform === 'win32' ? path.win32 : path.posix;
  const absolute = paths.resolve(folder);
  // The parent itself counts as inside, since its relative path is empty. Comparing the whole
  // first segment keeps a child named "..notes" inside, and on Windows a folder on another drive
  // comes back as an absolute path.
  const liesIn = (...parent: string[]) => {
    const relative = paths.relative(paths.resolve(...parent), absolute);
    return relative.split(paths.sep)[0] !== '..' && !paths.isAbsolute(relative);
  };

  if (platform === 'darwin' && liesIn(homeDir, 'Library', 'CloudStorage')) return 'cloud-storage';
  if (platform === 'darwin' && liesIn(homeDir, 'Library', 'Mobile Documents')) return 'icloud';
  const oneDriveRoots = platform === 'win32' ? WIN_ENV_ROOTS.map((name) => env[name]?.trim()) : [];
  // An unset or blank variable has to drop out here: resolving an empty string gives the current
  // directory, and everything below that would count as synced.
  if (oneDriveRoots.some((root) => root && liesIn(root))) return 'onedrive-root';
  const segments = absolute.split(paths.sep);
  if (SEGMENT_PATTERNS.some((pattern) => segments.some((segment) => pattern.test(segment)))) return 'provider-folder';
  const bits = platform === 'win32' ? (system.attrsSync ?? winutil.attrsSync)(absolute) : null;
  return (bits ?? 0) & WIN_CLOUD_ATTRS ? 'cloud-attributes' : null;
}

/**
 * An empty folder is answered first, because resolving it would test the current directory
 * instead.
 */
export function syncedFolder(folder: string, system: System = {}): { synced: boolean; reason: SyncedReason | null } {
  const reason = folder === '' ? null : syncedReason(folder, system);
  return { synced: reason !== null, reason };
}
