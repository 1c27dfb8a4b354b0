/*
 * Checks which repeats are cut down to their first copy, within one text and across segments.
 */
import { expect, test } from 'vitest';
import { collapseRepeats, collapseSegmentRepeats } from './repetition-guard.ts';

/**
 * 301 different words, one more than the longest phrase that is looked for.
 */
const LONG_PHRASE = `${[...Array(301).keys()].join(' ')} `;

// A word must come four times and a phrase three times. Marks without letters never count, and the
// last row takes two passes.
test.for([
  ['go  go go', 'go go go'],
  ['Okay, okay okay OKAY then', 'Okay, then'],
  ['click it click it click it click', 'click it click'],
  ['click it click it', 'click it click it'],
  ['- - - -', '- - - -'],
  ['a a a a b a a a a b a a a a b', 'a b'],
] as const)('"%s" becomes "%s"', ([given, text]) => {
  expect(collapseRepeats(given)).toBe(text);
});

test('a very long phrase may come again', () => {
  const threeTimes = LONG_PHRASE.repeat(3).trim();
  expect(collapseRepeats(threeTimes)).toBe(threeTimes);
});

// The segments are given in the wrong order on purpose.
test.for([
  [1.5, ['now go']],
  [1.6, ['now go go', 'go go']],
] as const)('a loop across a pause of %d s leaves %j', ([pause, texts]) => {
  const segments = collapseSegmentRepeats([
    { start: 2 + pause, end: 9, text: 'go go' },
    { start: 0, end: 2, text: 'now go go' },
  ]);
  expect(segments.map(({ text }) => text)).toEqual(texts);
});
