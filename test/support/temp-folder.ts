import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { onTestFinished } from 'vitest';

/** A real folder that lives as long as the running test, filled with the given files. */
export function tempFolder(files: Record<string, string | Uint8Array> = {}): string {
  const folder = realpathSync(mkdtempSync(path.join(os.tmpdir(), 'ostrel-test-')));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
  putFiles(folder, files);
  return folder;
}

/** A temporary folder with an empty file under each name. */
export const folderWith = (...names: string[]): string =>
  tempFolder(Object.fromEntries(names.map((name) => [name, ''])));

/** Writes files by their relative paths, with the folders above them. */
export function putFiles(folder: string, files: Record<string, string | Uint8Array>): void {
  for (const [name, content] of Object.entries(files)) {
    const file = path.join(folder, name);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, content);
  }
}
