/*
 * Checks how a long text is cut into portions, and how the model's steps are then held against a
 * portion: what was missed, where recovered steps go, and which repeats are dropped. The functions
 * are called directly, without a model.
 */
import { expect, test } from 'vitest';
import { findMissedParts, withoutDoubles, withoutRepeats, withRecovered } from './coverage.ts';
import { splitIntoPortions } from './portions.ts';

const x = (count: number) => 'x'.repeat(count);
const written = (...instructions: string[]) => instructions.map((instruction) => ({ instruction }));

// The limit is 100, and the lengths show the cut. In the last row the blank line at 91 would fit,
// but the picture after it ends at 107, so the cut moves back to 70. Line breaks at a cut belong
// to neither portion, as in 75 and 46.
test.each([
  ['nothing', '', []],
  ['the last heading', `${x(61)}\n# A\n${x(9)}\n## B\n\n${x(40)}`, [75, 46]],
  ['no early heading, but a blank line', `${x(60)}\n# A\n\n${x(20)}\n ${x(40)}`, [64, 62]],
  ['a line break', `${x(10)}\n\n${x(50)}\n${x(60)}`, [62, 60]],
  ['the end of a sentence', `${x(60)}. ${x(20)} ${x(60)}`, [62, 81]],
  ['a blank', `${x(60)} ${x(60)}`, [61, 60]],
  ['anywhere', x(250), [100, 100, 50]],
  ['never between a step and its picture', `${x(70)}\n${x(20)}\n\n[SCREENSHOT 1]\n\n${x(9)}`, [70, 47]],
])('a text is cut at %s', (_, text, lengths) => {
  expect(splitIntoPortions(text, 100).map(({ length }) => length)).toEqual(lengths);
});

/**
 * Three words each, the fewest for which a line is checked, and none in common, so no line covers
 * another.
 */
const [PUMP, FILTER, GAUGE, DRAIN] = ['Stop main pump', 'Rinse coarse filter', 'Read steam gauge', 'Shut floor drain'];

// Each row gives the source lines, the steps written and the parts that must be reported. The long
// story has 177 characters, over the 160 of a short line, and has no number, so it cannot begin a
// part.
test.each([
  ['one plain line is no loss', [PUMP, FILTER], [PUMP], []],
  ['three are', [PUMP, FILTER, GAUGE, DRAIN], [PUMP], [[FILTER, GAUGE, DRAIN]]],
  ['so is a numbered one', [PUMP, `2. ${FILTER}`], [PUMP], [[`2. ${FILTER}`]]],
  ['a line may be spread over neighbours', ['1. Vent tank seal hatch'], ['Vent tank', 'Hatch'], []],
  ['but not over others', ['1. Vent tank seal hatch'], ['Vent tank', PUMP, 'Hatch'], [['1. Vent tank seal hatch']]],
  [
    'nor by its twin',
    ['1. Open valve V-101.', '2. Open valve V-102.'],
    ['Open valve V-102'],
    [['1. Open valve V-101.']],
  ],
  ['a dated line is history', [`1. 03/XX/24 ${PUMP}`], [], []],
  [
    'a lost picture is asked with its line',
    [PUMP, '', '[SCREENSHOT 1]', GAUGE],
    [PUMP, GAUGE],
    [[PUMP, '[SCREENSHOT 1]']],
  ],
  [
    'two covered lines are bridged',
    [`1. ${PUMP}`, FILTER, GAUGE, `4. ${DRAIN}`],
    [FILTER, GAUGE],
    [[`1. ${PUMP}`, FILTER, GAUGE, `4. ${DRAIN}`]],
  ],
  ['long prose is trimmed away', [`Long story about ${x(160)}`, `1. ${PUMP}`], [], [[`1. ${PUMP}`]]],
])('%s', (_, lines, steps, missed) => {
  expect(findMissedParts(lines.join('\n'), written(...steps)).map(({ text }) => text.split('\n'))).toEqual(missed);
});

// “Sing” and “Hum” fit no line: they stay behind the step they followed. In the last row DRAIN
// must pass GAUGE, whose line is earlier.
test.each([
  [[FILTER], [PUMP], [PUMP, FILTER]],
  [
    [PUMP, 'Sing', DRAIN],
    [FILTER, 'Hum'],
    [PUMP, FILTER, 'Hum', 'Sing', DRAIN],
  ],
  [
    [PUMP, GAUGE],
    [FILTER, DRAIN],
    [PUMP, FILTER, GAUGE, DRAIN],
  ],
])('recovered steps go to the places of their lines: %#', (steps, recovered, all) => {
  const portion = [PUMP, FILTER, GAUGE, DRAIN].join('\n');
  expect(withRecovered(portion, written(...steps), written(...recovered), recovered[0] ?? '')).toEqual(written(...all));
});

test('a repeat is dropped, unless it brings a picture or the source repeats it too', () => {
  const again = [...written(PUMP.toUpperCase(), 'OK', GAUGE), { instruction: PUMP, notes: '[SCREENSHOT 2]' }];
  // Only the first goes: all its words are known. The last has the same words but a new picture.
  expect(withoutRepeats(again, written(`${PUMP} slowly`))).toEqual(again.slice(1));
  // Two words are too few to judge by, so all four stay although the source has only two.
  const four = written(...Array(4).fill('Click Next.'));
  expect(withoutDoubles(four, '1. Click next\n2. Click “Next”')).toEqual(four);
  const wait = `${PUMP} and wait for it`;
  // The source says it once, so the second goes. The last stays because GAUGE stands between.
  expect(withoutDoubles(written(wait, wait, GAUGE, wait), `1. ${wait}!`)).toEqual(written(wait, GAUGE, wait));
  expect(withoutDoubles(written(wait, wait), `${wait}. ${wait}.`)).toHaveLength(2);
});
