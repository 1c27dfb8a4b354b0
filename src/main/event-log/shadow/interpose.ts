// The exports of a module cannot be replaced, and no rule should know that it is shadowed. So whoever imports a file
// of the table gets a generated front in its place, which passes everything on and wraps the rules.
// A file that was loaded before this one has run keeps the real files as its imports.

import { registerHooks } from 'node:module';
import { SPEC } from './table/spec.ts';
import './wrap.ts';

const MARK = '?shadowed';

function frontOf(file: string, names: string[]): [url: string, source: string] {
  const real = import.meta.resolve(`../../../${file}`);
  const [from, wrapper, key] = [real, import.meta.resolve('./wrap.ts'), file].map((text) => JSON.stringify(text));
  const source = `export * from ${from}; import * as own from ${from}; import { wrap } from ${wrapper};
    export const { ${names} } = wrap(${key}, own);`;
  return [real + MARK, source];
}

const fronts = new Map(Object.entries(SPEC).map(([file, rows]) => frontOf(file, Object.keys(rows))));

registerHooks({
  resolve(name, context, next) {
    const found = next(name, context);
    const url = found.url + MARK;
    return fronts.has(url) && context.parentURL !== url ? { ...found, url } : found;
  },
  load: (url, context, next) =>
    fronts.has(url) ? { format: 'module', source: fronts.get(url), shortCircuit: true } : next(url, context),
});
