/*
 * Builds small Word documents from snippets of XML, has `extractDocx` read them and compares the
 * text, and in some tests the pictures, with what a reader of the document would expect. The
 * helpers at the top return strings of markup that nest in each other, and `read` packs a body
 * together with the shared pictures. Two tables of cases cover pictures in tables and the content
 * of paragraphs and cells. The tests after them cover headings, lists, footnotes, hidden text and
 * the rules for pictures. They share only constants, so they can run in any order.
 */
import { expect, test } from 'vitest';
import { drawing, makeDocx, paragraph, run, styled } from '../../../../../test/support/office-files.ts';
import { pngPicture } from '../../../../../test/support/sop-package.ts';
import { extractDocx } from './extract-docx.ts';

/**
 * Different colours give different bytes, by which a test can tell the two pictures apart.
 */
const [red, blue] = [pngPicture(2, 2, [255, 0, 0]), pngPicture(2, 2, [0, 0, 255])];
/**
 * "blue.tif" holds PNG bytes under another ending, and "chart.emf" stands for a picture that can't
 * be shown.
 */
const pictures = { 'red.png': red, 'blue.tif': blue, 'chart.emf': Buffer.from('\x01\0\0\0 not for a browser') };
/**
 * `parts` is spread last, so a test can add styles or footnotes, or replace the pictures.
 */
const read = async (body: string, parts = {}) => extractDocx(await makeDocx(body, { pictures, ...parts }));

const cell = (content: string) => `<w:tc>${content}</w:tc>`;
/**
 * Each argument is a row, and each string in it the finished content of one cell.
 */
const rows = (...all: string[][]) =>
  `<w:tbl>${all.map((cells) => `<w:tr>${cells.map(cell).join('')}</w:tr>`).join('')}</w:tbl>`;
/**
 * A single row that takes whole cells, not their contents, so that a content control can wrap a
 * cell.
 */
const table = (...cells: string[]) => `<w:tbl><w:tr>${cells.join('')}</w:tr></w:tbl>`;
const control = (content: string) => `<w:sdt><w:sdtPr/><w:sdtContent>${content}</w:sdtContent></w:sdt>`;
const math = (text: string) => `<m:r><m:t>${text}</m:t></m:r>`;
/**
 * Word stores newer content twice, once for programs that don't know it. A reader that took both
 * branches would repeat the text or the picture.
 */
const twice = (content: string) =>
  `<mc:AlternateContent><mc:Choice>${content}</mc:Choice><mc:Fallback>${content}</mc:Fallback></mc:AlternateContent>`;

const photo = paragraph('', drawing('red.png'));
/**
 * The numbers are typed text here, not Word's list numbering.
 */
const [one, two, three, four] = ['1. A', '2. B', '3. C', '4. D'].map((text) => paragraph(text));

// The expected text is shortened: commas separate the lines and "*" stands for a picture. In the
// case "in rows below", two texts share a row and their photos lie in the next one, so a photo has
// to go to the text of its column: "1. A,*,2. B,*" and not "1. A,2. B,*,*".
test.each([
  [
    'left of the text',
    rows([paragraph('1'), photo, paragraph('A')], [paragraph('2'), photo, paragraph('B')]),
    '1 | A,*,2 | B,*',
  ],
  ['in pairs, left', rows([photo, `${one}`, photo, `${two}`]), '1. A,*,2. B,*'],
  ['in pairs, right', rows([`${one}`, photo, `${two}`, photo]), '1. A,*,2. B,*'],
  ['in the cells of their texts', rows([`${one}${photo}`, `${two}${photo}`]), '1. A,*,2. B,*'],
  [
    'in rows below',
    rows([`${one}`, `${two}`], [photo, photo], [`${three}`, `${four}`], [photo, photo]),
    '1. A,*,2. B,*,3. C,*,4. D,*',
  ],
  ['in rows above', rows([photo, photo], [`${one}`, `${two}`]), '1. A,*,2. B,*'],
  [
    'with captions',
    rows([paragraph('1'), `${photo}${paragraph('Figure 1: X')}`, paragraph('A')]),
    '1 | A,*,Figure 1: X',
  ],
  ['in one frame', rows([`${one}${photo}${two}${three}${photo}`]), '1. A,*,2. B,3. C,*'],
])('in a table, each photo follows its own text: %s', async (_, body, text) => {
  // Blank lines around the markers are dropped here; the next table of cases checks them exactly.
  const lines = (await read(body)).text.split('\n').filter(Boolean);
  // No text in these cases begins with "[", so a line that does is a marker. Its number is not
  // compared.
  expect(lines.map((line) => (line.startsWith('[') ? '*' : line)).join()).toBe(text);
});

/**
 * Two commands in one paragraph, parted by a line break. Since headings are written with "#"
 * marks, the expected text has a space before each command that begins a line. In a table cell the
 * break turns into a space.
 */
const COMMANDS = `<w:p>${run('# sync')}<w:r><w:br/></w:r>${run('# swapon')}</w:p>`;

// These texts are compared to the last line break. In the equation "5 ml" gets brackets because of
// its space while "kg" gets none, hence "(5 ml)/kg". In a table row, paragraphs of one cell are
// parted like cells, and empty ones vanish: "B", "" and "C" beside "A" give "A | B | C".
test.each([
  [
    'every piece of a run',
    '<w:p><w:r><w:t>the first</w:t><w:t xml:space="preserve"> one</w:t></w:r></w:p>',
    'the first one',
  ],
  [
    'tabs and hyphens',
    `<w:p>${run('17,542')}<w:r><w:tab/><w:t>32</w:t><w:br w:type="page"/><w:t>A</w:t><w:noBreakHyphen/><w:t>4</w:t></w:r></w:p>`,
    '17,542 32 A-4',
  ],
  ['commands line by line', COMMANDS + table(cell(COMMANDS)), ' # sync\n # swapon\n # sync # swapon'],
  [
    'a line that ends below a picture',
    `<w:p>${run('One')}<w:r><w:br w:type="textWrapping" w:clear="all"/></w:r>${run('Two')}</w:p>`,
    'One\nTwo',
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
  [
    'symbols',
    `<w:p>${run('File ')}<w:r><w:sym w:font="Wingdings" w:char="F0E0"/></w:r><w:r><w:rPr><w:rFonts w:ascii="Symbol"/></w:rPr><w:t xml:space="preserve"> 5 m\uf0ae</w:t></w:r></w:p>`,
    'File → 5 μ→',
  ],
  [
    'an equation on one line',
    `<w:p>${run('Add ')}<m:oMath><m:f><m:num>${math('5 ml')}</m:num><m:den>${math('kg')}</m:den></m:f>${math(' · ')}<m:sSup><m:e>${math('10')}</m:e><m:sup>${math('3')}</m:sup></m:sSup></m:oMath></w:p>`,
    'Add (5 ml)/kg · 10^3',
  ],
  [
    'a word without its reading aid',
    `<w:p><w:r><w:ruby><w:rt>${run('ほぞん')}</w:rt><w:rubyBase>${run('保存')}</w:rubyBase></w:ruby></w:r></w:p>`,
    '保存',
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
  // Each case is also given a byte order mark as its prologue, which must neither stop the reading
  // nor show up in the text.
  expect((await read(body, { prologue: '\ufeff' })).text).toBe(text);
});

test('headings are known by style, by what that is based on, and by outline level', async () => {
  const style = (id: string, more: string) => `<w:style w:type="paragraph" w:styleId="${id}">${more}</w:style>`;
  const level = (value: number) => `<w:p><w:pPr><w:outlineLvl w:val="${value}"/></w:pPr>${run(`L${value}`)}</w:p>`;
  // The styles are listed against the order in which they build on each other, so a base has to be
  // found after all of them are known. "Circle" is based on itself: the search must come to an
  // end, and "Heading 10" must not pass for "heading 1".
  const styles = [
    style('Grandchild', '<w:basedOn w:val="Child"/>'),
    style('Child', '<w:basedOn w:val="U1"/>'),
    style('U1', '<w:name w:val="heading 1"/>'),
    style('Circle', '<w:name w:val="Heading 10"/><w:basedOn w:val="Circle"/>'),
  ].join('');
  const body = ['U1', 'Grandchild', 'Circle'].map((id) => styled(id, id)).join('') + level(0) + level(9);
  // Outline level 0 is the topmost heading and 9 means body text. Inside a table cell the heading
  // style leaves no mark.
  expect((await read(body + table(cell(styled('U1', 'Cell'))), { styles })).text).toBe(
    '## U1\n## Grandchild\nCircle\n## L0\nL9\nCell',
  );
});

test('lists keep the numbers that Word prints, on every level and in every part of the file', async () => {
  // `at` counts levels from 0, while "%1" in the text stands for the number of level 0.
  const level = (at: number, format: string, text: string, more = '') =>
    `<w:lvl w:ilvl="${at}"><w:start w:val="1"/><w:numFmt w:val="${format}"/><w:lvlText w:val="${text}"/>${more}</w:lvl>`;
  const definition = (id: number, ...levels: string[]) =>
    `<w:abstractNum w:abstractNumId="${id}">${levels.join('')}</w:abstractNum>`;
  const list = (id: number, of: number, more = '') =>
    `<w:num w:numId="${id}"><w:abstractNumId w:val="${of}"/>${more}</w:num>`;
  // Makes list 3 begin at 5, although it shares its definition with lists 1 and 2.
  const anew = '<w:lvlOverride w:ilvl="0"><w:startOverride w:val="5"/></w:lvlOverride>';
  const numbering = [
    definition(1, level(0, 'decimal', '%1.'), level(1, 'lowerLetter', '%2)'), level(2, 'upperRoman', '%1.%2.%3')),
    definition(2, level(0, 'decimal', '%1', '<w:pStyle w:val="Heading1"/>'), level(1, 'bullet', '\uf0b7')),
    list(1, 1),
    list(2, 1),
    list(3, 1, anew),
    list(4, 2),
  ].join('');
  const styles = `<w:style w:type="paragraph" w:styleId="Heading1"><w:pPr><w:numPr><w:numId w:val="4"/></w:numPr></w:pPr></w:style>`;
  // `mark` goes into the properties of the paragraph mark, so `<w:del/>` there deletes the mark
  // and not the text.
  const item = (id: number, at: number, text: string, mark = '') => {
    const place = `<w:numPr><w:ilvl w:val="${at}"/><w:numId w:val="${id}"/></w:numPr><w:rPr>${mark}</w:rPr>`;
    return `<w:p><w:pPr>${place}</w:pPr>${text && run(text)}</w:p>`;
  };
  // Lists 1 and 2 share one count, so "E" goes on with 3; the 2 is spent in between, though no
  // line shows it. "F" skips a level, which then counts as "a", and "G" follows with "b)". The
  // number 7 of an empty cell moves to the text of the next cell.
  const body = [
    styled('Heading1', 'Scope'),
    item(1, 0, 'A'),
    item(1, 1, 'B'),
    item(1, 2, 'C'),
    item(1, 1, 'D'),
    item(1, 0, ''),
    item(1, 0, 'gone', '<w:del/>'),
    paragraph('Between'),
    item(2, 0, 'E'),
    item(2, 2, 'F'),
    item(2, 1, 'G'),
    item(3, 0, 'H'),
    item(3, 0, 'I'),
    item(4, 1, 'J'),
    item(0, 0, 'K'),
    table(cell(item(3, 0, '')), cell(paragraph('L')), cell(item(4, 1, '') + paragraph('M'))),
    styled('Heading1', 'Work'),
  ].join('');
  // "|" parts the expected lines, which is why the separators between cells are turned into " / "
  // before the comparison.
  const text = `## 1 Scope|1. A|a) B|1.a.I C|b) D|gone|Between|3. E|3.a.I F|b) G|5. H|6. I|• J|K|7. L / M|## 2 Work`;
  for (const strict of [false, true]) {
    const read = await extractDocx(await makeDocx(body, { styles, numbering, strict }));
    expect(read.text.replaceAll(' | ', ' / ').split('\n')).toEqual(text.split('|'));
  }
});

test('a footnote stands where the text refers to it', async () => {
  // The footnote refers to itself as well, and its text must still appear just once.
  const reference = '<w:r><w:footnoteReference w:id="2"/></w:r>';
  const footnotes = `<w:footnote w:id="2">${paragraph(' Hot.', reference)}${paragraph('Wear gloves.')}</w:footnote>`;
  expect((await read(paragraph('Open it', `${reference}${run('!')}`), { footnotes })).text).toBe(
    'Open it (Hot. Wear gloves.)!',
  );
});

test('a text that its writer hid stays hidden, and a file of the "Strict" kind keeps its pictures', async () => {
  // Text can be hidden by the run itself, by its character style or by the style of its paragraph.
  // `w:val="0"` switches hiding off, so " too" has to appear.
  const hidden = (how: string) => `<w:r><w:rPr>${how}</w:rPr><w:t>secret</w:t></w:r>`;
  const styles = ['Inner', 'Hint']
    .map((id) => `<w:style w:styleId="${id}"><w:rPr><w:vanish/></w:rPr></w:style>`)
    .join('');
  const body =
    styled('Hint', 'secret') +
    paragraph(
      'Seen',
      hidden('<w:vanish/>') +
        hidden('<w:rStyle w:val="Inner"/>') +
        drawing('red.png') +
        hidden('<w:vanish w:val="0"/>').replace('secret', ' too'),
    );
  const { text, images } = await read(body, { styles, strict: true });
  expect([text, images.length]).toEqual(['Seen too\n\n[SCREENSHOT 1]\n', 1]);
});

test('pictures are known by their bytes, and one that nobody can show is counted as left out', async () => {
  const older = '<w:r><w:pict><v:imagedata r:id="blue.tif"/></w:pict></w:r>';
  const { images, imagesUnshown } = await read(paragraph('A', older + drawing('chart.emf') + drawing('red.png')));
  expect(images.map(({ index, contentType, imageBytes }) => [index, contentType, imageBytes])).toEqual([
    [1, 'image/png', red],
    [2, 'image/png', blue],
  ]);
  expect(imagesUnshown).toBe(1);
});

test('the 501st picture is left out', async () => {
  // The same picture 502 times: repeats are not merged, 500 are kept and 2 are counted as skipped,
  // without a marker in the text.
  const { images, imagesSkipped, text } = await read(paragraph('A', drawing('red.png').repeat(502)));
  expect([images.length, imagesSkipped, text.includes('501')]).toEqual([500, 2, false]);
});

test('a step of our own exports begins with its number disc, in a cell too', async () => {
  // The name "circle1" makes a drawing a number disc, which becomes "Step 1: " before the text
  // instead of a marker. Where the text already says "Step 2", it is not said twice.
  const disc = (number: number) =>
    drawing('red.png').replace('<a:blip', `<wp><extent cx="9" cy="9"/><docPr name="circle${number}"/></wp><a:blip`);
  const body = paragraph('Open it', disc(1)) + table(cell(paragraph('Step 2', disc(2)) + paragraph('Turn it.')));
  expect((await read(body)).text).toBe('## Step 1: Open it\n## Step 2\nTurn it.');
});

test('a picture that is placed smaller than 7 mm is a sign and no photo', async () => {
  // A millimetre is 36,000 of Word's units, so 7 mm are 252,000: 6.9 mm gives 248,400 and falls
  // below, 7.1 mm gives 255,600 and stays. The older shape measures 15 points, about 5.3 mm. The
  // tiny height shows that one long side is enough for a photo.
  const placed = (mm: number) =>
    drawing('red.png').replace('<a:blip', `<wp><extent cx="${mm * 36_000}" cy="9"/></wp><a:blip`);
  const older =
    '<w:r><w:pict><v:shape style="width:15pt;height:15pt"><v:imagedata r:id="blue.tif"/></v:shape></w:pict></w:r>';
  const { images } = await read(paragraph('A', placed(6.9) + older + placed(7.1)));
  expect(images).toHaveLength(1);
});
