/*
 * Checks the history lines of an edit by comparing two small processes, and checks the search for
 * the longest rising run against a slow but simple one. Steps are written in a shorthand that
 * stepsOf turns into real records, so each case reads as before, after and expected lines. The
 * order of the lines is part of what is expected.
 */
import { expect, test } from 'vitest';
import type { Process, ProcessStep } from '../../shared/process.ts';
import { diffProcess, lisIndices } from './diff-process.ts';
import { createProcess, makeStep, makeTextStep } from './process-format.ts';

/** "A" is a step of the SOP A, "name:text" a note. */
function stepsOf(written: string): ProcessStep[] {
  // A colon makes a note even with nothing on one side: “old:” has a title and no text, “:x” a
  // text and no title.
  return written.split(' ').map((word) => {
    const [text_title, text_body] = word.split(':');
    return text_body === undefined
      ? makeStep({ lineage_id: word, title: word })
      : makeTextStep({ text_title, text_body });
  });
}

// In “n:x n:y” to “n:y” the notes pair up by title and count, not by text. So the first one counts
// as edited from x to y, and the second as removed. “old:” to “new:” is no rename, because empty
// notes have no text to be recognised by.
test.each([
  ['A B n:x', 'A B n:x', []],
  ['A B', 'B A', ['Moved “B” from step 2 to 1']],
  ['A B C D', 'B C D A', ['Moved “A” from step 1 to 4']],
  ['A B C', 'A D B C', ['Added “D” at step 2']],
  ['A B', 'A C', ['Added “C” at step 2', 'Removed “B” (was step 2)']],
  ['A A', 'A', ['Removed “A” (was step 2)']],
  ['old:x', 'new:x', ['Renamed note “old” → “new”']],
  ['old:', 'new:', ['Added “new” at step 1', 'Removed “old” (was step 1)']],
  ['A B :x', ':y A B', ['Moved “note” from step 3 to 1', 'Edited note “note”']],
  ['n:x n:y', 'n:y', ['Removed “n” (was step 2)', 'Edited note “n”']],
])('from %s to %s', (before, after, lines) => {
  expect(diffProcess(createProcess({ steps: stepsOf(before) }), createProcess({ steps: stepsOf(after) }))).toEqual(
    lines,
  );
});

const intro = (heading: string) => ({ intro: { heading, body: 'Read on.' } });

// The last case changes only the author, which gives no line.
test.each<[Partial<Process>, Partial<Process>, string[]]>([
  [
    {},
    { title: 'Lab', department: 'QA', ...intro('') },
    ['Set the title to “Lab”', 'Set the department to “QA”', 'Added an intro'],
  ],
  [
    { title: 'a', department: 'b', ...intro('c') },
    { title: 'A', department: 'B', ...intro('C') },
    ['Renamed to “A”', 'Changed the department to “B”', 'Edited the intro'],
  ],
  [
    { title: 'a', department: 'b', ...intro('c') },
    {},
    ['Cleared the title', 'Cleared the department', 'Removed the intro'],
  ],
  [{ author: 'Ann' }, { author: 'Bob' }, []],
])('the head, from %j to %j', (before, after, lines) => {
  expect(diffProcess(createProcess(before), createProcess(after))).toEqual(lines);
});

test('of all the longest rising runs the earliest stays, as trying every pair finds it', () => {
  function byEveryPair(values: number[]): number[] {
    const runs: number[][] = [];
    // Only a strictly longer run replaces the best so far, so the first of equals wins.
    const longest = (among: number[][]) => among.reduce((best, run) => (run.length > best.length ? run : best), []);
    for (const [index, value] of values.entries()) {
      // The run at each place ends with the value at that same place, which is why the index of a
      // run can be used to look up its last value.
      runs.push([...longest(runs.filter((_, earlier) => (values[earlier] ?? 0) < value)), index]);
    }
    return longest(runs);
  }
  const orders = (rest: number[]): number[][] =>
    rest.length === 0
      ? [[]]
      : rest.flatMap((first) => orders(rest.filter((n) => n !== first)).map((o) => [first, ...o]));
  // All 720 orders of six numbers. Sorting as text is fine here, since the indexes have one digit.
  for (const order of orders([1, 2, 3, 4, 5, 6])) expect([...lisIndices(order)].sort()).toEqual(byEveryPair(order));
});
