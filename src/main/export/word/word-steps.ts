// The steps of an SOP in Word, in each of the three templates.

import {
  AlignmentType,
  BorderStyle,
  HeadingLevel,
  HeightRule,
  type ImageRun,
  type ITableRowOptions,
  Paragraph,
  type ParagraphChild,
  ShadingType,
  Table,
  TableCell,
  TableRow,
  VerticalAlignTable,
  WidthType,
} from 'docx';
import type { ExportTemplate } from '../../../shared/export.ts';
import { label } from '../../../shared/labels.ts';
import { type ExportSection, type ExportSop, type ExportStep, quadrantRows } from '../export-sop.ts';
import {
  CONTENT_WIDTH,
  cellBorders,
  directionOf,
  fitsOnAPage,
  GRAY_COLOR,
  LIGHT_BORDER,
  NO_BORDER,
  tableBorders,
  wordColor,
  wordRuns,
} from './word-parts.ts';
import type { Room, WordPictures } from './word-pictures.ts';

export type Block = Paragraph | Table;

/**
 * What a template needs to draw one step, with its pictures already made. Each picture carries its
 * own id, so a card may be placed only once in a file.
 */
interface Card extends Pick<ExportStep, 'heading' | 'instruction' | 'notes'> {
  disc: ImageRun;
  photo: ImageRun | null;
}

/**
 * In pixels, 15 twips each. The quadrant's 282 are 4230 twips, within the 4320 that a card of 4560
 * leaves between its margins; the 292 of two columns are 4380, within 4400.
 */
const PHOTO_ROOM: Record<ExportTemplate, Room> = {
  standard: { width: 546, height: 340 },
  'two-column': { width: 292, height: 205 },
  quadrant: { width: 282, height: 160 },
};
/**
 * In twips. A card is (9360 - 240) / 2 = 4560 wide, so two cards and the gutter fill the text
 * width. The 240 in that sum is the gutter again, and the two have to change together.
 */
const QUAD = Object.freeze({
  leastTextBand: 1440,
  imageBand: 2880,
  gutter: 240,
  below: 160,
  card: (CONTENT_WIDTH - 240) / 2,
});

const NOTE_LOOK = Object.freeze({ color: GRAY_COLOR, italics: true });

const headingRuns = ({ disc, heading }: Card, size: number) => [disc, ...wordRuns(`  ${heading}`, { size })];
/**
 * Without a photo this is still a paragraph, because a table cell has to contain one.
 */
const photoParagraph = (photo: ImageRun | null, space = 0) =>
  new Paragraph({
    alignment: AlignmentType.CENTER,
    spacing: { before: space, after: space },
    children: photo ? [photo] : [],
  });

const divider = ({ title }: ExportSection, color: string) =>
  new Paragraph({
    // A heading for whoever reads the file, which keeps its own look.
    outlineLevel: 1,
    spacing: { before: 280, after: 140 },
    keepLines: true,
    keepNext: true,
    border: { bottom: { style: BorderStyle.SINGLE, size: 8, color: wordColor(color) } },
    ...directionOf(title),
    children: wordRuns(title, { size: 26, bold: true }),
  });

/**
 * Each paragraph is kept with the next only if something of this step follows. With an instruction
 * and a note but no photo, the heading and the instruction hold on and the note lets go, so a step
 * stays together without being chained to the next one.
 */
function standardStep(card: Card, color: string): Block[] {
  const { instruction, notes, photo } = card;
  const paragraphs = [
    new Paragraph({
      heading: HeadingLevel.HEADING_2,
      spacing: { before: 240, after: 80 },
      keepLines: true,
      keepNext: Boolean(instruction || notes || photo),
      ...directionOf(card.heading),
      children: headingRuns(card, 26),
    }),
    instruction &&
      new Paragraph({
        spacing: { before: 40, after: 60 },
        keepNext: Boolean(notes || photo),
        ...directionOf(instruction),
        children: wordRuns(instruction, { size: 22 }),
      }),
    notes &&
      new Paragraph({
        spacing: { before: 40, after: 80 },
        keepNext: Boolean(photo),
        border: { left: { style: BorderStyle.THICK, size: 12, color: wordColor(color), space: 6 } },
        shading: { type: ShadingType.CLEAR, fill: 'F5F5F3' },
        indent: { left: 200 },
        ...directionOf(notes),
        children: wordRuns(notes, { size: 18, ...NOTE_LOOK }),
      }),
    photo && photoParagraph(photo, 80),
  ];
  // An empty instruction or note leaves an empty string in the list and a missing photo leaves
  // null; this takes them out.
  return paragraphs.filter((paragraph) => paragraph instanceof Paragraph);
}

/** The heading, the instruction and the note inside a cell. */
function cardText(card: Card, size: { heading: number; text: number }, keepNext: boolean): Paragraph[] {
  const { heading, instruction, notes } = card;
  const paragraph = (text: string, children: ParagraphChild[], before = 40) =>
    new Paragraph({ spacing: { before, after: 0 }, keepNext, ...directionOf(text), children });
  // The note is one point smaller than the instruction: sizes are half-points, so 20 becomes 18 in
  // two columns and 18 becomes 16 in a quadrant.
  return [
    paragraph(heading, headingRuns(card, size.heading), 0),
    ...(instruction ? [paragraph(instruction, wordRuns(instruction, { size: size.text }))] : []),
    ...(notes ? [paragraph(notes, wordRuns(notes, { size: size.text - 2, ...NOTE_LOOK }))] : []),
  ];
}

/** Of half a page's width. The pictures of a pair take the room of some lines. */
const TEXT_ROOM = Object.freeze({ 'two-column': { ems: 22, lines: 48 }, quadrant: { ems: 24, lines: 42 } });

/**
 * An empty instruction or note still counts as one line, so a card with only a short heading
 * counts 3. The estimate errs towards letting a card split.
 */
const mayStayWhole = ({ heading, instruction, notes }: Card, template: keyof typeof TEXT_ROOM) =>
  fitsOnAPage([heading, instruction, notes].join('\n'), TEXT_ROOM[template]);

function twoColumnStep(card: Card): Block[] {
  const half = (children: Paragraph[]) =>
    new TableCell({
      width: { size: 50, type: WidthType.PERCENTAGE },
      borders: cellBorders(LIGHT_BORDER),
      margins: { top: 80, bottom: 80, left: 140, right: 140 },
      verticalAlign: VerticalAlignTable.CENTER,
      children,
    });
  const cells = [half(cardText(card, { heading: 24, text: 20 }, false)), half([photoParagraph(card.photo)])];
  // A card that fits on a page moves to the next one whole; a longer one may break inside the row.
  const table = new Table({
    width: { size: 100, type: WidthType.PERCENTAGE },
    columnWidths: [CONTENT_WIDTH / 2, CONTENT_WIDTH / 2],
    borders: tableBorders(LIGHT_BORDER),
    rows: [new TableRow({ cantSplit: mayStayWhole(card, 'two-column'), children: cells })],
  });
  // Word joins tables that follow each other directly, so this paragraph keeps the steps apart as
  // well as giving the space.
  return [table, new Paragraph({ spacing: { after: 140 } })];
}

const emptyCell = (width: number, keepNext: boolean) =>
  new TableCell({
    width: { size: width, type: WidthType.DXA },
    borders: cellBorders(NO_BORDER),
    children: [new Paragraph({ keepNext })],
  });

/**
 * The open bottom here and the open top of the photo's cell make the two rows look like one box.
 */
const quadrantText = (card: Card, keepNext: boolean) =>
  new TableCell({
    width: { size: QUAD.card, type: WidthType.DXA },
    margins: { top: 80, bottom: 40, left: 120, right: 120 },
    verticalAlign: VerticalAlignTable.TOP,
    borders: { ...cellBorders(LIGHT_BORDER), bottom: NO_BORDER },
    children: cardText(card, { heading: 22, text: 18 }, keepNext),
  });

const quadrantPhoto = ({ photo }: Card) =>
  new TableCell({
    width: { size: QUAD.card, type: WidthType.DXA },
    margins: { top: 0, bottom: 40, left: 120, right: 120 },
    verticalAlign: VerticalAlignTable.CENTER,
    borders: { ...cellBorders(LIGHT_BORDER), top: NO_BORDER },
    children: [photoParagraph(photo)],
  });

/** Each card is one outlined box over two rows. Only the lower one has an exact height, so no text is cut. */
function quadrantPair(cards: Card[]): Block[] {
  // Both cards share the table's rows, so one that is too long lets the whole pair split.
  const whole = cards.every((card) => mayStayWhole(card, 'quadrant'));
  // Draws one row across both cards: left card, gutter, right card.
  function band(height: ITableRowOptions['height'], keepNext: boolean, draw: (card: Card) => TableCell): TableRow {
    // The last row before a section or the end may have a single card. Its right half is then an
    // empty cell without borders, which keeps the left card at its normal width.
    const side = (card: Card | undefined) => (card ? draw(card) : emptyCell(QUAD.card, keepNext));
    const children = [side(cards[0]), emptyCell(QUAD.gutter, keepNext), side(cards[1])];
    return new TableRow({ cantSplit: whole, height, children });
  }
  // The text row is kept with the photo row unless the pair may split, and the photo row is never
  // tied to what comes after. The exact 2880 twips have room for the highest photo, 160 pixels or
  // 2400 twips.
  const table = new Table({
    width: { size: CONTENT_WIDTH, type: WidthType.DXA },
    columnWidths: [QUAD.card, QUAD.gutter, QUAD.card],
    borders: tableBorders(NO_BORDER),
    rows: [
      band({ value: QUAD.leastTextBand, rule: HeightRule.ATLEAST }, whole, (card) => quadrantText(card, whole)),
      band({ value: QUAD.imageBand, rule: HeightRule.EXACT }, false, quadrantPhoto),
    ],
  });
  return [table, new Paragraph({ spacing: { before: 0, after: QUAD.below } })];
}

/** Each gets the cards of one row. */
const ROWS: Record<ExportTemplate, (cards: Card[], color: string) => Block[]> = {
  // Only this template puts the brand colour into the step itself, as the bar beside the note; the
  // others show it in the disc alone.
  standard: (cards, color) => cards.flatMap((card) => standardStep(card, color)),
  'two-column': (cards) => cards.flatMap(twoColumnStep),
  quadrant: quadrantPair,
};

/**
 * Goes through the steps in order and turns each section into a divider and each step, or pair of
 * steps, into the blocks of the chosen template.
 */
export async function stepBlocks(
  { steps, lang }: ExportSop,
  color: string,
  template: ExportTemplate,
  pictures: WordPictures,
): Promise<Block[]> {
  // Makes the disc first and then the photo, so their ids follow that order. A step without a
  // heading is named by the word for a step in the document's language and its number, such as
  // Schritt 1.
  async function cardOf({ number, heading, instruction, notes, picture }: ExportStep): Promise<Card> {
    const altText = { title: `Step ${number}`, name: `img${number}` };
    return {
      heading: heading || `${label(lang, 'step_word')} ${number}`,
      instruction,
      notes,
      disc: await pictures.numberDisc(number, color),
      photo: picture && (await pictures.picture(picture, PHOTO_ROOM[template], altText)),
    };
  }

  const blocks: Block[] = [];
  // For quadrants the steps come already grouped: three steps, a section and one more step give
  // rows of two, one and one. The other templates take the list as it is.
  for (const item of template === 'quadrant' ? quadrantRows(steps) : steps) {
    // A row of cards is an array and has no kind, so that is asked first.
    if (!Array.isArray(item) && item.kind === 'section') {
      blocks.push(divider(item, color));
      continue;
    }
    const cards: Card[] = [];
    // Wrapping and flattening makes a list of either a single step or a row. Waiting for each card
    // in turn, instead of for all at once, keeps the picture ids in reading order.
    for (const step of [item].flat()) cards.push(await cardOf(step));
    blocks.push(...ROWS[template](cards, color));
  }
  return blocks;
}
