// The head of every page of a Word file: the logo on the left, the banner on the right.

import {
  AlignmentType,
  Header,
  LineRuleType,
  Paragraph,
  Table,
  TableCell,
  TableRow,
  VerticalAlignTable,
  WidthType,
} from 'docx';
import type { Banner } from '../../packages/text-cleaners.ts';
import { accentTextColor } from '../brand-colors.ts';
import type { Branding } from '../branding.ts';
import { CONTENT_WIDTH, cellBorders, NO_BORDER, tableBorders, wordColor, wordRuns } from './word-parts.ts';
import type { WordPictures } from './word-pictures.ts';

/**
 * In pixels. A square logo of 100 by 100 would be 120 high at full width, so fitInto places it at
 * 50 by 50.
 */
const LOGO_ROOM = Object.freeze({ width: 120, height: 50 });
/**
 * Used for the cells and again for the column widths, where they give 7020 and 2340 twips of the
 * 9360. They have to add up to 100.
 */
const PERCENTS = [75, 25] as const;

const cell = (percent: number, paragraph: Paragraph) =>
  new TableCell({
    width: { size: percent, type: WidthType.PERCENTAGE },
    borders: cellBorders(NO_BORDER),
    verticalAlign: VerticalAlignTable.CENTER,
    children: [paragraph],
  });

/**
 * The pictures have to be the ones used for the rest of the file, because their counter is what
 * keeps the logo's id apart from the others.
 */
export async function pageHeader(branding: Branding, banner: Banner, pictures: WordPictures): Promise<Header> {
  const logo = branding.logo && (await pictures.picture(branding.logo, LOGO_ROOM, { title: '', name: 'logo' }));
  // A custom banner keeps its capitals and small letters as they were typed; only the built-in one
  // is put in capitals.
  const badge = wordRuns(banner.custom ? banner.text : banner.text.toUpperCase(), {
    size: 14,
    color: wordColor(accentTextColor(branding.color)),
  });
  // Without a logo the left cell still holds an empty paragraph, which keeps the banner on the
  // right.
  const cells = [
    cell(PERCENTS[0], new Paragraph({ children: logo ? [logo] : [] })),
    cell(PERCENTS[1], new Paragraph({ alignment: AlignmentType.RIGHT, children: badge })),
  ];
  const table = new Table({
    width: { size: 100, type: WidthType.PERCENTAGE },
    columnWidths: PERCENTS.map((percent) => (CONTENT_WIDTH * percent) / 100),
    borders: tableBorders(NO_BORDER),
    rows: [new TableRow({ children: cells })],
  });
  // Word wants a paragraph after a header's table.
  return new Header({ children: [table, new Paragraph({ spacing: { line: 120, lineRule: LineRuleType.EXACT } })] });
}
