import { expect, test } from 'vitest';
import { readSourceLines } from './source-lines.ts';
import { outlineOf } from './source-outline.ts';

test('each line of a list and each row of a table is one step, and a marked warning stays a warning', () => {
  const marked = [
    '1. Open the lid. Wait.',
    'a) Lift it. Hold it.',
    '1.1. Turn it. Stop.',
    'iv. Go. Now.',
    '(3) Look. Wait.',
  ];
  const others = ['• Warning: hot', 'Pump | 1. Start it. Listen.', 'Close it. Lock it.'];
  const { title, steps, warnings } = outlineOf(readSourceLines(['## 1. Cleaning', ...marked, ...others].join('\n')));
  expect([title, steps.map(({ instruction }) => instruction), warnings]).toEqual([
    'Cleaning',
    [
      ...['Open the lid. Wait.', 'Lift it. Hold it.', 'Turn it. Stop.', 'Go. Now.', 'Look. Wait.'],
      ...['Pump | 1. Start it. Listen.', 'Close it.', 'Lock it.'],
    ],
    ['hot'],
  ]);
});
