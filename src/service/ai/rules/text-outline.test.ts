/*
 * Feeds outlineOf one text of headed, numbered, lettered, Roman and bulleted lines, and checks
 * that a marked line stays one step while the unmarked last line becomes a step for each sentence.
 */
import { expect, test } from 'vitest';
import { outlineOf } from './text-outline.ts';

test('each line of a list is one step, whatever marks it, and a marked warning stays a warning', () => {
  const list = [
    '## 1. Cleaning',
    '1. Open the lid. Wait.',
    'a) Lift it. Hold it.',
    '1.1. Turn it. Stop.',
    'iv. Go. Now.',
  ];
  const { title, steps, warnings } = outlineOf([...list, '• Warning: hot', 'Close it. Lock it.'].join('\n'));
  expect([title, steps.map(({ instruction }) => instruction), warnings]).toEqual([
    'Cleaning',
    ['Open the lid. Wait.', 'Lift it. Hold it.', 'Turn it. Stop.', 'Go. Now.', 'Close it.', 'Lock it.'],
    ['hot'],
  ]);
});
