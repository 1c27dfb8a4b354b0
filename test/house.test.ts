// Holds the plan of the rooms that CONTRIBUTING.md draws: a wrong import fails here, not in a review.

import { globSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';

/** A room of the main process may import those that stand before it. */
const MAIN_ROOMS = ['kit', 'gate', 'shell', 'storage', 'packages', 'processes', 'library', 'documents', 'accounts'];

const SRC = path.join(import.meta.dirname, '..', 'src');
const IMPORT = /^(?:import|export)\s(type\s)?(?:[^;'"]*?\sfrom\s)?'([^']+)'|\bimport\('([^']+)'\)/gm;

/** "pages", "main/kit", or "main" for the files that put the program together. */
function roomOf(file: string): string {
  const [top = '', room, below] = path.relative(SRC, file).split(path.sep);
  return top === 'main' && below ? `main/${room}` : top;
}

function mayImport(from: string, to: string, typesOnly: boolean): boolean {
  if (from === to || to === 'shared') return true;
  if (from === 'main') return to === 'desktop' || to.startsWith('main/');
  if (!from.startsWith('main/')) return false;
  if (to === 'desktop') return typesOnly;
  const [fromAt = -1, toAt = -1] = [from, to].map((room) => MAIN_ROOMS.indexOf(room.slice('main/'.length)));
  return to.startsWith('main/') && toAt !== -1 && toAt < fromAt;
}

function wrongImports(file: string): string[] {
  const from = roomOf(file);
  const wrong = [...readFileSync(file, 'utf8').matchAll(IMPORT)].filter(([, typesOnly, stated, dynamic]) => {
    const name = stated ?? dynamic ?? '';
    if (!name.startsWith('.')) return from === 'shared' || (from === 'pages' && name.startsWith('node:'));
    return (
      !name.endsWith('/package.json') && !mayImport(from, roomOf(path.resolve(path.dirname(file), name)), !!typesOnly)
    );
  });
  return wrong.map(([statement]) => `${path.relative(SRC, file)}: ${statement}`);
}

test('imports point one way only', () => {
  const sources = globSync('**/*.{ts,tsx}', { cwd: SRC }).filter((file) => !file.endsWith('.test.ts'));
  expect(sources.length).toBeGreaterThan(0);
  expect(sources.flatMap((file) => wrongImports(path.join(SRC, file)))).toEqual([]);
});
