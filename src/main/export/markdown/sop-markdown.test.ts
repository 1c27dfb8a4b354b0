/*
 * Checks the Markdown of small documents in two ways. The property test puts one random text into
 * many fields at once, parses the result and compares both the order of the elements and their
 * texts, so a character that escaping missed shows as an extra element or a changed text. The
 * second test compares the exact output of one fixed document.
 */
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { HOSTILE, readMarkdown } from '../../../../test/support/exported-files.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { toExportSop } from '../export-sop.ts';
import { buildSopMarkdown } from './sop-markdown.ts';

const EVERYTHING = { lang: 'en', translatedFrom: null, hints: true, includeChangelog: true };
const markdownOf = (doc: StoredManifest, headingLevel = 1) =>
  buildSopMarkdown(toExportSop(doc, [], EVERYTHING), { imagesFolder: 'images', headingLevel }).markdown;

/**
 * Escaping drops zero-width spaces and may fold whitespace, so both sides are compared without
 * them.
 */
const words = (text: string | null) => (text ?? '').replaceAll('\u200b', '').split(/\s+/).filter(Boolean).join(' ');

const TRAPS = [
  '> 50 °C',
  '- 18 °C',
  'Dial 9, then #',
  '#',
  '&copy;',
  '\u200b # x',
  '1. a',
  'a\n===',
  'a\n:-',
  'a\\',
  HOSTILE,
];
const PIECES = [...'#>-+=*_`~|[]()<&;!:\\.1a \t\n\r\u200b', '    ', '\n\n', '&#35;', '---', '```'];
const typed = fc.array(fc.constantFrom(...PIECES), { minLength: 1, maxLength: 12 }).map((pieces) => pieces.join(''));

test('whatever is typed reads as itself, and makes no element', async () => {
  const property = fc.property(typed, (text) => {
    // A blank text would leave fields out and change the expected elements.
    fc.pre(words(text) !== '');
    const elements = readMarkdown(
      markdownOf({
        title: text,
        author: text,
        overview: text,
        steps: [
          { is_section_header: true, instruction: text },
          { heading: text, instruction: text, notes: text },
        ],
        warnings: [text],
        changelog: [{ version: '2', change: text }],
      }),
    );
    const same = words(text);
    const textsIn = (...tags: string[]) =>
      elements.filter(({ tagName }) => tags.includes(tagName)).map((one) => words(one.textContent));
    // Paragraphs and breaks are left aside, since their number depends on the line breaks in the
    // text.
    expect(
      elements
        .map(({ tagName }) => tagName)
        .filter((tag) => tag !== 'p' && tag !== 'br')
        .join(' '),
    ).toBe('h1 em blockquote h2 h3 h4 blockquote h2 ul li h2 table thead tr th th th tbody tr td td td');
    expect(textsIn('h1', 'h3', 'h4', 'li', 'td')).toEqual([same, same, `Step 1: ${same}`, same, 'v2', '', same]);
    // Facts line, overview, instruction and notes, in that order. A text may fall into several
    // paragraphs, hence the joined comparison.
    expect(textsIn('p').join(' ')).toBe([same, same, same, same].join(' '));
  });
  // The traps run before the random texts.
  await fc.assert(property, { examples: TRAPS.map((trap) => [trap]), numRuns: 400 });
});

test('steps are counted anew, keep their line breaks, and stand one level below what holds them', () => {
  // Step 7 becomes "Step 1", and the date that cannot be read stays as typed. With the title at
  // level 2 and no section, the step stands at level 4.
  const doc = {
    title: 'Clean\n  up',
    created_at: 'tomorrow',
    overview: 'One\n\nTwo',
    steps: [{ step_number: 7, instruction: 'cd /srv\r\nrm -r old' }],
  };
  expect(markdownOf(doc, 2)).toBe(
    '## Clean up\n\n*tomorrow*\n\n> One\n> \n> Two\n\n### Procedure\n\n#### Step 1\n\ncd /srv  \nrm -r old\n',
  );
});
