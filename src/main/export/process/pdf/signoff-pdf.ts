// The sign-off sheet as PDF pages with a form: it is ticked and filled in any PDF reader, or printed.

import { winAnsiSafe } from '../../../packages/text-cleaners.ts';
import { accentTextColor, stepNumberInk } from '../../brand-colors.ts';
import type { Branding } from '../../branding.ts';
import { pictureEnding } from '../../pictures/picture-bytes.ts';
import { metaLine, SHEET_WORDS, type SignoffModel, type SignoffRow, sheetBanner } from '../signoff-model.ts';
import { addCheckBox, addTextField } from './form-fields.ts';
import { PAGE, type PageFlow, type Piece } from './page-flow.ts';
import { forPrint, type Look, pdfColor } from './typesetter.ts';

/**
 * Draws the sign-off sheet from the top down: logo and badge at fixed heights, then title,
 * details, recipient, summary, a card for each row, and the signature blocks. Each part after the
 * header hands its lines to the page flow, which decides where pages turn and calls back to draw
 * frames and form fields around each piece. Those callbacks must read `flow.at.page` when they
 * run, since the page may have turned since the part began.
 */
const COLORS = Object.freeze({ ink: '#1A1A18', muted: '#6B6966', line: '#E0DDD8', head: '#F5F5F3' });
const LEFT = PAGE.margin;
const WHOLE = Object.freeze({ x: LEFT, width: PAGE.contentWidth });
/**
 * The inner edge at 68 is 14 points inside the card, and the text ends at 544, 14 short of the
 * other side. Three fields share the 476 points between.
 */
const CARD = Object.freeze({ inner: 68, disc: 97, text: { x: 115, width: 429 }, field: (504 - 28) / 3, floor: 74 });
/**
 * Two blocks of 242 and a gap of 20 fill the content width of 504.
 */
const BLOCK = Object.freeze({ width: 242, height: 56, gap: 20, above: 8 });
const BETWEEN = 12;
/** The last card leaves room for the signature: on a page of its own nobody would know what is signed there. */
const LAST_FLOOR = PAGE.margin + BLOCK.height + BLOCK.above + BETWEEN;
const LOGO = Object.freeze({ width: 120, height: 34 });
/**
 * Matched by position to the labels in `SHEET_WORDS.fields`, so the two lists must keep the same
 * order.
 */
const FIELD_NAMES = ['doneby', 'date', 'initials'];
const OUTLINE = Object.freeze({ borderColor: pdfColor(COLORS.line), borderWidth: 0.8 });

const ink = (size: number): Look => ({ size, color: COLORS.ink });
const muted = (size: number): Look => ({ size, color: COLORS.muted });
const across = (top: number, bottom: number) => ({ ...WHOLE, y: bottom, height: top - bottom });

function rule({ at }: PageFlow, x: number, y: number, width: number, color: string = COLORS.line): void {
  at.page.drawLine({ start: { x, y }, end: { x: x + width, y }, thickness: 0.7, color: pdfColor(color) });
}

async function drawLogo({ at: { page } }: PageFlow, logo: Uint8Array): Promise<void> {
  const picture = await (pictureEnding(logo) === 'jpg' ? page.doc.embedJpg(logo) : page.doc.embedPng(logo));
  // The 1 keeps a small logo from being enlarged. One of 300 by 100 is scaled by 0.34, to 102 by
  // 34.
  const size = picture.scale(Math.min(LOGO.width / picture.width, LOGO.height / picture.height, 1));
  page.drawImage(picture, { x: LEFT, y: PAGE.top - size.height, ...size });
}

function drawBadge(flow: PageFlow, branding: Branding): void {
  const banner = sheetBanner(branding);
  const text = forPrint(banner.custom ? banner.text : banner.text.toUpperCase());
  const full: Look = { size: 8, bold: true, color: accentTextColor(branding.color) };
  // The longest banner is set smaller rather than over the logo.
  const look = { ...full, size: Math.min(8, (8 * (WHOLE.width - LOGO.width - 24)) / flow.widthOf(text, full)) };
  const width = flow.widthOf(text, look) + 16;
  const x = LEFT + WHOLE.width - width;
  const color = pdfColor(branding.color);
  const edge = { borderColor: color, borderWidth: 0.8, borderOpacity: 0.4 };
  flow.at.page.drawRectangle({ x, y: 723, width, height: 15, color, opacity: 0.14, ...edge });
  flow.write(text, x + 8, 727, look);
}

/** A name that a field cannot show is drawn as text in its place. */
function drawForLine(flow: PageFlow, forWhom: string): void {
  const [x, width] = [80, 220];
  const name = forPrint(forWhom);
  // A form field takes just what Latin-1 can show, and a name wider than the line would be cut
  // off.
  const isField = winAnsiSafe(name) === name && flow.widthOf(name, ink(10)) < width;
  // An empty text gives no lines, so a blank one keeps the height of the row when the name sits in
  // a field.
  const lines = flow.lines(isField ? ' ' : name, ink(11), { x, width: LEFT + WHOLE.width - x, height: 14 });
  function ground({ top, bottom, first }: Piece) {
    if (first) flow.write('For:', LEFT, top - 12, ink(11));
    if (isField) addTextField(flow.at.page, 'for', { x, y: top - 15, width, height: 15 }, name);
    // With one line the block is 26 high, which puts this rule at the lower edge of the field, 15
    // under the top.
    rule(flow, x, bottom + 11, width);
  }
  flow.place({ lines, above: 3, below: 9, ground });
}

function drawSummary(flow: PageFlow, { heading, body }: NonNullable<SignoffModel['intro']>, brand: string): void {
  const inside = { x: 70, width: 478 };
  const lines = [
    ...flow.lines('SUMMARY', { size: 8, bold: true, color: accentTextColor(brand) }, { ...inside, height: 13 }),
    ...flow.lines(heading, ink(11), { ...inside, height: 14 }),
    ...flow.lines(body, ink(10), { ...inside, height: 13 }),
  ];
  function ground({ top, bottom }: Piece) {
    flow.at.page.drawRectangle({ ...across(top, bottom), color: pdfColor(brand), opacity: 0.06 });
    flow.at.page.drawRectangle({ ...across(top, bottom), width: 3, color: pdfColor(brand) });
  }
  flow.place({ lines, above: 12, below: 7, ground });
  // The gap lies outside the block, so the tinted ground does not cover it.
  flow.at.y -= 14;
}

function drawCardGround({ at: { page } }: PageFlow, { top, bottom, last }: Piece, tail: number): void {
  page.drawRectangle({ ...across(top, bottom), color: pdfColor(COLORS.head), ...OUTLINE });
  // The tail hangs under the last piece alone, as the flow keeps room for it there.
  if (last) page.drawRectangle({ ...across(bottom, bottom - tail), ...OUTLINE });
}

function drawBoxAndDisc(flow: PageFlow, num: number, baseline: number, brand: string): void {
  const { page } = flow.at;
  // Rows count from 1 and field names from 0: row 1 has `done_0`.
  addCheckBox(page, `done_${num - 1}`, { x: CARD.inner, y: baseline - 2, width: 12, height: 12 }, OUTLINE.borderColor);
  page.drawCircle({ x: CARD.disc, y: baseline + 3, size: 8, color: pdfColor(brand) });
  const figure = String(num);
  // Up to two digits are set at size 8; three shrink to about 6.7 to stay within the disc.
  const look = { size: Math.min(8, 20 / figure.length), bold: true, color: stepNumberInk(brand) };
  flow.write(figure, CARD.disc - flow.widthOf(figure, look) / 2, baseline + 3 - look.size * 0.36, look);
}

function drawFields(flow: PageFlow, num: number, top: number): void {
  const width = CARD.field - 16;
  for (const [index, label] of SHEET_WORDS.fields.entries()) {
    const x = CARD.inner + index * CARD.field;
    flow.write(label.toUpperCase(), x, top - 14, muted(8));
    rule(flow, x, top - 34, width);
    // The number in the name keeps it unique across cards; fields added this way are not checked
    // for duplicates.
    addTextField(flow.at.page, `${FIELD_NAMES[index]}_${num - 1}`, { x, y: top - 33, width, height: 13 });
  }
}

function drawCard(flow: PageFlow, { num, title, version, body }: SignoffRow, floor: number, brand: string): void {
  const tail = 48;
  const lines = [
    ...flow.lines(title, ink(11), { ...CARD.text, height: 13 }),
    ...flow.lines(version && `Version ${version}`, muted(8), { ...CARD.text, height: 11 }),
    ...flow.lines(body, muted(9), { ...CARD.text, height: 11 }),
  ];
  function ground(piece: Piece) {
    drawCardGround(flow, piece, tail);
    // 21 is the 12 above the text plus the 9 from the top of a title line to its baseline, so box
    // and disc stand level with the first line.
    if (piece.first) drawBoxAndDisc(flow, num, piece.top - 21, brand);
  }
  // Drawn after the text, so that the fields are read after it, and once, on the page where the
  // card ends.
  const after = ({ last, bottom }: Piece) => last && drawFields(flow, num, bottom);
  flow.place({ lines, above: 12, below: 12, tail, floor, ground, after });
}

function drawRemovedCard(flow: PageFlow, { num, title }: SignoffRow, floor: number): void {
  const tail = 28;
  const x = CARD.inner + flow.widthOf(`${num}. `, muted(11));
  // Wraps at 490, well short of the card's edge at 558, to leave room for the tag after the last
  // line.
  const lines = flow.lines(title, muted(11), { x, width: 490 - x, height: 13 });
  function ground(piece: Piece) {
    drawCardGround(flow, piece, tail);
    if (piece.first) flow.write(`${num}.`, CARD.inner, piece.top - 21, muted(11));
  }
  function after(piece: Piece) {
    for (const line of piece.lines) {
      const width = flow.widthOf(line.text, line.look);
      // Strikes out each line at its own width, 3 points above its baseline.
      rule(flow, x, line.baseline + 3, width, COLORS.muted);
      if (piece.last && line === piece.lines.at(-1))
        flow.write(SHEET_WORDS.removedTag, x + width + 6, line.baseline, muted(8));
    }
    if (piece.last) flow.write(SHEET_WORDS.removedLine, CARD.inner, piece.bottom - 16, muted(9));
  }
  flow.place({ lines, above: 12, below: 12, tail, floor, ground, after });
}

function drawSignoffBlocks(flow: PageFlow): void {
  const { width, height, gap, above } = BLOCK;
  // With no lines, the piece ends where the blocks begin; they fill the tail below it.
  function ground({ bottom: top }: Piece) {
    for (const [index, label] of SHEET_WORDS.blocks.entries()) {
      const x = LEFT + index * (width + gap);
      flow.at.page.drawRectangle({ x, y: top - height, width, height, color: pdfColor(COLORS.head), ...OUTLINE });
      flow.write(label.toUpperCase(), x + 14, top - 16, muted(8));
      rule(flow, x + 14, top - 44, 214, COLORS.ink);
      addTextField(flow.at.page, label.toLowerCase(), { x: x + 14, y: top - 43, width: 214, height: 17 });
    }
  }
  flow.place({ lines: [], above, below: 0, tail: height, ground });
}

/** The names of its fields are fixed, so a document takes one sheet at most. */
export async function drawSignoffSheet(flow: PageFlow, sheet: SignoffModel, branding: Branding): Promise<void> {
  // A logo that cannot be embedded is left out, and the sheet goes on without it.
  if (branding.logo) await drawLogo(flow, branding.logo).catch(() => {});
  drawBadge(flow, branding);
  // Below the header: the logo reaches down to 704 at the lowest.
  flow.at.y = 698;
  const title = flow.lines(sheet.sheetName, { ...ink(20), bold: true }, { ...WHOLE, height: 24 });
  flow.place({ lines: title, above: 4, below: 4 });
  const meta = flow.lines(metaLine(sheet), muted(9), { ...WHOLE, height: 12 });
  // Even a block without lines would use up its room above and below.
  if (meta.length > 0) flow.place({ lines: meta, above: 3, below: 2 });
  drawForLine(flow, sheet.forWhom);
  if (sheet.intro) drawSummary(flow, sheet.intro, branding.color);

  for (const row of sheet.rows) {
    // The last card ends no lower than 130. After the gap of 12, 64 points remain above the
    // margin, exactly the 8 and 56 that the signature blocks need.
    const floor = row === sheet.rows.at(-1) ? LAST_FLOOR : CARD.floor;
    if (row.removed) drawRemovedCard(flow, row, floor);
    else drawCard(flow, row, floor, branding.color);
    flow.at.y -= BETWEEN;
  }
  if (sheet.rows.length === 0) {
    flow.place({ lines: flow.lines(SHEET_WORDS.noSteps, muted(10), { ...WHOLE, height: 16 }), above: 4, below: 0 });
  }
  drawSignoffBlocks(flow);
}
