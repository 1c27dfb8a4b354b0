/*
 * Runs whole alignments and writes each row as its kind and the two places, with "-" for a missing
 * side.
 */
import { expect, test } from 'vitest';
import { alignSteps } from './align-steps.ts';

// "a b c" shares one word of five with "a d e" and is split, but one of four with "a d" and stays
// paired.
test.each([
  [[], [], ''],
  [[], ['a', 'b'], 'only-b -0, only-b -1'],
  [['!'], [''], 'match 00'],
  [['a b c'], ['a d e'], 'only-b -0, only-a 0-'],
  [['a b c'], ['a d'], 'differ 00'],
  [['a b'], ['A'], 'match 00'],
  [['Café au lait'], ['caf au lait'], 'match 00'],
  [['x y', 'p q'], ['p q'], 'only-a 0-, match 10'],
  [['Откройте меню'], ['Удалите файл'], 'only-b -0, only-a 0-'],
  [['設定画面を開きます'], ['古い記録の削除'], 'only-b -0, only-a 0-'],
  [['設定画面を開きます'], ['次に設定画面を開きます'], 'match 00'],
])('%j beside %j: %s', (a, b, expected) => {
  const steps = (texts: string[]) => texts.map((instruction) => ({ instruction }));
  const rows = alignSteps(steps(a), steps(b));
  expect(rows.map((row) => `${row.kind} ${row.a?.idx ?? '-'}${row.b?.idx ?? '-'}`).join(', ')).toBe(expected);
});
