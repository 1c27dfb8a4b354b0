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

const outlined = (...lines: string[]) => outlineOf(readSourceLines(lines.join('\n')));
const shown = ({ steps }: ReturnType<typeof outlineOf>) =>
  steps.map(({ instruction, notes }) => [instruction, ...notes]);

test('a numbered heading is one step with all that stands under it, and what comes before is about the whole', () => {
  const outline = outlined(
    ...['## Weekly cleaning', 'Document no. | LAB-031, revision 4', 'Owner | Ines', 'It takes an hour.'],
    ...['## 1. Put on gloves', 'Check them.', '• The long ones.', '[SCREENSHOT 1]', 'Figure 1: the box'],
    ...[
      'WARNING: It is sharp.',
      'Achtung: heiß!',
      '## 2. Clean it',
      '1. Rinse.',
      '2. Wipe.',
      '## 3 Write it down',
      '## Questions',
      'Ask Ines.',
    ],
  );
  expect(shown(outline)).toEqual([
    [
      ...['Put on gloves', 'Check them.', '• The long ones.', '[SCREENSHOT 1]', 'Figure 1: the box'],
      ...['WARNING: It is sharp.', 'Achtung: heiß!'],
    ],
    ['Clean it', '1. Rinse.', '2. Wipe.'],
    ['Write it down'],
    ['Ask Ines.'],
  ]);
  expect(outline).toMatchObject({
    title: 'Weekly cleaning',
    beside: ['Document no.: LAB-031, revision 4', 'Owner: Ines', 'It takes an hour.'],
    warnings: ['It is sharp.', 'heiß!'],
  });
});

test('a sentence ends after "No.", but not before a number or a name, or within brackets', () => {
  const outline = outlined('Click No. Then open valve no. 5. Hold a key (e.g. Esc. Not Tab). Tell Dr. Yusuf.');
  expect(shown(outline).flat()).toEqual([
    ...['Click No.', 'Then open valve no. 5.', 'Hold a key (e.g. Esc. Not Tab).', 'Tell Dr. Yusuf.'],
  ]);
});

test('a caution stands at the step before it, or else at the first after it', () => {
  const { steps } = outlined('Warning: glass', '1. Open it.', 'Caution: hot', '2. Close it.');
  expect(steps).toMatchObject([
    { notes: ['Warning: glass', 'Caution: hot'], from: [2, 1, 3] },
    { notes: [], from: [4] },
  ]);
});

test('lines that are padded with thousands of blanks are read at once', () => {
  const blanks = ' '.repeat(4000);
  const lines = readSourceLines(`${blanks}a -- b\n|${blanks}c\n| d${blanks}|\n${blanks}---${blanks}`);
  expect(lines.map(({ text }) => text.trim())).toEqual(['a -- b', '|', 'c', 'd']);
});

test('only what says what to do is a step', () => {
  const outline = outlined(
    ...[
      'Forklift check',
      'Owner: Ines',
      '1. Warning lights must be off',
      'They are red.',
      '2. Run',
      '```sh',
      '# rm x',
      '```',
      '---',
    ],
    ...['| a | b |', '|---|:-:|', '| c | d |', '0.9 | 2024-03-14 | First draft'],
  );
  expect(outline).toMatchObject({
    title: 'Forklift check',
    beside: ['Owner: Ines'],
    warnings: [],
    history: ['0.9 | 2024-03-14 | First draft'],
  });
  expect(shown(outline)).toEqual([
    ['Warning lights must be off', 'They are red.'],
    ['Run', '# rm x', 'a | b', 'c | d'],
  ]);
});

test('a title that a saved page says once more is read once', () => {
  const lines = readSourceLines('## The\u00a0press\nThe press\n1. Oil it');
  expect(lines.map(({ text, first }) => [text, first])).toEqual([
    ['## The\u00a0press', 1],
    ['1. Oil it', 2],
  ]);
});
