// `npm run bench [subject…]`: runs each subject (a file beside this one that exports `measure`) and prints
// ratios, because seconds differ from machine to machine.

import { readdirSync } from 'node:fs';
import { errorMessage } from '../src/shared/errors.ts';
import type { Line } from './line.ts';

/**
 * Takes its subjects from the files in its own folder, so a new one needs no registration. Each is
 * imported only when its turn comes, measured, and printed line by line. A subject that fails is
 * reported and sets the exit code to 1, while the rest still run; a missed aim is only printed.
 */
const subjects = readdirSync(import.meta.dirname)
  .filter((file) => file.endsWith('.ts') && file !== 'run.ts' && file !== 'line.ts')
  .map((file) => file.slice(0, -'.ts'.length));
const asked = process.argv.slice(2);

/**
 * For example, 9.5 against 5 with an aim of 2 prints 1.90×, "within 2×" and "9.50 ms against 5.00
 * ms".
 */
function describe({ name, ours, limit, against, unit = 'ms', aim }: Line): string {
  const ratio = ours / limit;
  const verdict = aim === undefined ? '' : `${ratio <= aim ? 'within' : 'MISSES'} ${aim}×`;
  const figure = (value: number) => `${value.toFixed(value < 10 ? 2 : 0)} ${unit}`;
  const figures = `${figure(ours)} against ${figure(limit)} for ${against}`;
  return `  ${name.padEnd(44)} ${ratio.toFixed(2).padStart(6)}×  ${verdict.padEnd(12)} ${figures}`;
}

for (const subject of asked.length > 0 ? asked : subjects) {
  console.log(subject);
  try {
    if (!subjects.includes(subject)) throw new Error(`There is no such subject. Choose from: ${subjects.join(', ')}.`);
    const { measure }: { measure(): Promise<Line[]> } = await import(`./${subject}.ts`);
    for (const line of await measure()) console.log(describe(line));
  } catch (error) {
    console.log(`  failed: ${errorMessage(error)}`);
    process.exitCode = 1;
  }
}
