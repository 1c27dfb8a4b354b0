// The pages are the one thing that is built, and only when something they are made of has changed.

import { createHash } from 'node:crypto';
import { existsSync, globSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { codedError } from '../src/shared/errors.ts';
import { ROOT, runStep, runTool } from './programs.ts';

const SOURCES = ['src/{pages,shared,desktop/in-page}/**', 'assets/**', 'vite.config.ts', 'package-lock.json'];

function fingerprintOfSources(root: string): string {
  const files = globSync(SOURCES, { cwd: root, withFileTypes: true })
    .filter((entry) => entry.isFile() && !entry.name.includes('.test.'))
    .map((entry) => path.resolve(root, entry.parentPath, entry.name));
  const buildSettings = Object.entries(process.env).filter(([name]) => name.startsWith('OSTREL_BUILD_'));
  const hash = createHash('sha256').update(JSON.stringify(buildSettings.sort()));
  for (const file of files.sort()) hash.update(`${path.relative(root, file)}\0`).update(readFileSync(file));
  return hash.digest('hex');
}

function buildWithVite(): Promise<number> {
  console.log('Building the pages…');
  // Started by a test, Vite would otherwise put React's slow development build into the pages, and they would stay.
  return runTool('vite', 'vite', ['build', '--logLevel', 'warn'], { env: { ...process.env, NODE_ENV: 'production' } });
}

export async function ensureBuilt(root = ROOT, build = buildWithVite): Promise<void> {
  const stamp = path.join(root, 'dist', 'built-from');
  const sources = fingerprintOfSources(root);
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === sources) return;

  try {
    mkdirSync(path.dirname(stamp), { recursive: true });
    writeFileSync(stamp, 'unfinished');
  } catch {
    throw codedError('ESETUP', `The pages have to be built, and ${path.dirname(stamp)} can’t be written.`);
  }
  if ((await runStep(build)) !== 0) throw codedError('ESETUP', 'The pages couldn’t be built; the lines above say why.');
  writeFileSync(stamp, sources);
}
