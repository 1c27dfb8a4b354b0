import { expect, test } from 'vitest';
import { isPlainList, keepSource } from './keep-source.ts';

const NOTHING = { title: '', overview: '', warnings: [], history: '' };
const written = (...steps: [instruction: string, notes?: string][]) =>
  steps.map(([instruction, notes = '']) => ({ instruction, notes, image_caption: '' }));

/** A heading as "== Text", and after a step its notes. */
function keep(source: string[], steps: ReturnType<typeof written>, beside = {}, hasHeadings = false) {
  const text = source.join('\n');
  const setting = { beginning: true, isPlainList: isPlainList(text), hasHeadings };
  const kept = keepSource(text, steps, { ...NOTHING, ...beside }, setting);
  const shown = kept.steps.map(({ instruction, notes, is_section_header: isHeader }) =>
    isHeader ? `== ${instruction}` : [instruction, ...notes.split('\n')].filter(Boolean).join(' / '),
  );
  return { ...kept, shown };
}

const MANUAL = [
  ...[
    '--- care.docx ---',
    '## Care of the press',
    'Owner | Ines',
    'It takes an hour.',
    '## 1. Prepare',
    '1. Put on gloves.',
  ],
  ...['2. Have ready: tweezers.', '## 2. Open it', 'Lift the lid. Never while it is hot!', '', '[SCREENSHOT 1]', ''],
  ...['Figure 1: the lid', 'Here is the code:', '  4711', '## 3. Oil it', 'One drop is enough.', 'WARNING: It burns.'],
];

test('what a model leaves out of a document comes back at its place, and nothing twice', () => {
  const steps = written(['Wear gloves', '1. Put on gloves.'], ['Lift the lid to open the press.', '4711']);
  const { shown, beside, warnings } = keep(MANUAL, steps, { title: 'Press care', overview: 'Takes an hour.' });
  expect(shown).toEqual([
    '== 1. Prepare',
    'Wear gloves / 1. Put on gloves.',
    'Have ready: tweezers.',
    '== 2. Open it',
    'Lift the lid to open the press. / Here is the code: / 4711 / Never while it is hot! / [SCREENSHOT 1] / Figure 1: the lid',
    '== 3. Oil it',
    'Oil it / One drop is enough.',
  ]);
  expect({ beside, warnings }).toEqual({ beside: ['Owner: Ines'], warnings: ['It burns.'] });
});

test('in a plain text each lost line is a step, and small talk is none', () => {
  const lines = ['Open the left valve', 'Open the right valve', 'Rinse the filter', 'thx, Rosa'];
  expect(keep(lines, written(['Open the right valve'])).shown).toEqual([
    'Open the left valve',
    'Open the right valve',
    'Rinse the filter / thx, Rosa',
  ]);
});

test('a text that was written in another language is not put in again, but its figures are', () => {
  const source = [
    ...['1. Schalten Sie die Maschine am Hauptschalter aus und warten Sie, bis der Rotor steht.'],
    ...['2. Öffnen Sie danach den Deckel und nehmen Sie die Becher vorsichtig heraus.'],
    ...['3. Ziehen Sie die Schraube mit 12 Nm an.'],
  ];
  const steps = written(
    ['Switch the machine off at the main switch and wait until the rotor has come to rest.'],
    ['Then open the lid and carefully take out the buckets, one after the other.'],
  );
  expect(keep(source, steps).shown).toEqual([...steps.map(({ instruction }) => instruction), source[2]?.slice(3)]);
});

test('a heading stands over all its steps, also if the first says more than it, or just as much', () => {
  const source = [
    ...['## The press', 'You need two people and a free afternoon for it.', '## 1. Preparation'],
    ...['Take the gasket out of its groove.', 'Look for cracks.', '## 2. Close the lid', 'Close the lid.'],
    ...['Hang the sign on the left handle.', '## 3. Tell Tom', 'Tell Tom.'],
  ];
  const steps = written(
    ['Take the gasket out of its groove.', 'You need two people and a free afternoon for it.'],
    ['Look for cracks.'],
    ['Close the lid.'],
    ['Hang the sign on the left handle.'],
    ['Tell Tom.'],
  );
  expect(keep(source, steps, { title: 'The press' }).shown).toEqual([
    '== 1. Preparation',
    'Take the gasket out of its groove. / You need two people and a free afternoon for it.',
    'Look for cracks.',
    '== 2. Close the lid',
    'Close the lid.',
    'Hang the sign on the left handle.',
    '== 3. Tell Tom',
    'Tell Tom.',
  ]);
});

test('headings that stand over the steps of one portion go on in the next', () => {
  const last = keep(['## 9. Lock up', 'Lock up and go home.'], written(['Lock up and go home.']), {}, true);
  expect(last.shown).toEqual(['== 9. Lock up', 'Lock up and go home.']);
});
