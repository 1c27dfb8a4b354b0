/*
 * Checks how steps are folded, read from a model's reply, merged, split and tagged, without
 * calling a real model. Most tests build small drafts with `drafted`, run one function and compare
 * the lines that `shown` makes of the result. The long random test instead feeds `clarityPass`
 * from a fake `call` that often answers badly, and checks only what must hold for any answer. Its
 * dice are seeded, so a failure comes back on the next run.
 */
import { expect, test } from 'vitest';
import { seededDice } from '../../../../../test/support/seeded.ts';
import { foldBatch, parseBatch } from './batch.ts';
import { clarityPass } from './clarity.ts';
import { plannedCalls } from './generate.ts';
import { dropLimit, joinWindows, parseSplitBlocks } from './proposals.ts';
import type { DraftStep } from './steps.ts';
import { cleanTags } from './tags.ts';
import { foldOneActionSplits, isOneTypingAction } from './typing.ts';

const frame = (n: number) => ({ n, t: n, speech: '' });
const drafted = (instructions: string[]): DraftStep[] =>
  instructions.map((instruction, at) => ({ frames: [frame(at + 1)], instruction, notes: '' }));
/**
 * Each text has its own length, so it tells which step it came from: "Type aaa" is step 3.
 */
const numbered = (count: number) => drafted(Array.from({ length: count }, (_, at) => `Type ${'a'.repeat(at + 1)}`));
/**
 * Shows only the first frame, the one that gives the step its picture. A folded pair therefore
 * starts with 2, the later step's number.
 */
const shown = (steps: DraftStep[]) => steps.map(({ frames, instruction }) => `${frames[0].n} ${instruction}`);

// Null means that the steps stay as they were. The "$&" must come through literally, which a plain
// string replacement would not do. "Type a" is too short to count as the start of "Type ab", and
// the address starts with "Lab" but goes into another field.
test.each([
  [['Click the Name field.', 'Type Ada in the Name field.'], '2 Type Ada in the Name field.'],
  [['Click in the search box at the top', 'Enter “pump”'], '2 Enter “pump”'],
  [['Start typing ma in Search', 'Type mail', 'Type mailbox in Search'], '3 Type mailbox in Search'],
  [['In the Lab form, type Lab', 'Type Lab $& Co'], '2 In the Lab form, type Lab $& Co'],
  [['Type Lab in the Team field', 'Type lab.north@example.com in the Email field'], null],
  [['Select the Enable backups check box', 'Type 7'], null],
  [['Click Next in the Setup dialog box', 'Type Ada'], null],
  [['Click the Team field', 'Type Ada in the Name field'], null],
  [['Type a', 'Type ab'], null],
  [['Type "Use" in Note', 'Type "Use the labels in A" in Note'], '2 Type "Use the labels in A" in Note'],
  [['Type the name, such as "Al", in Name.', 'Type the name of the site, such as "B", in Site.'], null],
  [['Type Ada', 'Press Enter to confirm'], null],
])('%j', (instructions, folded) => {
  const steps = drafted(instructions);
  expect(shown(foldOneActionSplits(steps))).toEqual(folded ? [folded] : shown(steps));
});

// A shortcut before the typing and a closing Enter don't count against a merge, but any other step
// after the typing does. The last case fails on its number alone: four steps, where three are the
// most.
test.each([
  [['Press Ctrl+F', 'Type pump', 'Press Enter'], true],
  [['Type pump', 'Click Save'], false],
  [['Click Open', 'Press Enter'], false],
  [['Type Lab in the Team field', 'Type Lab 2 in the Room field'], false],
  [['Type p', 'Type pu', 'Type pum', 'Type pump'], false],
])('the model may merge %j: %s', (instructions, may) => {
  expect(isOneTypingAction(drafted(instructions))).toBe(may);
});

// In the first case the entry for frame 2 repeats step 1 but for quotes and full stop, so it adds
// no step, while the same words at frame 5 do. Only a real `true` skips an entry, not the text
// 'true', and the entry for frame 99 ends up on frame 4. Entries without numbers are taken in
// order when there is one for each frame; two for four frames give nothing.
test.for<[string, unknown, string[]]>([
  [
    'repeat the last step, and name a frame twice and one that is not there',
    [
      { frame: 5, instruction: 'Click “Save” in the toolbar' },
      { frame: 2, instruction: 'Click “Save” in the toolbar' },
      { frame: 3, instruction: 'Close it.', skip: 'true' },
      { frame: 3, instruction: 'Then confirm.' },
      { frame: 4, instruction: 'Wait.', skip: true },
      { frame: 99, instruction: 'Outside.' },
    ],
    ['1 Click Save in the toolbar.', '3 Close it.', '3 Then confirm.', '4 Outside.', '5 Click “Save” in the toolbar'],
  ],
  ['are numbered in words', [{ frame: 'Frame 4', instruction: 'Open it.' }], ['4 Open it.']],
  ['count from 1', [1, 4].map((frame) => ({ frame, instruction: `Open ${frame}.` })), ['2 Open 1.', '5 Open 4.']],
  ['have no numbers', ['A.', 'B.', 'C.', 'D.'], ['2 A.', '3 B.', '4 C.', '5 D.']],
  ['are too few to have no numbers', ['A.', 'B.'], []],
])('entries for frames 2 to 5 that %s', ([, entries, expected]) => {
  const steps = drafted(['Click Save in the toolbar.']);
  foldBatch(steps, parseBatch(JSON.stringify(entries), [2, 3, 4, 5].map(frame)) ?? []);
  // Cases that don't list step 1 expect it unchanged in front of the new ones; an empty list
  // expects nothing but that step.
  expect(shown(steps)).toEqual(expected[0]?.startsWith('1') ? expected : ['1 Click Save in the toolbar.', ...expected]);
});

test('tags name no step, machine, person or place', () => {
  const unsafe =
    'Click Save|Log in|a@b.c|(10.0.0.5)|fe80::1|www.x|C:|~/x|a/b/c|srv-01|DC01|corp.local|a.b.cd|@ada|asp.net'.split(
      '|',
    );
  // "dns" goes as a repeat of "DNS", and "Sixth" is harmless but comes after the list is full.
  expect(cleanTags([...unsafe, 7, 'ASP.NET', 'DNS', 'dns', 'TCP/IP', 'Wi-Fi', 'Node.js', 'Sixth'])).toEqual(
    'ASP.NET DNS TCP/IP Wi-Fi Node.js'.split(' '),
  );
});

test('a merge that reaches back over the seam of two windows is undone', () => {
  const steps = numbered(4);
  const entry = (...from: number[]) => ({ from, step: drafted([from.join('+')])[0] ?? expect.unreachable() });
  // The first window owns step 1 and the second steps 2 to 4. Both merges claim step 2, so the one
  // reaching back is undone, and step 3 returns with its own text instead of being lost.
  const answers = [
    { coreEnd: 1, cleaned: [entry(1, 2), entry(3)] },
    { coreEnd: 4, cleaned: [entry(2, 3), entry(4)] },
  ];
  expect(joinWindows(steps, answers).map(({ instruction }) => instruction)).toEqual(['1+2', 'Type aaa', '4']);
});

// Small blocks join a neighbour, and the title shows which one received them: steps 1-2 go into b,
// but 11-12 and 13 go into a. The last case stops at 30 of 31 steps, so the whole answer is
// refused with a message.
test.each([
  [[2, 20, 31], 'b 1-20, c 21-31'],
  [[10, 12, 13, 31], 'a 1-13, d 14-31'],
  [[4, 7, 12, 16, 20, 24, 31], 'a 1-7, c 8-12, d 13-16, e 17-20, f 21-24, g 25-31'],
  [[10, 30], 'blocks do not cover every step once, in order'],
])('blocks that end at %j', (ends, expected) => {
  const procedures = ends.map((last, at) => ({ title: 'abcdefg'[at], first: (ends[at - 1] ?? 0) + 1, last }));
  const blocks = parseSplitBlocks(JSON.stringify({ procedures }), 31);
  const told =
    typeof blocks === 'string' ? [blocks] : blocks.map(({ title, first, last }) => `${title} ${first}-${last}`);
  expect(told.join(', ')).toBe(expected);
});

test('whatever the model proposes, steps stay in order, none comes twice, and few go', async () => {
  const random = seededDice(7);
  let changed = 0;

  // Finds the step numbers in the prompt's own "12. " lines. The reply carries both `steps` and
  // `procedures`, so it has something to read for either kind of question.
  async function call({ content: [block] }: { content: { type: string; text?: string }[] }): Promise<string> {
    const numbers = Array.from(block?.text?.matchAll(/^(\d+)\. /gm) ?? [], ([, n]) => Number(n));
    // Seven rolls in 120 give a bad or merging source list: empty, the wrong step, two neighbours,
    // two steps far apart, a repeat, a number out of range or a text. Any other roll is past the
    // end of the list and falls back to the step itself.
    const from = (n: number) => [[], [n + 1], [n, n + 1], [n, n + 4], [n, n], [-1], ['x']][random.below(120)] ?? [n];
    const dropOneIn = 2 + random.below(8);
    const steps = numbers.filter(() => random.below(dropOneIn) > 0).map((n) => ({ from: from(n), instruction: 'Do.' }));
    const cut = random.below(numbers.length + 2);
    const procedures = [
      { steps: steps.slice(0, cut), first: 1, last: cut },
      { steps: steps.slice(cut), first: cut + 1, last: numbers.length },
    ];
    const reply = JSON.stringify({ steps, procedures: random.below(5) ? procedures : procedures.toReversed() });
    // One reply in eight is cut off at a random place, which mostly leaves broken JSON; the others
    // come in a code fence.
    return random.below(8) ? `\`\`\`json\n${reply}\n\`\`\`` : reply.slice(0, random.below(reply.length));
  }

  for (let round = 0; round < 300; round++) {
    const count = 2 + random.below(70);
    const { parts } = await clarityPass(numbered(count), { task: '', split: true, call, onReject() {} });
    // Sorted within a step only, because a merged step may put a later frame first. The order
    // between steps is left as it is, for the next check to test.
    const left = parts.flatMap(({ steps }) =>
      steps.flatMap(({ frames }) => frames.map(({ n }) => n).sort((a, b) => a - b)),
    );
    expect(left).toEqual([...new Set(left)].sort((a, b) => a - b));
    // Windows hold up to 30 steps and each further one adds 26: 30 steps make one window, 31 make
    // two and 57 make three. Each window may lose as many steps as `dropLimit` allows.
    const windows = Math.max(1, Math.ceil((count - 4) / 26));
    expect(count - left.length).toBeLessThanOrEqual(windows * dropLimit(Math.min(30, count)));
    if (left.length < count) changed++;
  }
  // Without this the test would also pass if every reply were thrown away and no step ever
  // changed.
  expect(changed).toBeGreaterThan(50);
});

test('requests planned for so many screens', () => {
  expect([20, 30, 31, 57, 100].map(plannedCalls)).toEqual([2, 3, 5, 7, 10]);
});
