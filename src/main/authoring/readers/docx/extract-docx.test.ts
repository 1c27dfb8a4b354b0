import { expect, test } from 'vitest';
import { drawing, makeDocx, paragraph, run, styled } from '../../../../../test/support/office-files.ts';
import { pngPicture } from '../../../../../test/support/sop-package.ts';
import { extractDocx } from './extract-docx.ts';

const [red, blue] = [pngPicture(2, 2, [255, 0, 0]), pngPicture(2, 2, [0, 0, 255])];
const pictures = { 'red.png': red, 'blue.tif': blue, 'chart.emf': Buffer.from('\x01\0\0\0 not for a browser') };
const read = async (body: string, parts = {}) => extractDocx(await makeDocx(body, { pictures, ...parts }));

const cell = (content: string) => `<w:tc>${content}</w:tc>`;
const table = (...cells: string[]) => `<w:tbl><w:tr>${cells.join('')}</w:tr></w:tbl>`;
const control = (content: string) => `<w:sdt><w:sdtPr/><w:sdtContent>${content}</w:sdtContent></w:sdt>`;
const twice = (content: string) =>
  `<mc:AlternateContent><mc:Choice>${content}</mc:Choice><mc:Fallback>${content}</mc:Fallback></mc:AlternateContent>`;

test.each([
  [
    'every piece of a run',
    '<w:p><w:r><w:t>the first</w:t><w:t xml:space="preserve"> one</w:t></w:r></w:p>',
    'the first one',
  ],
  [
    'tabs and breaks',
    `<w:p>${run('17,542')}<w:r><w:tab/><w:t>32</w:t><w:br/><w:t>A</w:t><w:noBreakHyphen/><w:t>4</w:t></w:r></w:p>`,
    '17,542 32 A-4',
  ],
  [
    'a text box once',
    paragraph('Out', `<w:r>${twice(`<w:txbxContent>${paragraph('In')}</w:txbxContent>`)}</w:r>${run('On')}`),
    'Out In On',
  ],
  [
    'tracked changes',
    `<w:p><w:moveFrom>${run('Old ')}</w:moveFrom><w:del>${drawing('red.png')}</w:del><w:moveTo>${run('New')}</w:moveTo></w:p>`,
    'New',
  ],
  ['content controls', control(paragraph('A') + table(control(cell(control(paragraph('B')))))), 'A\nB'],
  ['a row', table(cell(paragraph('A')), cell(paragraph('B') + paragraph('') + paragraph('C'))), 'A | B | C'],
  ['an inner table', table(cell(paragraph('A') + table(cell(paragraph('B')))), cell(paragraph('C'))), 'A\nB\nC'],
  [
    'a picture in a row',
    table(cell(paragraph('A')), cell(paragraph('B', drawing('red.png')) + paragraph('C'))),
    'A | B\n\n[SCREENSHOT 1]\n\nC',
  ],
  ['a picture once', paragraph('A', twice(drawing('red.png')) + drawing('unknown')), 'A\n\n[SCREENSHOT 1]\n'],
])('reads %s', async (_, body, text) => {
  expect((await read(body, { prologue: '\ufeff' })).text).toBe(text);
});

test('headings are known by style, by what that is based on, and by outline level', async () => {
  const style = (id: string, more: string) => `<w:style w:type="paragraph" w:styleId="${id}">${more}</w:style>`;
  const level = (value: number) => `<w:p><w:pPr><w:outlineLvl w:val="${value}"/></w:pPr>${run(`L${value}`)}</w:p>`;
  const styles = [
    style('Grandchild', '<w:basedOn w:val="Child"/>'),
    style('Child', '<w:basedOn w:val="U1"/>'),
    style('U1', '<w:name w:val="heading 1"/>'),
    style('Circle', '<w:name w:val="Heading 10"/><w:basedOn w:val="Circle"/>'),
  ].join('');
  const body = ['U1', 'Grandchild', 'Circle'].map((id) => styled(id, id)).join('') + level(0) + level(9);
  expect((await read(body + table(cell(styled('U1', 'Cell'))), { styles })).text).toBe(
    '## U1\n## Grandchild\nCircle\n## L0\nL9\nCell',
  );
});

test('pictures are known by their bytes, and one that nobody can show is counted as left out', async () => {
  const older = '<w:r><w:pict><v:imagedata r:id="blue.tif"/></w:pict></w:r>';
  const { images, imagesSkipped } = await read(paragraph('A', older + drawing('chart.emf') + drawing('red.png')));
  expect(images.map(({ index, contentType, imageBytes }) => [index, contentType, imageBytes])).toEqual([
    [1, 'image/png', red],
    [2, 'image/png', blue],
  ]);
  expect(imagesSkipped).toBe(1);
});

test('the 501st picture is left out', async () => {
  const { images, imagesSkipped, text } = await read(paragraph('A', drawing('red.png').repeat(502)));
  expect([images.length, imagesSkipped, text.includes('501')]).toEqual([500, 2, false]);
});
