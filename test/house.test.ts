// Holds the plan of the rooms that CONTRIBUTING.md draws: a wrong import fails here, not in a review.

import { globSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';

/** In each plan a room may import those of the rows before its own. Rooms of one row don't know each other. */
const PLANS: Record<string, string[]> = {
  main: [
    'kit',
    'gate',
    'shell',
    'storage',
    'pictures',
    'packages',
    'processes',
    'library',
    'documents',
    'process-requests',
    'accounts',
    'models',
    'text-reading',
    'vision',
    'capture',
    'versions',
    'authoring',
    'export',
    'review',
    'privacy',
    'video',
    'duplicates',
    'event-log',
    'wiring',
  ],
  pages: ['ui rules bridge', 'sheet state', 'commands', 'screens', 'windows'],
  'pages/screens': [
    'account',
    'waiting',
    'blur',
    'export',
    'library',
    'review',
    'editor',
    'versions',
    'reader',
    'process',
    'capture',
    'video',
    'duplicates',
    'settings',
    'feedback',
  ],
  'pages/windows': ['main popout capture-overlay setup intro video-engine embedding'],
};

const SRC = path.join(import.meta.dirname, '..', 'src');
/**
 * Group 1 marks a type import, group 2 holds the name of a static import or re-export, and group 3
 * that of a dynamic one. The part before `from` may span lines, so long import lists match too.
 */
const IMPORT = /^(?:import|export)\s(type\s)?(?:[^;'"]*?\sfrom\s)?'([^']+)'|\bimport\('([^']+)'\)/gm;

/**
 * `src/main/video/a.ts` gives `['main', 'video']`.
 */
const foldersOf = (file: string) => path.relative(SRC, path.dirname(file)).split(path.sep);
const rowOf = (plan: string[], room: string) => plan.findIndex((row) => row.split(' ').includes(room));

/** Judged where the two paths part. */
function mayImport(from: string[], to: string[], typesOnly: boolean): boolean {
  // One step more than `from` is long, so that a target deeper in the same folder is noticed:
  // `['main']` and `['main', 'kit']` part at 1. No fork means the same folder.
  const fork = Array.from({ length: from.length + 1 }).findIndex((_, depth) => from[depth] !== to[depth]);
  if (fork === -1 || to[0] === 'shared') return true;
  // Files directly in `main` count as wiring, which may import any room and also the desktop's
  // values.
  const putsTogether = from[0] === 'main' && (from[1] ?? 'wiring') === 'wiring';
  // Between top folders only main to desktop is open, and just for types unless the file is
  // wiring.
  if (fork === 0) return from[0] === 'main' && to[0] === 'desktop' && (typesOnly || putsTogether);

  const plan = PLANS[from.slice(0, fork).join('/')];
  if (!plan || putsTogether) return true;
  // `video` in row 20 may import `gate` in row 1, but not the reverse. A room missing from the
  // plan has row -1: it can't be imported, and it may import no other room of that plan.
  const toRow = rowOf(plan, to[fork] ?? '');
  return toRow !== -1 && toRow < rowOf(plan, from[fork] ?? '');
}

function wrongImports(file: string): string[] {
  const from = foldersOf(file);
  const wrong = [...readFileSync(file, 'utf8').matchAll(IMPORT)].filter(([, typesOnly, stated, dynamic]) => {
    const name = stated ?? dynamic ?? '';
    // Names of packages aren't judged by the plans: shared may use none, and pages may use any but
    // Node's own modules.
    if (!name.startsWith('.')) return from[0] === 'shared' || (from[0] === 'pages' && name.startsWith('node:'));
    const to = foldersOf(path.resolve(path.dirname(file), name));
    return !name.endsWith('/package.json') && !mayImport(from, to, !!typesOnly);
  });
  return wrong.map(([statement]) => `${path.relative(SRC, file)}: ${statement}`);
}

test('imports point one way only', () => {
  const sources = globSync('**/*.{ts,tsx}', { cwd: SRC }).filter((file) => !file.endsWith('.test.ts'));
  // Without this, a wrong folder would give an empty list and the test would pass without reading
  // a file.
  expect(sources.length).toBeGreaterThan(0);
  expect(sources.flatMap((file) => wrongImports(path.join(SRC, file)))).toEqual([]);
});
