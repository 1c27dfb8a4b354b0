/*
 * Checks how keepSource puts back what the written steps leave out of a source text. The local
 * helper turns source lines and terse step tuples into the arguments that keepSource takes, then
 * flattens the resulting steps into strings that can be compared. Numbers in the tuples are piece
 * numbers: pieces are counted from 1 through the whole text, and headings, file marks and single
 * sentences count as well. A changed sample text therefore shifts the numbers in each test that
 * uses it.
 */
import { expect, test } from 'vitest';
import { readSourceLines } from '../../../shared/source-lines.ts';
import { keepSource } from './keep-source.ts';

type Step = [instruction: string, from: number[], notes?: string];

/** A heading as "== Text", and after a step its notes. */
async function keep(
  source: string[],
  steps: Step[],
  { title = '', text = '', pieces = [] as number[], explains = [] as number[] } = {},
) {
  // The notes default to an empty string because keepSource joins its own text onto them, line by
  // line.
  const written = steps.map(([instruction, from, notes = '']) => ({ instruction, notes, image_caption: '', from }));
  const lines = readSourceLines(source.join('\n'));
  // The title is put in front of the text, so what the title says counts as told beside the steps
  // too.
  const kept = await keepSource(lines, written, { title, text: `${title} ${text}`, pieces, explains, history: [] });
  // Each note line is set off by " / ", and an empty note adds nothing: "Oil it" with the notes
  // "a" and "b" would read "Oil it / a / b".
  const shown = kept.steps.map(({ instruction, notes, is_section_header: isHeader }) =>
    isHeader ? `== ${instruction}` : [instruction, ...notes.split('\n')].filter(Boolean).join(' / '),
  );
  return { ...kept, shown };
}

const TANK = [
  '1. Couper le courant',
  '2. Ouvrir la vanne 3',
  '3. Vider le réservoir',
  '4. Fermer la vanne',
  'Attention : chaud',
  '5. Noter la date',
];

// Pieces 1 to 6 all turn up in some step's numbers, and the figure 3 survives in "Open valve 3.",
// so translated wording alone brings nothing back.
test('other words are no loss, in whatever language', async () => {
  const steps: Step[] = [
    ['Cut the power.', [1]] as Step,
    ['Open valve 3.', [2]] as Step,
    ['Drain the tank.', [3]] as Step,
    ['Close the valve.', [4], 'Never while it is hot!'] as Step,
    ['Write down the date.', [5, 6]] as Step,
  ];
  expect((await keep(TANK, steps)).shown).toHaveLength(5);
});

test('what nobody names goes to its place as it was written, and so does a figure that is gone', async () => {
  const steps: Step[] = [
    ['Cut the power.', [1]],
    ['Open the valve.', [2]],
    ['Write down the date.', [6]],
  ];
  // Piece 2 is named but its figure 3 is gone, so its words return as a note. Pieces 3 and 4 are
  // numbered lines that nobody names and become steps of their own. Piece 5 is no step line and
  // joins the step put in just before it.
  expect((await keep(TANK, steps)).shown).toEqual([
    'Cut the power.',
    'Open the valve. / Ouvrir la vanne 3',
    'Vider le réservoir',
    'Fermer la vanne / Attention : chaud',
    'Write down the date.',
  ]);
});

test('of a long sentence only the part comes back that nobody names', async () => {
  // Piece 1 ends at the comma after "first". The step names it, so the oil check that the step
  // drops does not return, while the words after the comma belong to no step.
  const text =
    'Walk around the truck and look for oil on the floor first, then check the chain, the horn and both lights.';
  expect((await keep([text], [['Walk around the truck.', [1]]])).shown).toEqual([
    'Walk around the truck. / then check the chain, the horn and both lights.',
  ]);
});

test('it comes back to the step that tells the rest of its line, also where that was moved', async () => {
  // The third line holds pieces 3 and 4, which makes "Oil it." piece 6. Piece 4 is left out, and
  // the nearest named piece of its line is 3, so it follows the second step into the other
  // section.
  const source = [
    '## Open it',
    'Turn the key.',
    'Hold the cover. The spring pushes with 200 N.',
    '## Oil it',
    'Oil it.',
  ];
  const steps: Step[] = [
    ['Turn the key.', [2]],
    ['Oil it and hold the cover.', [6, 3]],
  ];
  expect((await keep(source, steps)).shown).toEqual([
    '== Open it',
    'Turn the key.',
    '== Oil it',
    'Oil it and hold the cover. / The spring pushes with 200 N.',
  ]);
});

const MANUAL = [
  '--- care.docx ---',
  '## Care of the press',
  'Owner | Ines',
  'It takes an hour.',
  '## 1. Prepare',
  '1. Put on gloves.',
  '2. Have ready: tweezers.',
  '## 2. Open it',
  'Lift the lid. Never while it is hot!',
  '[SCREENSHOT 1]',
  'Figure 1: the lid',
  'Here is the code:',
  '  4711',
  '## 3. Oil it',
  'One drop is enough.',
  'WARNING: It burns.',
];

test('what a model leaves out of a document comes back at its place, and nothing twice', async () => {
  // Sentences count singly: "Lift the lid." is 9, "Never while it is hot!" is 10 and the code 4711
  // is 14. Pieces 10 to 13 come back as notes behind the one that the model wrote.
  const steps: Step[] = [
    ['Wear gloves', [6]],
    ['Lift the lid to open the press.', [9, 14], '4711'],
  ];
  const { shown, beside, warnings } = await keep(MANUAL, steps, { title: 'Press care', pieces: [2, 4] });
  expect(shown).toEqual([
    '== 1. Prepare',
    'Wear gloves',
    'Have ready: tweezers.',
    '== 2. Open it',
    'Lift the lid to open the press. / 4711 / Never while it is hot! / [SCREENSHOT 1] / Figure 1: the lid / Here is the code:',
    '== 3. Oil it',
    'One drop is enough.',
  ]);
  // A fact and a warning have places of their own outside the steps. Piece 4 is listed as told
  // beside them, so "It takes an hour." is not repeated here.
  expect({ beside, warnings }).toEqual({ beside: ['Owner: Ines'], warnings: ['It burns.'] });
});

const PLANT = [
  '## The plant',
  '## 2. Water',
  '## 2.1 Water',
  'Open the feed water valve.',
  'Wait.',
  '## 2.2 Steam',
  'Light it.',
  'Never leave it alone.',
];

// In the expected rows a bare digit stands for the step at that position, counted from 1. In the
// second case the steps come from the sections Steam, Water, Water, Steam; the longest row in
// source order is the last three, so the first counts as moved and gets no heading.
test.each<[string, Step[], string[]]>([
  [
    'whatever their words',
    [
      ['Open the feed water valve.', [4]],
      ['Wait for the water.', [5]],
      ['Light the burner.', [7, 8]],
    ],
    ['== 2. Water', '== 2.1 Water', '1', '2', '== 2.2 Steam', '3'],
  ],
  [
    'and one that was moved stays where the model put it',
    [
      ['Find somebody who stays at the burner.', [8]],
      ['Open the feed water valve.', [4]],
      ['Wait for the water.', [5]],
      ['Light the burner.', [7]],
    ],
    ['1', '== 2. Water', '== 2.1 Water', '2', '3', '== 2.2 Steam', '4'],
  ],
  [
    'also when all are moved',
    [
      ['Light the burner.', [7, 8]],
      ['Open the feed water valve.', [4]],
      ['Wait for the water.', [5]],
    ],
    ['== 2.2 Steam', '1', '== 2. Water', '== 2.1 Water', '2', '3'],
  ],
])('a heading stands over the steps of its section, %s', async (_, steps, shown) => {
  // Number() gives NaN for a heading row, so the lookup finds no step and the row stays as it is.
  const expected = shown.map((one) => steps[Number(one) - 1]?.[0] ?? one);
  expect((await keep(PLANT, steps, { title: 'The plant' })).shown).toEqual(expected);
});

test('a heading that became a step stands only once, and one whose text is told elsewhere nowhere', async () => {
  // Pieces 1 and 5 are headings that steps name, so neither gets a row of its own. Piece 4 is told
  // beside the steps, which leaves "Scope" with no step to stand over.
  const source = ['## 1. Put on gloves', 'The long ones.', '## Scope', 'Hall 3', '## 2. Wash it'];
  const steps: Step[] = [
    ['Put on gloves.', [1, 2]],
    ['Wash it.', [5]],
  ];
  expect((await keep(source, steps, { text: 'For hall 3.', pieces: [4] })).shown).toEqual([
    'Put on gloves.',
    'Wash it.',
  ]);
});

const PUMP = [
  '## Drain it',
  '1. Open the valve.',
  '## Hot parts',
  'Warning: let it cool.',
  '## The gauge',
  '[SCREENSHOT 1]',
  '## How it works',
  '1. Water comes in.',
  '2. Steam goes out.',
];

test('a heading over nothing but a warning or a picture stays, and what only explains is one row', async () => {
  const open: Step = ['Open the valve.', [2]];
  // Pieces 8 and 9 are numbered lines, yet being listed as explaining keeps them from becoming two
  // steps. The first is the instruction, the other its note, and both keep their numbers.
  const explained = ['== How it works', '1. Water comes in. / 2. Steam goes out.'];
  expect((await keep(PUMP, [open], { explains: [8, 9] })).shown).toEqual([
    '== Drain it',
    'Open the valve.',
    '== Hot parts',
    'Warning: let it cool.',
    '== The gauge',
    'Do what this picture shows. / [SCREENSHOT 1]',
    ...explained,
  ]);
});

test('a heading that moved with its text stands only there', async () => {
  // The step names heading 5 along with its picture, and heading 3 is told beside the steps with
  // its warning, so both rows drop out.
  const open: Step = ['Open the valve.', [2, 5, 6], 'The gauge: [SCREENSHOT 1]'];
  const { shown } = await keep(PUMP.slice(0, 6), [open], { text: 'Hot parts: let it cool.', pieces: [3, 4] });
  expect(shown).toEqual(['== Drain it', 'Open the valve. / The gauge: [SCREENSHOT 1]']);
});

test('a heading that a step says stands over it only where more steps follow', async () => {
  // Headings 3 and 5 are each named by a step with the same words. Section 1.1 holds that one
  // step, so a row would say it twice; section 1.2 holds three, and without the row "Rinse." and
  // "Wipe." would seem to belong to what came before.
  const saw = ['## 1 Saw', '1. Stop it.', '## 1.1 Take it off', 'Turn it.', '## 1.2 Clean it', 'Rinse.', 'Wipe.'];
  const steps: Step[] = [
    ['Stop it.', [2]],
    ['Take it off', [3, 4], 'Turn it.'],
    ['Clean it', [5]],
    ['Rinse.', [6]],
    ['Wipe.', [7]],
  ];
  const shown = ['== 1 Saw', 'Stop it.', 'Take it off / Turn it.', '== 1.2 Clean it', 'Clean it', 'Rinse.', 'Wipe.'];
  expect((await keep(saw, steps)).shown).toEqual(shown);
});
