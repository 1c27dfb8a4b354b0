// The sign-off sheet as a Markdown checklist, and the members behind it.

import { localeFor } from '../../../shared/languages.ts';
import { formatDate } from '../dates.ts';
import type { MarkdownBundle } from '../markdown/bundle.ts';
import { escapeBlock, escapeInline, heading, joinBlocks } from '../markdown/escape.ts';
import { buildSopMarkdown, factsLine } from '../markdown/sop-markdown.ts';
import {
  numberedTitle,
  type PackageMember,
  type ProcessPackage,
  type SignoffModel,
  type SignoffRow,
} from './signoff-model.ts';

/**
 * Two spaces before the line end make a hard break in Markdown; without them the lines would run
 * together.
 */
const LINE_BREAK = '  \n';
const ABSENCE_LINES = Object.freeze({
  syncing: '*This SOP was still downloading from the cloud, so it is not included.*',
  missing: '*This SOP is no longer in the library, so it is not included.*',
});

/**
 * Escaped, since bare underscores can be read as emphasis or as a rule across the page. A length
 * of 2 gives `\_\_`.
 */
const blank = (length: number) => '\\_'.repeat(length);

function checklistItem(row: SignoffRow): string {
  const title = escapeInline(numberedTitle(row));
  // No checkbox and no blanks, as nothing is signed for this row.
  if (row.removed) return `- ~~${title}~~ *(removed from the library)*`;
  const fields = `Done by: ${blank(8)} · Date: ${blank(8)} · Employee initials: ${blank(4)}`;
  const first = `[ ] ${title}${row.version && ` *(v${escapeInline(row.version)})*`}`;
  // An empty body is dropped, so it leaves no bare break. Following lines are indented by two
  // spaces to stay inside the list item. In a run of line breaks only the last gets the indent,
  // which keeps empty lines empty.
  return `- ${[first, escapeBlock(row.body), fields]
    .filter(Boolean)
    .join(LINE_BREAK)
    .replace(/\n(?!\n)/g, '\n  ')}`;
}

function introBlock({ intro }: SignoffModel): string {
  if (!intro) return '';
  const parts = [intro.heading && `**${escapeInline(intro.heading)}**`, escapeBlock(intro.body)];
  const lines = parts.filter(Boolean).join('\n\n').split('\n');
  // An empty line still gets its ">", or the quote would end there and a second one begin.
  return lines.map((line) => (line ? `> ${line}` : '>')).join('\n');
}

function sheetBlocks(sheet: SignoffModel, lang: string): string[] {
  const date = (stamp: string) => formatDate(stamp, localeFor(lang));
  // Gives a list of one or none, so that a date that is not known takes its whole line with it.
  const dated = (name: string, stamp: string) => (stamp ? [`**${name}:** ${escapeInline(date(stamp))}`] : []);
  const subject = [
    `**For:** ${escapeInline(sheet.forWhom) || blank(12)}`,
    ...dated('Prepared', sheet.preparedAt),
    ...dated('Last updated', sheet.lastUpdated),
  ];
  return [
    heading(1, sheet.sheetName),
    factsLine([sheet.author, sheet.department, date(sheet.createdAt)]),
    subject.join(LINE_BREAK),
    introBlock(sheet),
    '## Checklist',
    sheet.rows.map(checklistItem).join('\n') || '*No steps yet.*',
    `**Signature:** ${blank(16)}${LINE_BREAK}**Completed:** ${blank(16)}`,
  ];
}

export function processMarkdown({ sheet, members, lang }: ProcessPackage, imagesFolder: string): MarkdownBundle {
  // Filled by `memberBlocks` as a side effect, so the blocks must be built before this is
  // returned.
  const images: MarkdownBundle['images'] = [];

  function memberBlocks(member: PackageMember): string[] {
    if (member.kind === 'text') return [heading(2, numberedTitle(member)), escapeBlock(member.body)];
    if (member.kind === 'note') return [heading(2, numberedTitle(member)), ABSENCE_LINES[member.reason]];
    // Member 3 gets "03-", which keeps the pictures of an SOP that occurs twice apart.
    const imagePrefix = `${String(member.num).padStart(2, '0')}-`;
    const written = buildSopMarkdown(member.sop, { imagesFolder, imagePrefix, headingLevel: 2 });
    images.push(...written.images);
    return [written.markdown.trimEnd()];
  }

  const blocks = [...sheetBlocks(sheet, lang), ...members.flatMap((member) => ['---', ...memberBlocks(member)])];
  return { markdown: joinBlocks(blocks), images };
}
