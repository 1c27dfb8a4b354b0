// Which folder is the library: the remembered choice, the default, and the test that a folder must pass.

import fs from 'node:fs';
import path from 'node:path';
import { fieldsOf, parseJson, textOr } from '../../shared/plain.ts';
import type { Reply } from '../../shared/reply.ts';
import { isWritableTarget } from '../kit/busy-retry.ts';
import { isRefusedSync } from '../kit/network-guard.ts';
import { realPathOrNull } from '../kit/path-confine.ts';
import { writeFileSafelySync } from '../kit/write-file.ts';

const UNUSABLE = Object.freeze({
  empty: 'No folder was provided.',
  'not-absolute': 'The library location must be an absolute path.',
  'network-public': 'Ostrel won’t connect to a server on the public internet.',
  missing: 'That location isn’t available right now — it may be on a drive or network share that isn’t connected.',
  'not-a-directory': 'That path is a file, not a folder.',
  'not-writable': 'Ostrel doesn’t have permission to write to that folder.',
});

/** For a library that was there at the start and has gone since. */
export const FOLDER_GONE =
  'The library folder can’t be reached. Its drive may not be connected, or the folder was renamed or moved. Put it back and try again.';

type UnusableCode = keyof typeof UNUSABLE;

export interface RootResolution {
  root: string;
  isDefault: boolean;
  configuredRoot: string | null;
  /** False when the configured root could not be used; it stays configured and is tried again at the next start. */
  available: boolean;
  reason?: UnusableCode;
}

export const storageConfigPath = (userDataDir: string): string => path.join(userDataDir, 'storage-config.json');

export function readStorageConfig(configPath: string): { root: string } | null {
  try {
    const root = textOr(fieldsOf(parseJson(fs.readFileSync(configPath, 'utf8'))).root);
    return root.trim() === '' ? null : { root };
  } catch {
    return null;
  }
}

export function writeStorageConfig(configPath: string, root: string, nowIso: string | null = null): void {
  writeFileSafelySync(configPath, JSON.stringify({ root, updatedAt: nowIso }, null, 2));
}

function whyUnusable(root: string, isWritable: (folder: string) => boolean): UnusableCode | null {
  if (root.trim() === '') return 'empty';
  if (!path.isAbsolute(root)) return 'not-absolute';
  if (isRefusedSync(root)) return 'network-public';
  try {
    if (!fs.statSync(root).isDirectory()) return 'not-a-directory';
  } catch {
    return 'missing';
  }
  return isWritable(root) ? null : 'not-writable';
}

export function checkRootUsable(root: string, isWritable = isWritableTarget): Reply<unknown, { code: UnusableCode }> {
  const code = whyUnusable(root, isWritable);
  return code ? { ok: false, code, error: UNUSABLE[code] } : { ok: true };
}

export function resolveActiveRoot(paths: { configPath: string; defaultRoot: string }): RootResolution {
  const fallback = { root: path.resolve(paths.defaultRoot), isDefault: true };
  const config = readStorageConfig(paths.configPath);
  if (!config) return { ...fallback, configuredRoot: null, available: true };
  const configuredRoot = path.resolve(config.root);
  const usable = checkRootUsable(configuredRoot);
  if (!usable.ok) return { ...fallback, configuredRoot, available: false, reason: usable.code };
  return { root: configuredRoot, isDefault: false, configuredRoot, available: true };
}

/** The start-up log's line on the root. */
export function describeRoot({ root, isDefault, configuredRoot, available, reason }: RootResolution): string {
  if (available) return `[storage-root] active root (${isDefault ? 'default' : 'configured'}): ${root}`;
  return `[storage-root] configured root unavailable (${reason}): ${configuredRoot} — using default ${root} this session`;
}

/** The folders under which pictures outside a package may be read or served. */
export function deriveFrameRoots(folders: {
  activeRoot: string;
  appRoot: string;
  userDataDir: string;
  workingDir: string;
  tmpDir: string;
}): string[] {
  const { activeRoot, appRoot, userDataDir, workingDir, tmpDir } = folders;
  const roots = [activeRoot, path.join(appRoot, 'dev-library'), userDataDir, workingDir, tmpDir];
  return roots.map((root) => path.resolve(root));
}

/** Also when it is written in another way, or reached through a link. */
export function isSameRoot(candidate: string, currentRoot: string): boolean {
  const real = realPathOrNull(candidate);
  return (
    path.resolve(candidate) === path.resolve(currentRoot) || (real !== null && real === realPathOrNull(currentRoot))
  );
}
