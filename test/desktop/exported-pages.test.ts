// Web pages and PDFs from the real browser, judged by readers that are not ours.

import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { chromium } from 'playwright-core';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { findBrowser } from '../../src/desktop/find-browser.ts';
import { PRINT_SCHEME } from '../../src/main/export/print-pdf.ts';
import { TEMPLATES } from '../../src/shared/export.ts';
import { LABELS } from '../../src/shared/labels.ts';
import { startExportRoom } from '../support/export-room.ts';
import { HOSTILE, hasRedPixel, picturesInHtml, readPdf, readWord } from '../support/exported-files.ts';
import { plainPicture } from '../support/pictures.ts';
import { type SopDraft, writeZip } from '../support/sop-package.ts';
import { type Rig, startRig } from './rig.ts';
import { openWindow } from './site.ts';

let rig: Rig;
beforeAll(async () => {
  rig = await startRig({ '/index.html': '' }, { schemes: [PRINT_SCHEME] });
  await openWindow(rig.desktop);
});
afterAll(() => rig.stop());

const start = () => startExportRoom({ printer: rig.desktop });
/**
 * Readers of PDFs break and space lines in their own way, so texts are compared without white
 * space.
 */
const squeezed = (text: string) => text.replace(/\s/g, '');

// Red marks what must stay hidden in pictures, and `SECRET` what must stay hidden in text. The
// exports are unpacked by independent readers and searched for both.
test('nothing that is hidden leaves, in any format', async () => {
  const SECRET = 'hunter2secret';
  const { room, exported } = await start();
  const blue = await plainPicture({ width: 320, height: 240, color: 'blue' });
  const square = await plainPicture({ width: 30, height: 30, color: 'red' });
  const withSquare = (left: number, top: number) => sharp(blue).composite([{ input: square, left, top }]);
  // The steps hide the red square by an edited file, a crop, embedded picture data and a crop hint
  // that lacks its height. The crop starts at 0.25 × 320 = 80, and the square covers 50 up to 80,
  // so it lies just outside. In the photo the square sits at the bottom left, so showing that
  // picture whole would fail the test.
  const steps = [
    { frame_path: 'frames/clear.png', edited_path: 'frames/blurred.png', image_caption: SECRET },
    { frame_path: 'frames/clear.png', crop_hint: { x: 0.25, y: 0, width: 0.5, height: 1 } },
    { frame_path: 'frames/clear.png', image_data: blue.toString('base64') },
    { frame_path: 'frames/photo.jpg', crop_hint: { x: 0, y: 0, width: 1, source: 'user' } },
  ];
  await writeZip(path.join(room.root, 'guide.ostrel'), {
    'frames/clear.png': await withSquare(50, 20).png().toBuffer(),
    'frames/blurred.png': blue,
    'frames/photo.jpg': await withSquare(20, 200)
      .withExif({ IFD0: { Copyright: SECRET } })
      .jpeg()
      .toBuffer(),
    'manifest.json': JSON.stringify({ id: 'guide', steps, provenance: { source_changelog_raw: SECRET } }),
  });
  // The package was written straight into the library's folder, so the index has to be read again
  // before "guide" can be exported.
  await room.library.index.refresh();

  const request = { slug: 'guide' };
  const [html, pdf, docx, md] = await Promise.all([
    exported('html', request),
    exported('pdf', request),
    exported('docx', request),
    exported('md', request),
  ]);
  const [printed, word] = [await readPdf(pdf.bytes), await readWord(docx.bytes)];
  const pictures = [picturesInHtml(String(html.bytes)), printed.pictures, word.pictures, md.beside];
  // An export without pictures would pass the search for red, so their number is checked first.
  for (const ofOneFormat of pictures) expect(ofOneFormat.length).toBeGreaterThanOrEqual(4);
  expect(await Promise.all(pictures.flat().map(hasRedPixel))).not.toContain(true);
  // Packed content hides its text from a search of the raw bytes, so the PDF's pages and the
  // entries of the Word file are searched as they read when unpacked.
  const everything = [html.bytes, pdf.bytes, md.bytes, ...printed.pages, ...word.entries.values(), ...pictures.flat()];
  expect(everything.filter((part) => part.includes(SECRET))).toEqual([]);
});

test('text stays text in the web page, with its breaks, and opening the file asks for nothing', async () => {
  const { add, exported, preferences, out } = await start();
  const logoPath = path.join(out, 'logo.png');
  writeFileSync(logoPath, await plainPicture());
  const picture = await plainPicture();
  // Puts the same text into each field that can be shown. That makes 13 places: title, author,
  // department, version, overview and warning, three in the changelog, one in the section header
  // and three in the step.
  const saying = (text: string): SopDraft => ({
    title: text,
    author: text,
    department: text,
    version: text,
    overview: text,
    warnings: [text],
    changelog: [{ version: text, date: text, change: text }],
    steps: [
      { is_section_header: true, instruction: text },
      { heading: text, instruction: text, notes: text, picture },
    ],
  });
  const hostile = `${HOSTILE}\nrm -r old`;
  const [plainId, hostileId] = [await add(saying('plain'), 'plain'), await add(saying(hostile))];

  const browser = await chromium.launch({ executablePath: findBrowser() ?? undefined });
  onTestFinished(() => browser.close());
  const page = await browser.newPage();
  const requests: string[] = [];
  // Opening the file is itself a navigation and does not count; whatever else the page asks for is
  // noted.
  page.on('request', (request) => request.isNavigationRequest() || requests.push(request.url()));
  async function opened(slug: string, template: string, sopBannerText: string) {
    // The branding must be set before the export, which builds the banner and logo into the file.
    preferences.documentBranding = { sopBannerText, logoPath };
    await page.goto(pathToFileURL((await exported('html', { slug, template })).path).href);
    const tags = await page.locator('*').evaluateAll((all) => all.map(({ tagName }) => tagName));
    return { tags, text: await page.locator('body').innerText() };
  }

  for (const template of TEMPLATES) {
    const plain = await opened(plainId, template, 'Banner');
    const { tags, text } = await opened(hostileId, template, '</div><i>Banner');
    // The same elements in the same order mean that no markup inside the text came to life.
    expect(tags).toEqual(plain.tags);
    // The replacement is given as a function because `$` has a special meaning in a replacement
    // string.
    expect(text).toBe(plain.text.replaceAll('plain', () => hostile).replace('Banner', '</div><i>Banner'));
    expect(text.split(hostile).length - 1).toBe(13);
  }
  expect(requests).toEqual([]);
});

test('the last page of a PDF holds more than the line about its maker', async () => {
  const { add, exported } = await start();
  // The step of 30 lines fills the first page so far that the last step moves to the second, where
  // it must stand together with the maker's line.
  const slug = await add({ steps: ['First', Array(30).fill('Line').join('\n'), 'Last'] });
  const { pages } = await readPdf((await exported('pdf', { slug })).bytes);
  expect([pages.length, pages[1]]).toEqual([2, expect.stringMatching(/Last.*Generated by/s)]);
});

test.each(TEMPLATES)('on a phone the %s page shows the whole of each instruction', async (template) => {
  const { add, exported } = await start();
  // Some 430 characters, which take many lines on a screen 390 wide, so a box of fixed height
  // would cut them.
  const instruction = 'Compare each result with the sheet. '.repeat(12);
  const slug = await add({ steps: [{ instruction, picture: await plainPicture() }, instruction] });
  const browser = await chromium.launch({ executablePath: findBrowser() ?? undefined });
  onTestFinished(() => browser.close());
  const page = await browser.newPage({ viewport: { width: 390, height: 800 } });
  await page.goto(pathToFileURL((await exported('html', { slug, template })).path).href);
  // An element counts as cut when its content is more than a pixel taller than its box and the
  // overflow is not visible. The spare pixel allows for rounding, and the class names tell which
  // element failed.
  const cut = await page
    .locator('body *')
    .evaluateAll((all) =>
      all
        .filter(
          (element) =>
            element.scrollHeight > element.clientHeight + 1 && getComputedStyle(element).overflowY !== 'visible',
        )
        .map(({ className }) => className),
    );
  expect(cut).toEqual([]);
  // A page wider than the viewport of 390 would have to be scrolled sideways.
  expect(await page.evaluate(() => document.documentElement.scrollWidth)).toBe(390);
});

test('a PDF gives every language and every command back letter for letter, from faces that it carries', async () => {
  const { add, exported } = await start();
  // One line for each language's labels, then arrows, block characters and Japanese, then the
  // hostile text without its emoji.
  const lines = [
    ...Object.values(LABELS).map(
      ({ illustrated_sop_badge, changelog_heading }) => `${illustrated_sop_badge} ${changelog_heading}`,
    ),
    'a -> b (X:) != 1x2 office ███ 保存をクリック',
    HOSTILE.replace('🧤', ''),
  ];
  const { bytes } = await exported('pdf', { slug: await add({ authoring_language: 'vi', steps: lines }) });
  const { pages, links } = await readPdf(bytes);
  const text = squeezed(pages.join(''));
  // Lists the lines that are missing, so a failure names them. The Vietnamese words are looked for
  // too, since the document's language is `vi`.
  expect([...lines, 'QUY TRÌNH MINH HỌA'].filter((line) => !text.includes(squeezed(line)))).toEqual([]);
  // Latin-1 turns each byte into one character, so the pattern can run over binary data. The
  // optional group skips the prefix, ending in a plus sign, that marks a subset of a font.
  const fonts = [...bytes.toString('latin1').matchAll(/\/FontName \/(?:\w+\+)?(\S+)/g)].map(([, name]) => name);
  // Weights are folded into their family, so "Inter-Bold" counts as "Inter". A name from no
  // expected family stays as it is and makes the sets differ.
  expect(new Set(fonts.map((name) => /^(Inter|NotoSans(SC|JP|KR))/.exec(name ?? '')?.[0] ?? name))).toEqual(
    new Set(['Inter', 'NotoSansSC', 'NotoSansJP', 'NotoSansKR']),
  );
  // Type 3 fonts draw their glyphs by procedures; finding none means the text is set in the faces
  // named above.
  expect([bytes.includes('/Type3'), links]).toEqual([false, []]);
});

test.each(['standard', 'two-column'])(
  'in a %s PDF no card is cut that fits a page, and a taller one loses no line',
  async (template) => {
    const { add, exported } = await start();
    // Gives "a0;", "a1;" and so on. The semicolon keeps "a1;" from being found inside "a10;".
    const card = (name: string, count: number) => Array.from({ length: count }, (_, line) => `${name}${line};`);
    const cards = [card('a', 20), card('b', 20), card('c', 20), card('d', 20), card('tall', 130)];
    const picture = await plainPicture({ width: 640, height: 360 });
    const slug = await add({ steps: cards.map((lines) => ({ instruction: lines.join('\n'), picture })) });
    const { pages, pictures } = await readPdf((await exported('pdf', { slug, template })).bytes);
    // The set of pages on which a card's lines first appear: more than one means that the card was
    // cut, and -1 stands for a line found on no page.
    const pagesOf = (lines: string[]) => new Set(lines.map((line) => pages.findIndex((page) => page.includes(line))));
    // The cards of 20 lines must stay whole; the one of 130 is taller than a page and has to be
    // divided.
    expect(cards.map((lines) => pagesOf(lines).size > 1)).toEqual([false, false, false, false, true]);
    expect([pagesOf(cards.flat()).has(-1), pictures.length]).toEqual([false, 5]);
  },
);

test('a print page that dies gives one sentence, and the next export works', async () => {
  const { windows, profiles } = rig.desktop;
  let lives = 0;
  // Closes the first page as soon as it has loaded, which is in the middle of the export, and
  // leaves later ones alone. `lives` counts the pages opened.
  const openPage: typeof windows.openPage = (rules) => {
    const page = windows.openPage(rules);
    if (lives++ === 0) page.on('loaded', () => page.close());
    return page;
  };
  const { add, ask } = await startExportRoom({ printer: { profiles, windows: { ...windows, openPage } } });
  const slug = await add({});
  // `ask` answers with the failure as a value, so the sentence for the user can be compared.
  expect(await ask('pdf', { slug })).toEqual({ ok: false, error: 'The PDF could not be made. Try again.' });
  expect(await ask('pdf', { slug })).toMatchObject({ ok: true });
});
