/*
 * Checks how agreement text is split into blocks and where bold runs begin and end. The small
 * helpers build the expected blocks, and each table row pairs a text with the complete list it
 * must give.
 */
import { expect, test } from 'vitest';
import { type AgreementBlock, agreementMarkdown, boldRuns } from './agreement-markdown.ts';

const p = (text: string): AgreementBlock => ({ type: 'p', text });
const ul = (...items: string[]): AgreementBlock => ({ type: 'ul', items });

// The last row holds near misses: four hashes or an indented hash make no heading.
test.each<[string, AgreementBlock[]]>([
  ['one  \r\ntwo\n  three\n \nfour', [p('one two three'), p('four')]],
  ['intro\n- a\n  wraps\n* b\nand on\n\n- c', [p('intro'), ul('a wraps', 'b and on'), ul('c')]],
  ['a\n## 1. Name\nb\n --- \nc', [p('a'), { type: 'h', level: 2, text: '1. Name' }, p('b'), { type: 'hr' }, p('c')]],
  ['#### deep\n # indented\n**bold** start', [p('#### deep # indented **bold** start')]],
])('reads %j', (text, blocks) => {
  expect(agreementMarkdown(text)).toEqual(blocks);
});

test('only a closed pair of double asterisks is bold', () => {
  expect(boldRuns('a **b** c ** d')).toEqual(['a ', 'b', ' c ** d']);
});
