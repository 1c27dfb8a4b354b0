// One SOP as a Word file, or as a section of a larger one.

import { BorderStyle, HeadingLevel, type ISectionOptions, Paragraph, ShadingType } from 'docx';
import type { ExportTemplate } from '../../../shared/export.ts';
import { label } from '../../../shared/labels.ts';
import { localeFor } from '../../../shared/languages.ts';
import { accentTextColor, overviewFill } from '../brand-colors.ts';
import { type Branding, sopBanner } from '../branding.ts';
import { formatDate } from '../dates.ts';
import { type ExportSop, exportFactsOf, translationNotice, versionLabel } from '../export-sop.ts';
import { pageHeader } from './page-header.ts';
import {
  DARK_COLOR,
  directionOf,
  GRAY_COLOR,
  hrParagraph,
  packWord,
  type TextLook,
  wordColor,
  wordRuns,
} from './word-parts.ts';
import { createWordPictures, type WordPictures } from './word-pictures.ts';
import { stepBlocks } from './word-steps.ts';

const BETWEEN_FACTS = '  ·  ';

function head(sop: ExportSop): Paragraph[] {
  // Gives a list of one paragraph or of none, so an empty text leaves no blank line when it is
  // spread into the head.
  const line = (text: string, look: TextLook) =>
    text
      ? [
          new Paragraph({
            spacing: { before: 0, after: 120 },
            children: wordRuns(text, { color: GRAY_COLOR, ...look }),
          }),
        ]
      : [];
  return [
    new Paragraph({
      heading: HeadingLevel.TITLE,
      spacing: { before: 0, after: 200 },
      ...directionOf(sop.title),
      children: wordRuns(sop.title || 'Untitled Document', { size: 52 }),
    }),
    ...line(exportFactsOf(sop).join(BETWEEN_FACTS), { size: 20 }),
    ...line(translationNotice(sop), { size: 16, italics: true }),
  ];
}

export const overviewBox = (text: string, color: string): Paragraph =>
  new Paragraph({
    spacing: { before: 120, after: 240 },
    border: { left: { style: BorderStyle.THICK, size: 24, color: wordColor(color), space: 6 } },
    shading: { type: ShadingType.CLEAR, fill: wordColor(overviewFill(color)) },
    indent: { left: 240 },
    ...directionOf(text),
    children: wordRuns(text, { size: 22 }),
  });

/** A rule, a heading and the blocks; nothing at all without blocks. */
function chapter<Block>(title: string, color: string, blocks: Block[]): (Paragraph | Block)[] {
  // The rule before it, the heading and the first block stay on one page, since the rule and the
  // heading are each kept with what follows.
  const heading = new Paragraph({
    heading: HeadingLevel.HEADING_1,
    spacing: { before: 200, after: 120 },
    keepNext: true,
    keepLines: true,
    children: wordRuns(title, { size: 32, color }),
  });
  // The rule and the heading are made in any case but only handed out with at least one block, so
  // a document without warnings shows no empty chapter.
  return blocks.length > 0 ? [hrParagraph(), heading, ...blocks] : [];
}

/**
 * Every warning but the last is kept with the next: of three, the first two have the flag. The
 * list so moves to a new page as one, without pulling along the chapter after it.
 */
const warningLines = ({ warnings }: ExportSop) =>
  warnings.map(
    (warning, at) =>
      new Paragraph({
        spacing: { before: 40, after: 40 },
        indent: { left: 360 },
        keepNext: at < warnings.length - 1,
        ...directionOf(warning),
        children: wordRuns(`⚠ ${warning}`, { size: 22, color: '92400E' }),
      }),
  );

const changeLines = ({ changelog, lang }: ExportSop) =>
  changelog.map(({ version, date, change }) => {
    // An empty version or date is dropped before joining, so no separator stands alone. With both,
    // the line begins v2  ·  1. Januar 2024; with neither, it holds only the dash and the change.
    const when = [versionLabel(version), formatDate(date, localeFor(lang))].filter(Boolean).join(BETWEEN_FACTS);
    return new Paragraph({
      spacing: { before: 40, after: 40 },
      keepLines: true,
      children: [
        ...wordRuns(when, { size: 20 }),
        ...(change ? wordRuns(`  — ${change}`, { size: 20, color: GRAY_COLOR }) : []),
      ],
    });
  });

/**
 * Sets no page size or margins: packWord gives each section its properties and would replace any
 * set here. When several sections share a file, they have to be given the same pictures, or ids
 * would repeat.
 */
export async function sopSection(
  sop: ExportSop,
  branding: Branding,
  template: ExportTemplate,
  pictures: WordPictures,
): Promise<ISectionOptions> {
  const { lang, overview } = sop;
  const { color } = branding;
  // The steps are finished before the header is begun. Both draw from the same counter, so the
  // logo's id comes after those of the discs and photos.
  const steps = await stepBlocks(sop, color, template, pictures);
  // The order here is the order on paper. Overview, steps, warnings and changes each bring their
  // own rule, so one that is left out leaves no stray line behind.
  return {
    headers: { default: await pageHeader(branding, sopBanner(branding, lang, sop.translatedFrom !== null), pictures) },
    children: [
      ...head(sop),
      ...(overview ? [hrParagraph(), overviewBox(overview, color)] : []),
      ...chapter(label(lang, 'procedure_heading'), wordColor(accentTextColor(color)), steps),
      ...chapter(label(lang, 'warnings_heading'), 'DC2626', warningLines(sop)),
      ...chapter(label(lang, 'changelog_heading'), DARK_COLOR, changeLines(sop)),
    ],
  };
}

export async function sopWord(sop: ExportSop, branding: Branding, template: ExportTemplate): Promise<Uint8Array> {
  // The counter for picture ids is new for each file, which is enough because ids have to differ
  // only within one. The title falls back to a fixed name in the file's properties too.
  return packWord({
    title: sop.title || 'Ostrel Document',
    description: sop.overview,
    lang: sop.lang,
    sections: [await sopSection(sop, branding, template, createWordPictures())],
  });
}
