/*
 * Turns small stored documents into Word files, opens them again and compares what is inside: the
 * texts of paragraphs and banners, or single elements of the XML. All cases go through wordOf,
 * which runs toExportSop and sopWord one after the other, so they check the path from stored data
 * to finished bytes and not the single builders. A time zone set by one test is undone after it.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { elementsIn, HOSTILE, readWord } from '../../../../test/support/exported-files.ts';
import { pngPicture } from '../../../../test/support/sop-package.ts';
import { type ExportTemplate, TEMPLATES } from '../../../shared/export.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { type Branding, readBranding } from '../branding.ts';
import { type SopContents, toExportSop } from '../export-sop.ts';
import { sopWord } from './sop-word.ts';

/**
 * Word stores picture sizes in EMU, 914400 to the inch; at 96 pixels to the inch that makes 9525.
 */
const EMU_PER_PIXEL = 9525;

/**
 * The extra values go into both the contents and the branding, so one object can set a language
 * and a logo. The one picture, 160 by 90, is the only photo a document here can have.
 */
async function wordOf(doc: StoredManifest, more: Partial<SopContents & Branding> & { template?: ExportTemplate } = {}) {
  const contents = { lang: 'en', translatedFrom: null, hints: true, includeChangelog: true, ...more };
  const sop = toExportSop(doc, [pngPicture(160, 90)], contents);
  return readWord(
    await sopWord(sop, { ...(await readBranding({}, Promise.reject)), ...more }, more.template ?? 'standard'),
  );
}

afterEach(() => vi.unstubAllEnvs());

test.each(TEMPLATES)('in the %s template every text stays text, with its breaks', async (template) => {
  const shown = `${HOSTILE}\ncd /srv\trm`;
  // XML cannot hold these two control characters, so they have to be gone from the file while the
  // line break and the tab stay.
  const text = `${shown}\0\x1b`;
  const steps = [
    { heading: text, instruction: text, notes: text },
    { is_section_header: true, instruction: text },
  ];
  const doc = { title: text, author: text, overview: text, steps, warnings: [text], changelog: [{ change: text }] };
  const { paragraphs, banners } = await wordOf(doc, { template, sopBannerText: '<b>Plant</b> & "4"\uffff' });
  expect(paragraphs).toEqual([
    shown,
    shown,
    shown,
    'Procedure',
    `  ${shown}`,
    shown,
    shown,
    shown,
    'Warnings',
    `⚠ ${shown}`,
    'Change Log',
    `  — ${shown}`,
  ]);
  expect(banners).toEqual(['<b>Plant</b> & "4"']);
});

test('a translation has its own labels, badge and dates, and a bare day is that day in California too', async () => {
  // Read as midnight UTC, 1 May would still be 30 April in this zone, and the change of 1 January
  // would fall in the year before.
  vi.stubEnv('TZ', 'America/Los_Angeles');
  const doc = {
    title: 'T',
    created_at: '2024-05-01',
    steps: [{ step_number: 7, notes: 'Tip' }],
    changelog: [{ version: '2', date: '2024-01-01', description: 'Old' }],
  };
  // Steps are numbered anew, so the stored 7 comes out as Schritt 1, and without hints the note is
  // missing.
  const { paragraphs, banners } = await wordOf(doc, { lang: 'de', translatedFrom: 'fr', hints: false });
  expect([...banners, ...paragraphs]).toEqual([
    'ILLUSTRIERTE ANLEITUNG · ÜBERSETZT',
    'T',
    '1. Mai 2024',
    'Maschinell übersetzt aus dem French',
    'Verfahren',
    '  Schritt 1',
    'Änderungsprotokoll',
    'v2  ·  1. Januar 2024  — Old',
  ]);
});

test('an Arabic instruction runs from the right, also with a Latin word in it', async () => {
  const { body } = await wordOf({ steps: [{ instruction: '4 اضغط Start وانتظر', notes: 'Press ابدأ' }] });
  // The mark sits in the paragraph's properties, so its grandparent is the paragraph. The leading
  // 4 is no letter and does not decide the direction; the note begins with a Latin letter and gets
  // no mark.
  expect(elementsIn(body, 'w:bidi').map((mark) => mark.parentNode?.parentNode?.textContent)).toEqual([
    '4 اضغط Start وانتظر',
  ]);
});

test('quadrant cards pair up between sections on Letter paper, and no two pictures share an id', async () => {
  const steps = [{}, {}, {}, { is_section_header: true, instruction: 'Then' }, {}];
  const { body, headers, entries } = await wordOf(
    { steps },
    { template: 'quadrant', lang: 'ja', logo: pngPicture(100, 100) },
  );
  const inParts = (tag: string) => [body, ...headers].flatMap((part) => elementsIn(part, tag));
  // The section heading ends a row early: three steps before it give a pair and a single card, and
  // the fourth starts a new table.
  expect(elementsIn(body, 'w:tbl').map((table) => table.textContent?.match(/\d/g)?.join())).toEqual(['1,2', '3', '4']);
  const sizes = inParts('wp:extent').map((extent) =>
    ['cx', 'cy'].map((side) => Number(extent.getAttribute(side)) / EMU_PER_PIXEL).join('×'),
  );
  // Discs, the photo and the logo. At a width of 282 the photo is 282 × 90 / 160 = 158.6 high,
  // rounded to 159.
  expect(new Set(sizes)).toEqual(new Set(['20×20', '282×159', '50×50']));
  // Four discs, one photo and one logo, counted over body and headers together; the section
  // heading has no disc.
  expect(new Set(inParts('wp:docPr').map((picture) => picture.getAttribute('id'))).size).toBe(6);
  // 8.5 inches of 1440 twips.
  expect(inParts('w:pgSz')[0]?.getAttribute('w:w')).toBe('12240');
  expect(String(entries.get('word/styles.xml'))).toContain('w:eastAsia="Noto Sans JP"');
});
