// One SOP as Markdown, with the pictures that its text links to.

import { type Labels, labelsFor } from '../../../shared/labels.ts';
import { localeFor } from '../../../shared/languages.ts';
import { formatDate } from '../dates.ts';
import { type ExportSop, type ExportStep, exportFactsOf, translationNotice, versionLabel } from '../export-sop.ts';
import { pictureEnding } from '../pictures/picture-bytes.ts';
import type { MarkdownBundle } from './bundle.ts';
import { escapeBlock, escapeInline, escapeLineStart, heading, joinBlocks, quoted } from './escape.ts';

interface Placing {
  imagesFolder: string;
  /** Keeps apart the pictures of several SOPs in one folder. */
  imagePrefix?: string;
  /** Of the title. */
  headingLevel?: number;
}

/**
 * `encodeURIComponent` leaves parentheses alone, and a bare ")" could end the link's target early:
 * "a (2)_images" becomes "a%20%282%29_images".
 */
const inLink = (name: string) => encodeURIComponent(name).replaceAll('(', '%28').replaceAll(')', '%29');
const tableRow = (cells: string[]) => `| ${cells.map(escapeInline).join(' | ')} |`;

/** The empty text without facts. */
export function factsLine(facts: string[]): string {
  // Facts that escape to nothing are dropped first, so that no separator stands without a
  // neighbour.
  const line = facts.map(escapeInline).filter(Boolean).join(' · ');
  return line && `*${line}*`;
}

function changeTable({ changelog, lang }: ExportSop, labels: Labels): string {
  return [
    tableRow([labels.changelog_version, labels.changelog_date, labels.changelog_change]),
    '| --- | --- | --- |',
    ...changelog.map(({ version, date, change }) =>
      tableRow([versionLabel(version), formatDate(date, localeFor(lang)), change]),
    ),
  ].join('\n');
}

/**
 * `stepBlocks` fills `images` while the text is put together, so the list is complete only once
 * `markdown` has been built.
 */
export function buildSopMarkdown(
  sop: ExportSop,
  { imagesFolder, imagePrefix = '', headingLevel = 1 }: Placing,
): MarkdownBundle {
  const labels = labelsFor(sop.lang);
  const images: MarkdownBundle['images'] = [];
  // Depth 1 is the title's own level: with `headingLevel` 2, depth 3 gives level 4. `heading`
  // stops at level 6.
  const atDepth = (depth: number, text: string) => heading(headingLevel + depth - 1, text);
  // A single section anywhere moves all steps to depth 4, below the sections' 3, even the steps
  // that come before it.
  const stepDepth = sop.steps.some(({ kind }) => kind === 'section') ? 4 : 3;

  function stepBlocks(step: ExportStep): string[] {
    const title = `${labels.step_word} ${step.number}${step.heading && `: ${step.heading}`}`;
    const blocks = [atDepth(stepDepth, title), escapeBlock(step.instruction), quoted(escapeBlock(step.notes))];
    if (!step.picture) return blocks;
    // Step 3 gives "step-03.png", step 100 "step-100.png". The prefix has to keep to the
    // characters that the bundle accepts in an image name.
    const name = `${imagePrefix}step-${String(step.number).padStart(2, '0')}.${pictureEnding(step.picture)}`;
    images.push({ name, bytes: step.picture });
    // Folder and name are encoded apart, so that the slash between them stays a slash.
    return [...blocks, `![${escapeInline(title)}](${inLink(imagesFolder)}/${inLink(name)})`];
  }

  // Each warning is folded onto one line, since a line break could end its list item. Without
  // warnings this is the empty text, and the heading goes too.
  const warnings = sop.warnings.map((warning) => `- ${escapeLineStart(warning)}`).join('\n');
  // A section without a title becomes a rule. The blank line that `joinBlocks` puts before "---"
  // keeps it from turning the text above into a heading.
  const markdown = joinBlocks([
    atDepth(1, sop.title || 'Untitled Document'),
    factsLine(exportFactsOf(sop)),
    quoted(escapeInline(translationNotice(sop))),
    quoted(escapeBlock(sop.overview)),
    atDepth(2, labels.procedure_heading),
    ...sop.steps.flatMap((step) =>
      step.kind === 'step' ? stepBlocks(step) : step.title ? atDepth(3, step.title) : '---',
    ),
    ...(warnings ? [atDepth(2, labels.warnings_heading), warnings] : []),
    ...(sop.changelog.length > 0 ? [atDepth(2, labels.changelog_heading), changeTable(sop, labels)] : []),
  ]);
  return { markdown, images };
}
