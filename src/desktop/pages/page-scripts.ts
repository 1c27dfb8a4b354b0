// Turns a module of in-page/ and what it imports into one plain script, so that the runtime needs no build.
// Those modules share one scope: they import by name only, and their top-level names differ.

import { readFileSync } from 'node:fs';
import path from 'node:path';
import { withoutTypes } from './without-types.ts';

const IN_PAGE = path.join(import.meta.dirname, '..', 'in-page');
const IMPORT = /^import [^;]*? from '(\.[^']+)';$/gm;
const linked = new Map<string, string>();

/** An expression that calls the function `name` of `module` with the arguments, which are script text too. */
export function callInPage(module: string, name: string, ...args: string[]): string {
  return `(() => {'use strict';\n${codeOf(module)}\nreturn ${name};})()(${args.join(', ')})`;
}

/** Makes the scripts that every window needs, for a moment when there is time to spare. */
export function preparePageScripts(): void {
  for (const module of ['keeper.ts', 'new-windows.ts', 'bridge.ts']) codeOf(module);
}

export function pageStyles(...files: string[]): string {
  return files.map((file) => readFileSync(path.join(IN_PAGE, file), 'utf8')).join('\n');
}

function codeOf(module: string): string {
  const code = linked.get(module) ?? link(path.join(IN_PAGE, module), new Set());
  linked.set(module, code);
  return code;
}

function link(file: string, seen: Set<string>): string {
  if (seen.has(file)) return '';
  seen.add(file);
  return withoutTypes(readFileSync(file, 'utf8'))
    .replace(/^export /gm, '')
    .replace(IMPORT, (_line, from: string) => link(path.resolve(path.dirname(file), from), seen));
}
