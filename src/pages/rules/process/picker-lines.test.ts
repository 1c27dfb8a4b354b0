/*
 * A small library tree is turned into picker lines, which are flattened to strings so that order,
 * nesting and counts can be compared at once. The tree mixes in a process, an unreadable SOP and a
 * copy, none of which may appear.
 */
import { expect, test } from 'vitest';
import { processRow, sopRow, treeOf } from '../../../../test/support/pages/library-rows.ts';
import { buildPickerTree, cardLines, type PickerLine, treeLines } from './picker-lines.ts';

const TREE = treeOf({
  '': [sopRow('Badge'), processRow('Week'), sopRow('Broken', { unreadable: true }), sopRow('Badge', { copy: true })],
  Lab: [sopRow('Wash')],
  'Lab/Vats': [sopRow('Rinse', { department: 'Dairy' }), sopRow('Drain')],
  Empty: [],
  '.hidden': [sopRow('Secret')],
});

/**
 * Each leading space is one level of depth; a folder shows its name and its count of matches.
 */
const said = (lines: PickerLine[]) =>
  lines.map((line) => ' '.repeat(line.depth) + (line.row ? line.row.title : `${line.node.name}:${line.node.found}`));

test.each([
  ['', ['Empty:0', 'Lab:3', ' Wash', ' Vats:2', '  Drain', '  Rinse', 'null:1', ' Badge']],
  ['dairy vats', ['Lab:1', ' Vats:1', '  Rinse']],
  ['secret', []],
])('the folders for the search %j', (query, lines) => {
  expect(said(treeLines(buildPickerTree(TREE, query, 'alphabetical'), () => true))).toEqual(lines);
});

test('the cards are the SOPs that can be added', () => {
  expect(said(cardLines(TREE, '', 'alphabetical'))).toEqual(['Badge', 'Drain', 'Rinse', 'Wash']);
});
