// A process as one PDF: the sign-off sheet, then the printed pages of each SOP, and pages of our own for the rest.

import { PDFDocument } from '@cantoo/pdf-lib';
import {
  ABSENCE_SENTENCES,
  type AbsentMember,
  metaLine,
  numberedTitle,
  type ProcessPackage,
  sheetBanner,
  type TextMember,
} from '../signoff-model.ts';
import { createPageFlow, PAGE, type PageFlow } from './page-flow.ts';
import { drawSignoffSheet } from './signoff-pdf.ts';
import { createTypesetter } from './typesetter.ts';

/**
 * Builds one document by appending pages in order: the sign-off sheet first, then the members as
 * they are listed. An SOP arrives as a finished PDF and has its pages copied in; a text or an
 * absent member is set here. The pages drawn here share one typesetter, which is told their texts
 * beforehand and finished after the last of them.
 */
const [DARK, MUTED] = ['#1C1C1A', '#6B7280'];

function drawSimplePages(flow: PageFlow, member: TextMember | AbsentMember): void {
  const whole = { x: PAGE.margin, width: PAGE.contentWidth };
  const [body, color] = member.kind === 'text' ? [member.body, DARK] : [ABSENCE_SENTENCES[member.reason], MUTED];
  const title = flow.lines(numberedTitle(member), { size: 16, color: DARK }, { ...whole, height: 21 });
  // The leading newline sets the body off from the title; an empty body adds no lines.
  const text = flow.lines(body && `\n${body}`, { size: 11, color }, { ...whole, height: 16 });
  flow.place({ lines: [...title, ...text], above: 1, below: 0 });
}

/** The fixed words are among the characters that every face keeps. */
function textsOf({ sheet, members, branding }: ProcessPackage<Uint8Array>) {
  // SOP members are left out because their pages arrive already set. The keys 400 and 600 are the
  // regular and the bold weight.
  const written = [...sheet.rows, ...members.filter((member) => member.kind !== 'sop'), sheet.intro ?? {}];
  const regular = [metaLine(sheet), sheet.forWhom, ...written.flatMap((part) => Object.values(part))];
  return { 400: regular.join(' '), 600: `${sheet.sheetName} ${sheetBanner(branding).text}` };
}

export async function processPdf(given: ProcessPackage<Uint8Array>): Promise<Uint8Array> {
  const { sheet, members, branding, lang } = given;
  const doc = await PDFDocument.create();
  const type = await createTypesetter(doc, textsOf(given), lang);
  await drawSignoffSheet(createPageFlow(doc, type), sheet, branding);

  for (const member of members) {
    if (member.kind === 'sop') {
      const printed = await PDFDocument.load(member.sop);
      for (const page of await doc.copyPages(printed, printed.getPageIndices())) doc.addPage(page);
    } else {
      // Creating a flow adds a page at the end, so each such member starts on a fresh page, after
      // whatever was copied before it.
      drawSimplePages(createPageFlow(doc, type), member);
    }
  }
  await type.finish();
  doc.setTitle(sheet.sheetName);
  doc.setCreator('Ostrel');
  doc.setProducer('Ostrel');
  return doc.save();
}
