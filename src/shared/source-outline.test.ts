/*
 * Checks how `outlineOf` sorts the lines of a text into title, steps, warnings, history and what
 * is beside the steps. Most tests write a small text as separate lines, which `outlined` joins and
 * sends through `readSourceLines` first, so a failure may come from the reading as well as from
 * the outline. Two tests stop at `readSourceLines` and look at its lines alone. The tests share no
 * state and need no order.
 */
import { expect, test } from 'vitest';
import { readSourceLines } from './source-lines.ts';
import { outlineOf } from './source-outline.ts';

const outlined = (...lines: string[]) => outlineOf(readSourceLines(lines.join('\n')));
/**
 * Each step becomes one array, its instruction first and its notes after it in order. `from` is
 * left out, so piece numbers need a test of their own.
 */
const shown = ({ steps }: ReturnType<typeof outlineOf>) =>
  steps.map(({ instruction, notes }) => [instruction, ...notes]);

test('lettered items and rows stay with the step above them, and a marked warning stays a warning', () => {
  const outline = outlined(
    '## 1. Cleaning',
    'Not on Mondays.',
    '1. Open the lid. Wait.',
    'a) Lift it. Hold it.',
    '• Gently',
    'Pump | 1. Start it.',
    '• Warning: hot',
    '1.1. Turn it. Stop.',
    'iv. Go. Now.',
    '(3) Look. Wait.',
    'Close it. Lock it.',
  );
  // The warning is listed without its bullet and label, while the note on the step keeps the whole
  // line.
  expect([outline.title, outline.warnings]).toEqual(['Cleaning', ['hot']]);
  expect(shown(outline)).toEqual([
    [
      'Open the lid. Wait.',
      'Not on Mondays.',
      'a) Lift it. Hold it.',
      '• Gently',
      'Pump | 1. Start it.',
      '• Warning: hot',
    ],
    ['Turn it. Stop.', 'iv. Go. Now.'],
    ['Look. Wait.', 'Close it. Lock it.'],
  ]);
});

test('what is about the whole is no step, a table of steps has one a row, and a form is one', () => {
  const outline = outlined(
    '## Meter',
    'Owner | Ines | Room | 4',
    '## When',
    '• Daily',
    '## Safety',
    'Wear gloves.',
    'DANGER – GLASS',
    'It breaks.',
    '## Steps',
    'No. | To do | You see',
    '1 | Rinse the electrode with water. | No drops',
    '2 | Wait. | “7.00”',
    '## Check',
    'Look at it. It shines.',
    '## Record',
    'Date | ____',
    'Name: ____',
    '## Change Log',
    'v1.0 · May 1 — First',
  );
  // The head row has three cells and each step row one beside its instruction, so "You see" is put
  // before that one. Under "Check" the second sentence becomes a note, because the text has
  // numbered steps elsewhere.
  expect(shown(outline)).toEqual([
    ['Rinse the electrode with water.', 'DANGER – GLASS It breaks.', 'You see: No drops'],
    ['Wait.', 'You see: “7.00”'],
    ['Look at it.', 'It shines.'],
    ['Record', 'Date | ____', 'Name: ____'],
  ]);
  // "GLASS" comes before "Wear gloves." although it stands below it: a marked warning is listed
  // while its section is still being read, the unmarked lines only when the section is done. Only
  // the marked one also waits for the first step.
  expect(outline).toMatchObject({
    beside: ['Owner: Ines', 'Room: 4', 'When: • Daily'],
    warnings: ['GLASS It breaks.', 'Wear gloves.'],
    history: ['v1.0 · May 1 — First'],
  });
});

test('a numbered heading is one step with all that stands under it, except over numbered lines, and what comes before is about the whole', () => {
  const outline = outlined(
    '## Weekly cleaning',
    'Document no. | LAB-031, revision 4',
    'Owner | Ines',
    'It takes an hour.',
    '## 1. Put on gloves',
    'Check them.',
    '• The long ones.',
    '[SCREENSHOT 1]',
    'Figure 1: the box',
    'WARNING: It is sharp.',
    'Achtung: heiß!',
    '## 2. Clean it',
    '1. Rinse.',
    '2. Wipe.',
    '## 3 Write it down',
    '## Questions',
    'Ask Ines.',
  );
  // One of three numbered headings stands over numbered lines, less than half, so the other two
  // are steps themselves. The third has no lines, and no heading "3.1" follows that it could stand
  // over.
  expect(shown(outline)).toEqual([
    [
      'Put on gloves',
      'Check them.',
      '• The long ones.',
      '[SCREENSHOT 1]',
      'Figure 1: the box',
      'WARNING: It is sharp.',
      'Achtung: heiß!',
    ],
    ['Rinse.'],
    ['Wipe.'],
    ['Write it down'],
    ['Ask Ines.'],
  ]);
  expect(outline).toMatchObject({
    title: 'Weekly cleaning',
    beside: ['Document no.: LAB-031, revision 4', 'Owner: Ines', 'It takes an hour.'],
    warnings: ['It is sharp.', 'heiß!'],
  });
});

test('the numbered lines of the usual layout are the steps, whatever sections stand around them', () => {
  const outline = outlined(
    '## Tank T-4',
    '## 1. Purpose',
    'It stays clean.',
    '## 2. Scope',
    'Line 2.',
    '## 3. Procedure',
    'WARNING: It turns.',
    '1. Stop it.',
    '2. Drain it.',
    'a) Slowly.',
    '## 4. Records',
    'Kept for 3 years.',
    '## 5. Revision history',
    '1 | 02.05.2021 | First issue',
  );
  // "Purpose" and "Scope" stand before the procedure and go beside the steps. "Records" comes
  // after it and is a step with its text as a note.
  expect(shown(outline)).toEqual([
    ['Stop it.', 'WARNING: It turns.'],
    ['Drain it.', 'a) Slowly.'],
    ['Records', 'Kept for 3 years.'],
  ]);
  expect(outline.beside).toEqual(['Purpose: It stays clean.', 'Scope: Line 2.']);
});

// "2.5 ml are enough." does not go on from 5.2, so it is no step, and 5.3 still continues the list
// after it.
test.each([
  ['Step 1: Ring', 'Step 2 – Ask', 'Schritt 3. Note it'],
  ['1.0 Ring', '1.1 Ask', '1.2 Note it'],
  ['5.1 Ring', '5.2 Ask', '2.5 ml are enough.', '5.3 Note it'],
])('a printed label and a number of more parts begin a step: %s', (...lines) => {
  const steps = shown(outlined(...lines, 'Be polite. Wait.'));
  expect(steps.map(([instruction]) => instruction)).toEqual(['Ring', 'Ask', 'Note it']);
  // The line stays whole because beside numbered steps a plain line only explains; in prose it
  // would be two steps.
  expect(steps.flat()).toContain('Be polite. Wait.');
});

test('what is only the usual name of a section is a heading, also where its writer made it none', () => {
  const outline = outlined('Saw', '1. Purpose', 'Safe work.', '2. Tools:', '• Key', '3. Steps', '1. Stop.', '2. Go.');
  expect([outline.title, outline.beside]).toEqual(['Saw', ['Purpose: Safe work.', 'Tools: • Key']]);
  expect(shown(outline)).toEqual([['Stop.'], ['Go.']]);
});

// From 1 to 2 and from 2 to 4 the list goes on, even with 3 left out; 49, 13 and 20 are too far
// off, and their lines become notes with the number kept.
test('a number with which no list goes on is a figure of the text', () => {
  const figures = [
    '1. Set the dial to',
    '49. Then wait until',
    '13. May.',
    '2. Close it.',
    '4. Go.',
    '20. May it rest.',
  ];
  expect(shown(outlined(...figures))).toEqual([
    ['Set the dial to', '49. Then wait until', '13. May.'],
    ['Close it.'],
    ['Go.', '20. May it rest.'],
  ]);
});

// The line right above a picture keeps its sentences together, so that the picture belongs to all
// of them; the line below it is split.
test('each sentence of a prose text is a step, but what has a picture is one', () => {
  const outline = outlined('Push it. You hear a click.', '[SCREENSHOT 1]', 'Turn it. Look.');
  expect(shown(outline)).toEqual([['Push it.', 'You hear a click.', '[SCREENSHOT 1]'], ['Turn it.'], ['Look.']]);
});

test('a sentence ends after "No.", but not before a number or a name, or within brackets', () => {
  const outline = outlined(
    'Click No. Then open valve no. 5. Hold a key (e.g. Esc. Not Tab). Tell Dr. Yusuf on 1. 2. 2026.',
  );
  expect(shown(outline).flat()).toEqual([
    'Click No.',
    'Then open valve no. 5.',
    'Hold a key (e.g. Esc. Not Tab).',
    'Tell Dr. Yusuf on 1. 2. 2026.',
  ]);
});

// Each section starts without a step, so these cautions cannot go to "Open it." above. The first
// becomes the step and takes the second as its note; otherwise both would wait for "Go." under the
// next heading.
test('under a heading of its own a caution is a step, which no other section takes', () => {
  const outline = outlined(
    '## Vat',
    '## Drain it',
    '1. Open it.',
    '## Hot parts',
    'Warning: wait.',
    'Danger: steam.',
    '## End',
    '1. Go.',
  );
  expect(shown(outline)).toEqual([['Open it.'], ['Warning: wait.', 'Danger: steam.'], ['Go.']]);
});

test('a caution stands at the step before it, or else at the first after it', () => {
  const { steps } = outlined('Warning: glass', '1. Open it.', 'Caution: hot', '2. Close it.');
  // `from` begins with the step's own piece, 2, then has the caution that waited for it, 1, and
  // last the one that came after it, 3.
  expect(steps).toMatchObject([
    { notes: ['Warning: glass', 'Caution: hot'], from: [2, 1, 3] },
    { notes: [], from: [4] },
  ]);
});

// No time is measured here. A pattern that tries the blanks again from every position would show
// only as a test that runs out of time.
test('lines that are padded with thousands of blanks are read at once', () => {
  const blanks = ' '.repeat(4000);
  const lines = readSourceLines(`${blanks}a -- b\n|${blanks}c\n| d${blanks}|\n${blanks}---${blanks}`);
  expect(lines.map(({ text }) => text.trim())).toEqual(['a -- b', '|', 'c', 'd']);
});

test('only what says what to do is a step', () => {
  const outline = outlined(
    'Forklift check',
    'Owner: Ines',
    '1. Warning lights must be off',
    'They are red.',
    '2. Run',
    '```sh',
    '# rm x',
    '```',
    '---',
    '| a | b |',
    '|---|:-:|',
    '| c | d |',
    '0.9 | 2024-03-14 | First draft',
  );
  // "Warning lights" has no mark after its first word, so `warnings` stays empty.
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

// The no-break space does not hide the repetition. The dropped line uses up no number, so "Stop
// it" is 2.
test('a title that a saved page says at once again is read once; later its words are a step', () => {
  const lines = readSourceLines('## Restart\u00a0it\nRestart it\nStop it\nRestart it');
  expect(lines.map(({ text, first }) => [text, first])).toEqual([
    ['## Restart\u00a0it', 1],
    ['Stop it', 2],
    ['Restart it', 3],
  ]);
});

// The title is the first line here because the list below begins with 1. In the second text the
// fact "Owner: Ines" is enough, and "Pump" wins over the later heading.
test('over numbered lines, a plain text has its title and what is said about them', () => {
  const outline = outlined('Weekly cleaning', 'On Fridays. It takes an hour.', '1. Empty the tank.', '2. Rinse it.');
  expect(outline.title).toBe('Weekly cleaning');
  expect(outlined('Pump', 'Owner: Ines', '## Draining', '1. Open it.').title).toBe('Pump');
  expect(shown(outline)).toEqual([['Empty the tank.', 'On Fridays. It takes an hour.'], ['Rinse it.']]);
});

// Spreading so many texts into one `push` can exceed the engine's limit on arguments, so they must
// be added one by one. The one more in `beside` is the line "Purpose:".
test('under one heading may stand any number of lines', () => {
  const lines = Array.from({ length: 130_000 }, (_, at) => `Valve ${at} leaks.`).join('\n');
  const { beside, warnings } = outlineOf(readSourceLines(`# Purpose\n${lines}\n# Steps\n1. Go.\n# Warnings\n${lines}`));
  expect([beside.length, warnings.length]).toEqual([130_001, 130_000]);
});
