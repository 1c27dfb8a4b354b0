/*
 * Builds small PDF files in memory, has `extractPdfWithImages` read them, and compares the text,
 * the picture markers and the counts with what a person would read off the page. Many pages are
 * written as raw drawing operators with coordinates in points from the lower left corner, so a
 * larger y stands higher and the order of drawing can differ from the order of reading. The last
 * two tests leave the PDF out and hand pixels straight to `encodePicture`. Each test makes its own
 * input, and none depends on another.
 */
import { deflateSync } from 'node:zlib';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { makePdf, plainPixels } from '../../../../../test/support/office-files.ts';
import { colorAt } from '../../../../../test/support/pictures.ts';
import { mediaTypeOf } from '../../../pictures/picture-type.ts';
import { encodePicture } from './encode-picture.ts';
import { extractPdfWithImages } from './extract-pdf.ts';

test('each line of a page is one, followed by the pictures below it; a scan in black and white is one too', async () => {
  // Ten pixels need two bytes a row, of which the last six bits are filling. Row 0 is ff 00, so
  // pixels 0 to 7 are white and 8 and 9 black; row 1 is 00 40, where only pixel 9 is white.
  const scan = { width: 10, height: 2, bilevel: true, pixels: Uint8Array.of(0xff, 0x00, 0x00, 0x40) };
  const pages = [
    { lines: ['Open  the', 'valve'], pictures: [plainPixels(4, 3, [200, 0, 0])] },
    {},
    { pictures: [scan] },
  ];
  const { text, images } = await extractPdfWithImages(makePdf(pages));

  // A marker has a line break on either side and the join adds one more, hence the blank lines.
  // The empty second page adds nothing.
  expect(text).toBe('Open the\nvalve\n\n[SCREENSHOT 1]\n\n\n[SCREENSHOT 2]\n');
  const [photo = '', scanned = ''] = images.map(({ imageBytes }) => imageBytes);
  expect(await colorAt(photo, 3, 2)).toEqual([200, 0, 0]);
  const greyAt = async (x: number, y: number) => (await colorAt(scanned, x, y))[0];
  expect([await greyAt(7, 0), await greyAt(8, 0), await greyAt(8, 1), await greyAt(9, 1)]).toEqual([255, 0, 0, 255]);
});

test('a word that changes its font stays whole, and lines and raised figures stay apart', async () => {
  const at = (x: number, y: number, text: string) => `BT /F 10 Tf 1 0 0 1 ${x} ${y} Tm (${text}) Tj ET`;
  // Helvetica draws "numbe" 29.4 points wide.
  const drawn = [at(50, 700, 'numbe'), at(79.5, 700, 'r'), at(86, 700, '10'), at(97.2, 704, '2'), at(50, 688, 'next')];
  const { text } = await extractPdfWithImages(makePdf([{ packed: deflateSync(drawn.join(' ')) }]));
  expect(text).toBe('number 10 2\nnext');
});

/** Texts as [left, baseline from below, text, size], in the order in which the page draws them. */
const drawn = (texts: [number, number, string, number?][], more = '') =>
  deflateSync(texts.map(([x, y, text, size = 10]) => `BT /F ${size} Tf ${x} ${y} Td (${text}) Tj ET`).join(' ') + more);

test('a line that breaks before a figure goes on, on every page, and small letters under a title are a line', async () => {
  // The second row begins like a step of its own, '49. Then wait.', but is set 14 points further
  // in and 12 below. It has to be read on from the row above.
  const item = (y: number, number: number, figure: string): [number, number, string][] => [
    [40, y, `${number}. Turn the wheel until the gauge of the boiler shows`],
    [54, y - 12, `${figure}. Then wait.`],
  ];
  // 'Daily.' lies only 15 points below a title of size 28, so a tolerance taken from the title's
  // size could draw both into one line.
  const first = drawn([[40, 760, 'Press', 28], [40, 745, 'Daily.'], ...item(700, 1, '49'), ...item(670, 2, '13')]);
  // The second page holds a single step, so nothing else on that page shows how its lines break.
  const { text } = await extractPdfWithImages(makePdf([{ packed: first }, { packed: drawn(item(700, 3, '20')) }]));
  const read = (number: number, figure: number) =>
    `${number}. Turn the wheel until the gauge of the boiler shows ${figure}. Then wait.`;
  expect(text.split('\n')).toEqual(['## Press', 'Daily.', read(1, 49), read(2, 13), read(3, 20)]);
});

test('steps and texts side by side have each its own photo, also on the next page', async () => {
  const photo = (x: number, y: number, name: string) => ` q 200 0 0 100 ${x} ${y} cm /${name} Do Q`;
  const [left, right] = [40, 300];
  // Each photo is 100 points high and starts 10 below the baseline of its text: the one at 630
  // reaches up to 730, under '1. Open it' at 740. Steps 3 and 4 stand at the foot of the page and
  // have no photo there.
  const first = drawn(
    [
      ...([
        [left, 780, 'Tanks 1 and 2'],
        [left, 740, '1. Open it'],
        [right, 740, '2. Rinse it'],
        [left, 600, 'Close it'],
        [right, 600, 'Wipe it'],
        [left, 40, '3. Lock it'],
        [right, 40, '4. Go'],
      ] as [number, number, string][]),
    ],
    photo(left, 630, 'P4') + photo(right, 630, 'P5') + photo(left, 490, 'P4') + photo(right, 490, 'P5'),
  );
  // These two photos belong to steps 3 and 4 of the page before. The page number below them must
  // not show up in the text.
  const second = drawn([[left, 600, 'Page 2 of 2']], photo(left, 700, 'P4') + photo(right, 700, 'P5'));
  const pictures = [plainPixels(4, 2, [200, 0, 0]), plainPixels(3, 1, [0, 0, 200])];
  const { text } = await extractPdfWithImages(makePdf([first, second].map((packed) => ({ packed, pictures }))));
  const steps = ['1. Open it', '2. Rinse it', 'Close it', 'Wipe it', '3. Lock it', '4. Go'];
  // Pairs every step with the marker after it, so '3. Lock it' expects number 5 although that
  // photo is drawn on the next page.
  const shown = steps.flatMap((step, at) => [step, `[SCREENSHOT ${at + 1}]`]);
  expect(text.split('\n').filter(Boolean)).toEqual(['Tanks 1 and 2', ...shown]);
});

/** As an engine module puts a trace together again. */
function replay(trace = '') {
  const { pages }: { pages: { t: string[]; o?: { p?: 1; e?: { n: number } }[] }[] } = JSON.parse(trace);
  // Lives outside the loop because markers are numbered through the whole document, not per entry.
  let count = 0;
  // An entry gives at most one line of text, since all white space in it shrinks to single blanks.
  // For the result to equal a text of many lines, the trace needs an entry for each line, not one
  // for each sheet.
  const lines = pages.flatMap(({ t, o = [] }) => [
    ...[t.join(' ').replace(/\s+/g, ' ').trim()].filter(Boolean),
    ...o.flatMap(({ p, e }) => (p && (e?.n ?? 0) > 0 ? `\n[SCREENSHOT ${++count}]\n` : [])),
  ]);
  return lines.join('\n');
}

test('a document comes in as it was written, whatever its pages draw first', async () => {
  const photo = (at: number) => ` q 200 0 0 100 300 ${at} cm /P4 Do Q`;
  // Stands on all three pages with only the page number changing, and is expected nowhere in the
  // text.
  const head = (page: number): [number, number, string][] => [
    [40, 800, 'Works SOP-7'],
    [40, 30, `Page ${page} of 3`],
  ];
  // Two pictures painted at the same place on every page. They get no marker, which is why only
  // the two photos are counted at the end.
  const sign = ' q 12 0 0 12 40 400 cm /P4 Do Q q 90 0 0 30 480 790 cm /P5 Do Q';
  // A table with columns at 40, 80 and 300. 'it' at 698 continues the middle cell of row 1, and
  // the small raised 1 after 'Oil it' calls the note at the foot, which is read in brackets at
  // that spot. The warning is drawn last but stands between the rows, and has to be read there.
  const first = drawn(
    [
      ...([...head(1), [40, 760, 'Press care', 18], [40, 730, 'No.'], [80, 730, 'What to do']] as [
        number,
        number,
        string,
      ][]),
      ...([
        [40, 710, '1'],
        [80, 710, 'Lift the lid with both hands and hold'],
        [80, 698, 'it'],
        [300, 710, 'It clicks'],
      ] as [number, number, string][]),
      ...([
        [40, 560, '2'],
        [80, 560, 'Oil it'],
        [101, 564, '1', 6],
        [300, 560, 'It shines'],
      ] as [number, number, string][]),
      ...([
        [40, 60, '1Never the belt.', 8],
        [40, 640, 'WARNING: It is heavy, and whoever stands below'],
        [40, 628, 'it goes away.'],
      ] as [number, number, string][]),
    ],
    photo(580) + sign,
  );
  // Left and right share the heights 740 and 700, as cells of a table would, yet each column is
  // read downwards before the next.
  const second = drawn(
    [...head(2), [40, 740, 'Left one'], [40, 700, 'Left two'], [300, 740, 'Right one'], [300, 700, 'Right two']],
    photo(600) + sign,
  );
  // Drawn out of order on one baseline; sorted by x, 40, 60 and 84, the words give 'The end is
  // near'.
  const third = drawn([...head(3), [40, 740, 'The'], [84, 740, 'is near'], [60, 740, 'end']], sign);
  const pictures = [plainPixels(4, 2, [200, 0, 0]), plainPixels(3, 1, [0, 0, 200])];
  const file = makePdf([first, second, third].map((packed) => ({ packed, pictures })));
  const { text, images, trace } = await extractPdfWithImages(file, true);
  expect(text.split('\n').filter(Boolean)).toEqual([
    '## Press care',
    'No. | What to do',
    '1 | Lift the lid with both hands and hold it | It clicks',
    'WARNING: It is heavy, and whoever stands below it goes away.',
    '[SCREENSHOT 1]',
    '2 | Oil it (Never the belt.) | It shines',
    'Left one',
    'Left two',
    'Right one',
    'Right two',
    '[SCREENSHOT 2]',
    'The end is near',
  ]);
  expect(images).toHaveLength(2);
  expect(replay(trace)).toBe(text);
});

test('what somebody typed into a form or onto the page is there, next to what it belongs to', async () => {
  // The default place is beside 'Pressure:'. The hidden field (flag 2) and the password field
  // (8192) share it, so either would show up in the first line if it were read.
  const field = (entries: string, flags = 4) =>
    `/Subtype/Widget/F ${flags}/T(x)/Rect[90 780 200 792]/DA(/F 10 Tf)${entries}`;
  // The choice field stores 'b' but shows 'Right', and the shown word is what counts. Text typed
  // onto the page becomes a line of its own, while the closed comment is left out.
  const annotations = [
    field('/FT/Tx/V(4 bar)'),
    field('/FT/Tx/V(unseen)', 2),
    field('/FT/Tx/Ff 8192/V(password)'),
    field('/FT/Ch/V(b)/Opt[[(a)(Left)][(b)(Right)]]').replace('780 200 792', '766 200 778'),
    '/Subtype/FreeText/F 4/Rect[40 100 200 120]/DA(/F 10 Tf)/Contents(Ask Ines first.)',
    '/Subtype/Text/F 4/Rect[40 100 60 120]/Contents(a closed comment)',
  ];
  const { text } = await extractPdfWithImages(makePdf([{ lines: ['Pressure:', 'Valve:', 'Done'], annotations }]));
  expect(text).toBe('Pressure: 4 bar\nValve: Right\nDone\nAsk Ines first.');
});

test('the stamp of a signature is read beside the line that asks for it', async () => {
  // The stamp is no part of `lines`; its text has to join the first of them instead of coming
  // after 'Done'.
  const { text } = await extractPdfWithImages(makePdf([{ lines: ['Approved by:', 'Done'], stamp: 'Ines, 1 May' }]));
  expect(text).toBe('Approved by: Ines, 1 May\nDone');
});

test('a page that was scanned as a stencil is a picture, a small stencil is none, and a giant is told of', async () => {
  const stencil = (width: number, height: number) => {
    // 0x0f makes four pixels of 0 and then four of 1 in every byte. In the picture that comes out,
    // x = 1 is black and x = 5 white.
    const pixels = Buffer.alloc(Math.ceil(width / 8) * height, 0x0f);
    return { width, height, pixels, stencil: true, bilevel: true };
  };
  // 8000 × 6000 is 48 million pixels, over the limit of 40 million, though neither side is too
  // long by itself.
  const giant = { ...stencil(8000, 6000), stencil: false };
  const { images, imagesUnshown } = await extractPdfWithImages(
    makePdf([{ pictures: [stencil(400, 400), stencil(16, 16), giant] }]),
  );
  // The stencil of 16 × 16 is in neither number: it is not imported, and nobody is told of it.
  expect([images.length, imagesUnshown]).toEqual([1, 1]);
  const png = images[0]?.imageBytes ?? '';
  expect([(await colorAt(png, 1, 1))[0], (await colorAt(png, 5, 1))[0]]).toEqual([0, 255]);
});

test('past the cap the text is still read', async () => {
  const photos = Array.from({ length: 100 }, (_, at) => plainPixels(2, 2, [at, 0, 0]));
  const pages = photos.map((photo, at) => ({ lines: [`Page ${at + 1}`], pictures: [photo] }));
  const { text, images, imagesSkipped } = await extractPdfWithImages(makePdf(pages));
  // Twenty photos are missing but `imagesSkipped` is 1, so the number tells that pictures were
  // left out, not how many. 'Page 100' is body text here and stays.
  expect([images.length, imagesSkipped, text.endsWith('Page 99\nPage 100')]).toEqual([80, 1, true]);
});

test('a photo becomes a JPEG, and a screenshot stays as sharp as it is', async () => {
  // Three bytes a pixel and no stated kind, so `encodePicture` takes both pictures for RGB. They
  // have the same size, and only the pixels decide between JPEG and PNG.
  const noise = Uint8Array.from({ length: 400 * 300 * 3 }, (_, at) => ((at * 7919) % 251) ^ (at >> 3));
  const photo = await encodePicture({ width: 400, height: 300, data: noise });
  const screen = await encodePicture({ width: 400, height: 300, data: new Uint8Array(noise.length) });
  expect([photo, screen].map((bytes) => bytes && mediaTypeOf(bytes))).toEqual(['image/jpeg', 'image/png']);
});

// The longer side over 2200, rounded up, is the step of the thinning: 4400 gives 2, but 4401 gives
// 3 and so 1467 × 3. The nulls are a side over 20,000, kind 3 with one byte a pixel where it needs
// four, and a kind that does not exist.
test.each([
  [{ width: 4400, height: 10 }, [2200, 5]],
  [{ width: 4401, height: 10 }, [1467, 3]],
  [{ width: 2200, height: 10 }, [2200, 10]],
  [{ width: 20_001, height: 10 }, null],
  [{ width: 1000, height: 100, kind: 3 }, null],
  [{ width: 10, height: 10, kind: 7 }, null],
])('the picture %o becomes a PNG of %o', async (picture, size) => {
  // One byte a pixel, which is read as grey where no kind is stated.
  const png = await encodePicture({ ...picture, data: new Uint8Array(picture.width * picture.height) });
  const made = png && (await sharp(png).metadata());
  expect(made && [made.width, made.height]).toEqual(size);
});
