/*
 * Replays typing through createPhrases and checks at which texts undo would stop. A row lists what
 * the field holds after each input, with the pause before it. phrasesOf turns the pauses into time
 * stamps and keeps the last text of each phrase.
 */
import { expect, test } from 'vitest';
import { createPhrases } from './phrases.ts';

/**
 * `text` is the whole value of the field and not what was added; `pause` is in milliseconds since
 * the input before.
 */
type Typed = [text: string, pause: number, kind?: string, composition?: 'begins' | 'goes on'];

/** The texts that undo goes through, told by the last text of each phrase. */
function phrasesOf(typed: Typed[]): string[] {
  const phrases = createPhrases();
  // Keyed by the identity of the phrase object: the same phrase overwrites its text, and the Map
  // keeps phrases in the order in which they began.
  const ends = new Map<object, string>();
  let timeStamp = 0;
  for (const [value, pause, inputType = 'insertText', composition] of typed) {
    timeStamp += pause;
    // Has to come before phraseOf, which would otherwise join this word to the composition before
    // it.
    if (composition === 'begins') phrases.beginComposing();
    const input = { timeStamp, inputType, isComposing: composition !== undefined };
    ends.set(phrases.phraseOf(input, { value, selectionEnd: value.length }), value);
  }
  return [...ends.values()];
}

/**
 * "Open" becomes O, Op, Ope, Open, 100 ms apart and so well within the pause of 800 ms.
 */
const letters = (text: string): Typed[] => Array.from(text, (_, at) => [text.slice(0, at + 1), 100]);

test.for<[string, Typed[], string[]]>([
  [
    'a sentence or a line',
    letters('Open it. Wait,\nthen go 1.5 m.'),
    ['Open it. ', 'Open it. Wait,\n', 'Open it. Wait,\nthen go 1.5 m.'],
  ],
  ['what follows a pause', [...letters('Open'), ['Open it', 900]], ['Open', 'Open it']],
  [
    'a mended letter goes with what follows it',
    [...letters('Opem'), ['Ope', 100], ['Open', 100], ['Open ', 100]],
    ['Opem', 'Open '],
  ],
  ['a letter typed over a selection', [...letters('Open it'), ['x', 100]], ['Open it', 'x']],
  ['a pasted text', [...letters('Open'), ['Open the lid', 100, 'insertFromPaste']], ['Open', 'Open the lid']],
  [
    'a composed word, however long the choice took',
    [
      ['に', 0, 'insertCompositionText', 'begins'],
      ['にほん', 3000, 'insertCompositionText', 'goes on'],
      ['日本', 3000, 'insertCompositionText', 'goes on'],
      ['日本で', 3000, 'insertCompositionText', 'begins'],
    ],
    ['日本', '日本で'],
  ],
])('one phrase is %s', ([, typed, phrases]) => {
  expect(phrasesOf(typed)).toEqual(phrases);
});
