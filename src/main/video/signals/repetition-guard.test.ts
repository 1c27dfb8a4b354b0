import { expect, test } from 'vitest';
import { collapseRepeats, collapseSegmentRepeats } from './repetition-guard.ts';

const LONG_PHRASE = `${[...Array(301).keys()].join(' ')} `;

test.for([
  ['go  go go', 'go go go', 0],
  ['Okay, okay okay OKAY then', 'Okay, then', 1],
  ['click it click it click it click', 'click it click', 1],
  ['click it click it', 'click it click it', 0],
  ['- - - -', '- - - -', 0],
  ['a a a a b a a a a b a a a a b', 'a b', 4],
] as const)('"%s" becomes "%s"', ([given, text, hits]) => {
  expect(collapseRepeats(given)).toEqual({ text, hits });
});

test('a very long phrase may come again', () => {
  expect(collapseRepeats(LONG_PHRASE.repeat(3)).hits).toBe(0);
});

test.for([
  [1.5, ['now go']],
  [1.6, ['now go go', 'go go']],
] as const)('a loop across a pause of %d s leaves %j', ([pause, texts]) => {
  const { segments } = collapseSegmentRepeats([
    { start: 2 + pause, end: 9, text: 'go go' },
    { start: 0, end: 2, text: 'now go go' },
  ]);
  expect(segments.map(({ text }) => text)).toEqual(texts);
});
