/*
 * Checks where `piecesOf` cuts a text, that its pieces join to the same text again, and how
 * `numberPieces` writes them.
 */
import { expect, test } from 'vitest';
import { numberPieces, piecesOf } from './pieces.ts';

// "1. Go. " ends at 7 characters, under the 10 that a sentence needs, so that text stays whole.
// After "ext. " a digit follows, which rules out a sentence end.
test.each([
  ['Open the lid. wait until it rests!  Then go.', ['Open the lid. ', 'wait until it rests!  ', 'Then go.']],
  ['Tell the control room (ext. 2217) first.', ['Tell the control room (ext. 2217) first.']],
  ['1. Go. Now close the valve.', ['1. Go. Now close the valve.']],
  [
    'ランプが消えたら蓋を開けます。次に水を入れてください。',
    ['ランプが消えたら蓋を開けます。', '次に水を入れてください。'],
  ],
  [
    'Walk around it first and look for oil on the floor, then look at the tyres, horn, lights and belt',
    ['Walk around it first and look for oil on the floor, ', 'then look at the tyres, horn, lights and belt'],
  ],
  ['1,000 rpm; 3.5 bar', ['1,000 rpm; 3.5 bar']],
  ['', []],
])('%j is cut where something else may begin', (text, pieces) => {
  expect(piecesOf(text)).toEqual(pieces);
});

test('a text without an end is cut as well, at once', () => {
  for (const unit of ['a', 'a ', '. ', '.', ' ']) {
    // At over a million characters, a search that slowed sharply with length would hit the test's
    // time limit.
    const text = unit.repeat(2 ** 20);
    const pieces = piecesOf(text);
    expect(pieces.join('') === text && pieces.every(({ length }) => length <= 1000)).toBe(true);
  }
});

test('their numbers stand before them', () => {
  expect(numberPieces(['Open the lid. ', 'Wait.'], 7)).toBe('{7} Open the lid. {8} Wait.');
});
