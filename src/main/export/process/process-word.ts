// A process as one Word file: the sign-off sheet, then a section for each member.

import { type ISectionOptions, Paragraph } from 'docx';
import { pageHeader } from '../word/page-header.ts';
import { sopSection } from '../word/sop-word.ts';
import { GRAY_COLOR, packWord, wordRuns } from '../word/word-parts.ts';
import { createWordPictures } from '../word/word-pictures.ts';
import {
  ABSENCE_SENTENCES,
  type AbsentMember,
  numberedTitle,
  type ProcessPackage,
  sheetBanner,
  type TextMember,
} from './signoff-model.ts';
import { CHECKBOX_GLYPH_SIZE, line, signoffSection } from './signoff-word.ts';

const title = (member: TextMember | AbsentMember, size: number, after: number) =>
  new Paragraph({ spacing: { before: 240, after }, children: wordRuns(numberedTitle(member), { size }) });

const noteParagraphs = (note: TextMember) =>
  note.body ? [title(note, 26, 60), line(note.body, { size: 22 }, 120)] : [title(note, 26, 120)];

const absenceParagraphs = (absent: AbsentMember) => [
  title(absent, 24, 40),
  line(ABSENCE_SENTENCES[absent.reason], { size: 20, color: GRAY_COLOR }, 120),
];

export async function processWord({ sheet, members, branding, lang }: ProcessPackage): Promise<Uint8Array> {
  const pictures = createWordPictures();
  const sections: ISectionOptions[] = [await signoffSection(sheet, branding, pictures)];
  // Without a header of its own, a note would stand under the banner of the SOP before it.
  const headed = async (children: Paragraph[]) => ({
    headers: { default: await pageHeader(branding, sheetBanner(branding), pictures) },
    children,
  });
  /** Absent SOPs in a row share one page. */
  let absences: Paragraph[] = [];

  for (const member of members) {
    if (member.kind === 'note') {
      if (absences.length === 0) sections.push(await headed(absences));
      absences.push(...absenceParagraphs(member));
      continue;
    }
    absences = [];
    if (member.kind === 'text') sections.push(await headed(noteParagraphs(member)));
    else sections.push(await sopSection(member.sop, branding, 'standard', pictures));
  }
  return packWord({ title: sheet.sheetName, lang, textSize: CHECKBOX_GLYPH_SIZE, sections });
}
