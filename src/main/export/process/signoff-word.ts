// The sign-off sheet as a section of a Word file: boxes that can be ticked, and lines to write on.

import {
  BorderStyle,
  CheckBox,
  HeadingLevel,
  type IBorderOptions,
  type IParagraphOptions,
  type ISectionOptions,
  type ITableCellOptions,
  Paragraph,
  ShadingType,
  Table,
  TableCell,
  TableRow,
  WidthType,
} from 'docx';
import { tintOver, toHex, WHITE } from '../../../shared/color.ts';
import { accentTextColor, brandRgb } from '../brand-colors.ts';
import type { Branding } from '../branding.ts';
import { pageHeader } from '../word/page-header.ts';
import {
  CONTENT_WIDTH,
  cellBorders,
  DARK_COLOR,
  fitsOnAPage,
  GRAY_COLOR,
  LIGHT_BORDER,
  NO_BORDER,
  type TextLook,
  tableBorders,
  wordColor,
  wordRuns,
} from '../word/word-parts.ts';
import type { WordPictures } from '../word/word-pictures.ts';
import { metaLine, SHEET_WORDS, type SignoffModel, type SignoffRow, sheetBanner } from './signoff-model.ts';

/** A check box has no size of its own: it takes the file's default. */
export const CHECKBOX_GLYPH_SIZE = 30;

/**
 * Three columns of 9360 / 3 = 3120 twips fill the text width, so a cell as wide as the page has to
 * span all three.
 */
const CARD_COL = CONTENT_WIDTH / 3;
/**
 * In twips: 4480 + 400 + 4480 = 9360, which is CONTENT_WIDTH. Change one number and another has to
 * follow, or the columns no longer add up to the table's width.
 */
const BLOCK = Object.freeze({ width: 4480, gap: 400 });
const HEAD_SHADING = { type: ShadingType.CLEAR, fill: 'F9F9F7' };
const SUMMARY_TINT = 0.08;

const gray = (size: number): TextLook => ({ size, color: GRAY_COLOR });
/**
 * One side value serves for both sides: margins(130, 130, 150) leaves 150 on the left and on the
 * right.
 */
const margins = (top: number, bottom: number, left: number, right = left) => ({ top, bottom, left, right });

/**
 * The extra options are spread last, so a spacing given there replaces the whole spacing and not
 * just one side of it.
 */
export const line = (text: string, look: TextLook, after: number, more: IParagraphOptions = {}) =>
  new Paragraph({ spacing: { before: 0, after }, children: wordRuns(text, look), ...more });

/** An empty paragraph would be as high as a check box. */
const gap = (after: number, more: IParagraphOptions = {}) =>
  new Paragraph({ spacing: { before: 0, after }, run: { size: 20 }, ...more });

const cell = (width: number, options: ITableCellOptions) =>
  new TableCell({ width: { size: width, type: WidthType.DXA }, ...options });

const table = (columnWidths: number[], border: IBorderOptions, rows: TableRow[]) =>
  new Table({ width: { size: CONTENT_WIDTH, type: WidthType.DXA }, columnWidths, borders: tableBorders(border), rows });

/**
 * A small label in capitals, then an empty paragraph whose bottom border is the line to write on.
 * The room, in twips, is the space after the label and so the height left for handwriting: 140 in
 * a step's fields, 240 in the signature blocks.
 */
function labelledRule(label: string, room: number, color: IBorderOptions['color'], keepNext = false): Paragraph[] {
  const rule = { bottom: { style: BorderStyle.SINGLE, size: 4, color } };
  return [line(label.toUpperCase(), gray(15), room, { keepNext }), gap(0, { border: rule, keepNext })];
}

function head(sheet: SignoffModel): Paragraph[] {
  const meta = metaLine(sheet);
  // Without a recipient a gray row of 32 underscores leaves a place to fill in the name by hand.
  const name = sheet.forWhom ? wordRuns(sheet.forWhom, { size: 22 }) : wordRuns('_'.repeat(32), gray(22));
  return [
    line(sheet.sheetName, { size: 52 }, 160, { heading: HeadingLevel.TITLE }),
    ...(meta ? [line(meta, gray(20), 60)] : []),
    new Paragraph({ spacing: { before: 0, after: 160 }, children: [...wordRuns('For: ', { size: 22 }), ...name] }),
  ];
}

function summary({ intro }: SignoffModel, color: string): (Paragraph | Table)[] {
  // The empty list is spread into the section, so a sheet without an intro gets neither the label
  // nor the gap.
  if (!intro) return [];
  const box = cell(CONTENT_WIDTH, {
    borders: { ...cellBorders(NO_BORDER), left: { style: BorderStyle.THICK, size: 24, color: wordColor(color) } },
    shading: { type: ShadingType.CLEAR, fill: wordColor(toHex(tintOver(brandRgb(color), WHITE, SUMMARY_TINT))) },
    margins: margins(120, 120, 200, 160),
    children: [
      ...(intro.heading ? [line(intro.heading, { size: 22 }, intro.body ? 30 : 0)] : []),
      ...(intro.body ? [line(intro.body, { size: 20 }, 0)] : []),
    ],
  });
  return [
    line('Summary', { size: 18, color: wordColor(accentTextColor(color)) }, 40, { keepNext: true }),
    table([CONTENT_WIDTH], NO_BORDER, [new TableRow({ children: [box] })]),
    gap(200),
  ];
}

/**
 * Counts the title and the body as separate lines of 50 ems. A body of 120 small letters is about
 * 60 ems and takes two lines, so with a short title the row counts 3 of the 45 lines.
 */
const mayStayWhole = ({ title, body }: SignoffRow) => fitsOnAPage(`${title}\n${body}`, { ems: 50, lines: 45 });

/**
 * Keeping each paragraph with the next ties the head to the fields below it, so a page never ends
 * between the two. A head too long for one page gives that up, as it has to break somewhere.
 */
async function headParagraphs(row: SignoffRow, color: string, pictures: WordPictures): Promise<Paragraph[]> {
  const { num, title, version, body } = row;
  const keep = { keepNext: mayStayWhole(row) };
  // A removed step keeps its number and its struck title but has nothing to tick. It returns here,
  // before a disc is drawn, and its version and body are left out.
  if (row.removed) {
    const struck = wordRuns(title, { ...gray(22), strike: true });
    const tag = wordRuns(`   ${SHEET_WORDS.removedTag}`, gray(18));
    return [new Paragraph({ ...keep, children: [...wordRuns(`${num}.  `, gray(22)), ...struck, ...tag] })];
  }
  const first = [
    new CheckBox({ checked: false }),
    ...wordRuns('   ', { size: 22 }),
    await pictures.numberDisc(num, color, 18),
    ...wordRuns(`  ${title}`, { size: 22 }),
  ];
  // The 30 twips after the title are there only when a version or a body follows; otherwise the
  // cell's own margin is enough.
  return [
    new Paragraph({ ...keep, spacing: { after: version || body ? 30 : 0 }, children: first }),
    ...(version ? [line(`Version ${version}`, gray(16), 0, keep)] : []),
    ...(body ? [line(body, gray(18), 0, keep)] : []),
  ];
}

/**
 * Cells of the lower row, which has three columns: one cell that spans them all for a removed
 * step, otherwise one cell for each label.
 */
function fieldCells(removed: boolean, keepNext: boolean): TableCell[] {
  if (removed) {
    const children = [line(SHEET_WORDS.removedLine, { ...gray(18), italics: true }, 0, { keepNext })];
    return [cell(CONTENT_WIDTH, { columnSpan: 3, margins: margins(120, 130, 150), children })];
  }
  return SHEET_WORDS.fields.map((label) =>
    cell(CARD_COL, {
      margins: margins(110, 150, 140),
      children: labelledRule(label, 140, LIGHT_BORDER.color, keepNext),
    }),
  );
}

/**
 * The flag reaches only the lower row. The upper one decides for itself by its length, through
 * mayStayWhole, which also sets whether that row may split over two pages.
 */
async function stepCard(row: SignoffRow, keepNext: boolean, color: string, pictures: WordPictures): Promise<Table> {
  const children = await headParagraphs(row, color, pictures);
  const top = cell(CONTENT_WIDTH, { columnSpan: 3, shading: HEAD_SHADING, margins: margins(130, 130, 150), children });
  return table([CARD_COL, CARD_COL, CARD_COL], LIGHT_BORDER, [
    new TableRow({ cantSplit: mayStayWhole(row), children: [top] }),
    new TableRow({ cantSplit: true, children: fieldCells(row.removed, keepNext) }),
  ]);
}

/**
 * Three cells in one row: two shaded blocks and between them a borderless gap, which still needs a
 * paragraph because Word accepts no cell without one.
 */
function signoffTable(): Table {
  const [signature, completed] = SHEET_WORDS.blocks;
  const block = (label: string) =>
    cell(BLOCK.width, {
      borders: cellBorders(LIGHT_BORDER),
      shading: HEAD_SHADING,
      margins: margins(130, 260, 170),
      children: labelledRule(label, 240, DARK_COLOR),
    });
  const children = [block(signature), cell(BLOCK.gap, { children: [gap(0)] }), block(completed)];
  return table([BLOCK.width, BLOCK.gap, BLOCK.width], NO_BORDER, [new TableRow({ cantSplit: true, children })]);
}

export async function signoffSection(
  sheet: SignoffModel,
  branding: Branding,
  pictures: WordPictures,
): Promise<ISectionOptions> {
  const children = [...head(sheet), ...summary(sheet, branding.color)];
  for (const row of sheet.rows) {
    // On a page of its own nobody would know what the signature is for.
    const keepNext = row === sheet.rows.at(-1);
    // The gap needs the flag as well as the card: a single paragraph without it would break the
    // chain from the last step to the signature. Cards are awaited one after the other, so the
    // discs get their picture ids in the order of the rows.
    children.push(await stepCard(row, keepNext, branding.color, pictures), gap(140, { keepNext }));
  }
  if (sheet.rows.length === 0) children.push(line(SHEET_WORDS.noSteps, gray(20), 160));
  // Word wants a paragraph after a section's last table.
  children.push(signoffTable(), gap(0));
  return { headers: { default: await pageHeader(branding, sheetBanner(branding), pictures) }, children };
}
