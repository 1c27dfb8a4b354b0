/*
 * Runs process exports through `createProcessExport` with a fake desktop and gate, then reads the
 * written files back and checks what a person would find in them. `start` builds the rig for a
 * test: `ask` returns the bare reply, and `exported` throws on a failure and adds the bytes of the
 * file. `offline` and `meanwhile` are shared with the fake downloads and read at each one, so a
 * test may change them after `start`, but before it asks for the export.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { getDocument } from 'pdfjs-dist/legacy/build/pdf.mjs';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { startExportRoom } from '../../../../test/support/export-room.ts';
import {
  elementsIn,
  HOSTILE,
  hasRedPixel,
  picturesInHtml,
  readMarkdown,
  readPdf,
  readWord,
} from '../../../../test/support/exported-files.ts';
import { fakeDesktop } from '../../../../test/support/fake-desktop.ts';
import { fakeGate } from '../../../../test/support/fake-gate.ts';
import { addProcessRequests, noteStep, sopStep, writeProcess } from '../../../../test/support/process-room.ts';
import { pngPicture } from '../../../../test/support/sop-package.ts';
import { codedError } from '../../../shared/errors.ts';
import { type ExportFormat, FORMATS } from '../../../shared/export.ts';
import { fieldsOf, type PlainRecord } from '../../../shared/plain.ts';
import { DISK_FULL } from '../../kit/disk-sentences.ts';
import { createProcessExport } from './process-export.ts';

/**
 * The title is what the process itself remembers. The sheet prefers the title in the library and
 * falls back on this one when the SOP is gone.
 */
const stepOf = (lineage_id: string, title = 'Old title') => sopStep({ lineage_id, title, version: '1.0' });

async function start(options?: Parameters<typeof startExportRoom>[0]) {
  const { room, exports, ...rig } = await startExportRoom(options);
  const offline = new Set<string>();
  // An object, not a plain function, so that a test can replace `onDownload` after the export has
  // been built.
  const meanwhile = { onDownload: async (_file: string) => {} };
  const { exportProcess } = createProcessExport({
    exports,
    library: room.library,
    root: () => room.root,
    guardedHandle: fakeGate().guardedHandle,
    desktop: fakeDesktop().desktop,
    findProcess: addProcessRequests(room).findProcess,
    documents: {
      async hydratePathIfPlaceholder(file) {
        // Awaited before the answer, so whatever a test changes here is done before the export
        // goes on to read the package.
        await meanwhile.onDownload(path.basename(file));
        return offline.has(path.basename(file))
          ? { ok: false, error: 'No connection.' }
          : { ok: true, hydrated: false };
      },
    },
  });
  // Writes the process anew on each call. `format` is a plain string so that a test can also ask
  // for one that does not exist.
  const ask = (format: string, fields: PlainRecord, choice: PlainRecord = {}) =>
    exportProcess({ ...writeProcess(room.root, 'week', fields), format, ...choice }, rig.window);

  async function exported(format: ExportFormat, fields: PlainRecord, choice?: PlainRecord) {
    const reply = await ask(format, fields, choice);
    if (!reply.ok) throw new Error(reply.error);
    return { ...reply, bytes: readFileSync(reply.path) };
  }
  return { ...rig, room, offline, meanwhile, ask, exported };
}

/** The form's fields with their values, and every piece of text that lies outside the margins. */
async function inspectPdf(bytes: Uint8Array) {
  // `getDocument` may take over the array it is given. The copy keeps `bytes` usable for the
  // caller, who often reads it again.
  const loading = getDocument({ data: new Uint8Array(bytes), verbosity: 0 });
  const pdf = await loading.promise;
  const found = { fields: {} as PlainRecord, outside: [] as string[] };
  for (let number = 1; number <= pdf.numPages; number++) {
    const page = await pdf.getPage(number);
    for (const { fieldName, fieldValue } of await page.getAnnotations()) found.fields[fieldName] = fieldValue;
    for (const item of (await page.getTextContent()).items) {
      // `transform[4]` and `transform[5]` are the x and the baseline y, counted from the lower
      // left corner. A text is outside when its baseline is under 54 or its right end is past 559;
      // the left and upper edges are not looked at.
      if ('str' in item && (item.transform[5] < 54 || item.transform[4] + item.width > 559))
        found.outside.push(item.str);
    }
  }
  // Only after the last page has been read, since the pages belong to this document.
  await loading.destroy();
  return found;
}

test('the PDF sheet has a box and three fields for every step that is not gone', async () => {
  const { add, exported } = await start();
  const steps = [stepOf(await add({ title: 'Vat', version: '1.2' })), stepOf('gone'), { type: 'quiz' }];
  const { bytes, path: file } = await exported('pdf', { title: 'First week', steps }, { forWhom: ' Zoë ' });

  // The file name keeps less than the sheet does: "Zoë" becomes "zo" here, while the field below
  // still holds the whole name without its outer spaces.
  expect(path.basename(file)).toBe('first_week_zo.pdf');
  // Field names carry the index of the row, counted from 0. The removed step takes index 1 but
  // gets no fields, so the names go from 0 to 2. The step of an unknown type is still signed for.
  const ofRow = (at: number) => ({
    [`done_${at}`]: 'Off',
    [`doneby_${at}`]: '',
    [`date_${at}`]: '',
    [`initials_${at}`]: '',
  });
  expect((await inspectPdf(bytes)).fields).toEqual({
    for: 'Zoë',
    ...ofRow(0),
    ...ofRow(2),
    signature: '',
    completed: '',
  });
  const [text] = (await readPdf(bytes)).pages;
  for (const words of ['Version 1.2', 'Old title (removed)', 'This step needs a newer version of Ostrel.']) {
    expect(text).toContain(words);
  }
});

test('the signature stands on the page of the last step', async () => {
  const { exported } = await start();
  const steps = [1, 2, 3, 4, 5].map((at) => noteStep(`Task ${at}`, 'One line.'));
  const { pages } = await readPdf((await exported('pdf', { title: 'Shift', steps })).bytes);
  expect(pages.findIndex((text) => text.includes('SIGNATURE'))).toBe(
    pages.findIndex((text) => text.includes('Task 5')),
  );
});

test('a PDF loses no letter of any length or language, and keeps them all on its pages', async () => {
  const { exported, preferences } = await start();
  preferences.documentBranding = { processBannerText: '社外秘 → Süd' };
  // 160 letters without a space: the word is wider than a line, so it has to break between
  // letters.
  const [title, removed] = ['Quy trình đào tạo 新人研修 '.repeat(6).trim(), 'W'.repeat(160)];
  // The number at the start makes each line different, so a line that is lost, doubled or out of
  // order breaks the comparison.
  const body = Array.from({ length: 70 }, (_, at) => `${at}番${'手をよく洗ってから入室する。'.repeat(4)}`).join('\n');
  const steps = [noteStep('█████ 한국어', body), stepOf('gone', removed)];
  const fields = { title, author: 'x'.repeat(120), intro: { heading: '', body }, steps };
  const { bytes } = await exported('pdf', fields, { mode: 'package', forWhom: 'Nguyễn' });

  // Lines wrap at places the test cannot know, so white space is taken out on both sides before
  // comparing.
  const tight = (text: string) => text.replace(/\s/g, '');
  const text = tight((await readPdf(bytes)).pages.join(''));
  for (const words of [title, removed, 'For: Nguyễn', '社外秘 → Süd', '█████ 한국어'])
    expect(text).toContain(tight(words));
  // In the summary, on the card and on the note's own pages.
  expect(text.split(tight(body))).toHaveLength(4);
  // In a package the name is printed as text, "For: Nguyễn", and there is no `for` field. The
  // sheet alone has that field, as the first test shows.
  const { fields: form, outside } = await inspectPdf(bytes);
  expect([outside, 'for' in form]).toEqual([[], false]);
});

/**
 * The second line would become a heading in Markdown if its "#" were not escaped.
 */
const TYPED = `${HOSTILE}\n# second line`;
const HOSTILE_PROCESS = {
  title: HOSTILE,
  author: HOSTILE,
  intro: { heading: HOSTILE, body: TYPED },
  steps: [noteStep(HOSTILE, TYPED)],
};

test('what was typed stays text, with its line breaks', async () => {
  const { exported } = await start();
  const made = async (format: ExportFormat) =>
    (await exported(format, HOSTILE_PROCESS, { mode: 'package', forWhom: HOSTILE })).bytes;

  const { paragraphs } = await readWord(await made('docx'));
  expect(paragraphs.filter((text) => text.includes(HOSTILE))).toHaveLength(9);
  // The intro has this body once; the step's body appears twice, in its row of the sheet and in
  // its own section. Equality also proves that the line break survived.
  expect(paragraphs.filter((text) => text === TYPED)).toHaveLength(3);

  const elements = readMarkdown(String(await made('md')));
  // Images and links are let through with the headings, so one that came out of the typed text
  // would show up as an extra entry.
  const headings = elements
    .filter(({ tagName }) => /^(h\d|img|a)$/.test(tagName))
    .map(({ textContent }) => textContent);
  expect(headings).toEqual([HOSTILE, 'Checklist', `1. ${HOSTILE}`]);

  const rows = elements.filter(({ tagName }) => tagName === 'li');
  // One break follows the title, one lies inside the two-line body, and one comes before the
  // fields to fill in. A body that broke out of its item would change the count or the number of
  // rows.
  expect(rows.map((row) => elementsIn(row, 'br').length)).toEqual([3]);

  const html = String(await made('html'));
  // `match` gives null when it finds nothing. A typed closing style tag that got through would
  // raise the count above 2.
  expect([html.match(/<img|<!--|"q"/g), html.match(/<\/style>/g)?.length]).toEqual([null, 2]);
  expect(html.match(/&lt;img src=x/g)).toHaveLength(10);
});

test('a package holds each SOP as its own export would: cropped, once per step, with fonts and ids that do not clash', async () => {
  const { add, exported } = await start();
  const red = { input: pngPicture(40, 40, [255, 0, 0]), left: 0, top: 0 };
  const picture = await sharp(pngPicture(640, 360)).composite([red]).png().toBuffer();
  // The lower right quarter, which begins at 320 by 180 pixels. The red square ends at 40 by 40,
  // so a red pixel in an export means that the picture was not cropped.
  const crop_hint = { x: 0.5, y: 0.5, width: 0.5, height: 0.5 };
  const id = await add({
    title: 'Vat',
    steps: [{ instruction: 'Drain.', image_caption: 'swordfish', picture, crop_hint }],
  });
  // The same SOP comes first and third, which is where ids and picture names would collide.
  const made = (format: ExportFormat) =>
    exported(format, { steps: [stepOf(id), noteStep('Rules'), stepOf(id)] }, { mode: 'package' });
  const [word, html, markdown] = [
    await readWord((await made('docx')).bytes),
    String((await made('html')).bytes),
    await made('md'),
  ];

  const folder = markdown.imagesFolder ?? '';
  // The prefix is the number of the step in the process, so the two copies of one picture get
  // different names. The note has number 2: it has no picture and is not counted as an SOP.
  expect([readdirSync(folder), markdown.sopCount]).toEqual([['01-step-01.png', '03-step-01.png'], 2]);
  expect(picturesInHtml(html)).toHaveLength(2);
  const beside = readdirSync(folder).map((name) => readFileSync(path.join(folder, name)));
  for (const one of [...word.pictures, ...picturesInHtml(html), ...beside]) expect(await hasRedPixel(one)).toBe(false);
  // The caption must not turn up in any of the three formats; for Word, every entry of the file is
  // searched.
  expect([html, markdown.bytes, ...word.entries.values()].join()).not.toContain('swordfish');

  // Drawings in a Word file need different ids. If they started over for the second copy of the
  // SOP, the set would hold fewer than 7. The three checkboxes match the three rows.
  const ids = elementsIn(word.body, 'wp:docPr').map((described) => described.getAttribute('id'));
  expect([new Set(ids).size, elementsIn(word.body, 'w14:checkbox').length]).toEqual([7, 3]);
  expect(html.match(/@font-face/g)).toHaveLength(2);
});

test('a package tells which step it is at, and called off there it leaves nothing', async () => {
  const { add, ask, cancel, window, out } = await start();
  const steps: PlainRecord[] = [noteStep('Lunch', 'At noon.')];
  for (const stem of ['vat', 'log', 'end']) steps.push(stepOf(await add({ steps: [{ picture: pngPicture() }] }, stem)));
  const told: unknown[] = [];
  // Listens in on what the window is told, and calls the export off from within, while the third
  // step is being prepared.
  window.page.send = (_, payload) => {
    const { member } = fieldsOf(payload);
    told.push(member);
    if (fieldsOf(member).at === 3) void cancel('process');
  };
  expect(await ask('docx', { steps }, { mode: 'package' })).toEqual({ ok: false, canceled: true });
  // The note is step 1 and reports nothing, so the first message is for 2 of 4. Step 4 is never
  // reached, and the folder stays empty.
  expect([told, readdirSync(out)]).toEqual([[2, 3].map((at) => ({ at, of: 4 })), []]);
});

test('an SOP whose download fails is said to be on its way, not withdrawn', async () => {
  const { add, offline, exported } = await start();
  const steps = [stepOf(await add({ title: 'Vat' }, 'vat')), stepOf('gone')];
  offline.add('vat.ostrel');
  const { bytes, sopCount } = await exported('docx', { steps }, { mode: 'package' });
  // The last four paragraphs are the two absent members, each a title and a sentence. "Vat" is
  // still known to the library, while the withdrawn one goes by the title in the process. Neither
  // counts as an SOP.
  expect([sopCount, ...(await readWord(bytes)).paragraphs.slice(-4)]).toEqual([
    0,
    '1. Vat',
    expect.stringContaining('is still downloading'),
    '2. Old title',
    expect.stringContaining('is no longer available'),
  ]);
});

test('the sheet names the version that follows it, also when that came during the export', async () => {
  const { add, exported, meanwhile } = await start();
  const ids = [await add({ title: 'Vat' }, 'vat'), await add({ title: 'Log' }, 'log')];
  // While the first SOP is fetched, the second gets a new version. By then the sheet has been
  // drawn up with 1.0 for it.
  meanwhile.onDownload = async (file) => {
    if (file === 'vat.ostrel') await add({ id: ids[1], title: 'Log', version: '1.1' }, 'log');
  };
  const { bytes } = await exported('docx', { steps: ids.map((id) => stepOf(id)) }, { mode: 'package' });
  const { paragraphs } = await readWord(bytes);
  // The first two come from the rows of the sheet and the last two from the SOPs behind it, and
  // they must agree in pairs.
  expect(paragraphs.filter((text) => /version 1|v1/i.test(text))).toEqual([
    'Version 1.0',
    'Version 1.1',
    ...['v1.0', 'v1.1'].map((version) => expect.stringContaining(version)),
  ]);
});

test.each(FORMATS)('a failed %s export leaves the sheet that was filled in', async (format) => {
  const { room, out, seen, add, ask } = await start({ translate: () => Promise.reject(new Error('No model.')) });
  const fields = { steps: [stepOf(await add({}))] };
  const file = path.join(out, `week.${format}`);
  // Has the name that the export will choose, so a successful export would replace it.
  writeFileSync(file, 'signed');
  const choice = { openFolder: true };

  const untranslated = await ask(format, fields, { ...choice, mode: 'package', lang: 'de' });
  // Set after the first request, so only the second one meets the full disk. Opening a file to
  // read still works.
  room.set.onFileCall = ({ name, writes }) =>
    name === 'open' && writes ? Promise.reject(codedError('ENOSPC', 'full')) : undefined;
  // The sheet alone loads no SOP and so needs no translation, which lets this request get as far
  // as the disk.
  const unwritten = await ask(format, fields, choice);
  expect([untranslated, unwritten]).toEqual(
    ['No model.', DISK_FULL].map((why) => ({ ok: false, error: expect.stringContaining(why) })),
  );
  // Nothing half written lies beside the old file, and the folder is not opened although that was
  // asked for.
  expect([readdirSync(out), readFileSync(file, 'utf8'), seen.revealed]).toEqual([[`week.${format}`], 'signed', []]);
});

test('an unknown format and a dismissed dialog write nothing', async () => {
  const { out, seen, ask } = await start();
  // The format is checked before the process is looked up, so the empty process plays no part.
  expect(await ask('rtf', {})).toEqual({ ok: false, error: 'Choose a format (Word, PDF, web page or Markdown).' });
  seen.dismiss = true;
  expect([await ask('md', {}), readdirSync(out)]).toEqual([{ ok: false, canceled: true }, []]);
});
