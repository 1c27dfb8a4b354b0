// TypeScript as plain script. Node's type stripper takes a fifth of a second to load and keeps its memory, so what
// it made is kept beside Node's own compiled code, where the process has such a cache.

import { hash } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { getCompileCacheDir, stripTypeScriptTypes } from 'node:module';
import path from 'node:path';

/** Tells a whole file from one that a power cut has left short. */
const LAST_LINE = '\n// end\n';

export function withoutTypes(source: string, cacheFolder = getCompileCacheDir()): string {
  if (!cacheFolder) return strip(source);
  const file = path.join(cacheFolder, `${hash('sha256', source)}.js`);
  const kept = textOrNothing(file);
  if (kept.endsWith(LAST_LINE)) return kept;

  const code = strip(source) + LAST_LINE;
  try {
    writeFileSync(file, code);
  } catch {
    // A read-only installation starts more slowly, no more.
  }
  return code;
}

function textOrNothing(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return '';
  }
}

/** Node warns once that this call is experimental, which is nothing for our users' terminals. */
function strip(source: string): string {
  const { emitWarning } = process;
  process.emitWarning = () => {};
  try {
    return stripTypeScriptTypes(source);
  } finally {
    process.emitWarning = emitWarning;
  }
}
