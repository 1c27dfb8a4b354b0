// Fills Letter pages from the top down. Lengths are points; `y` grows upwards from the page's lower edge.

import type { PDFDocument } from '@cantoo/pdf-lib';
import { forPrint, type Look, type Typesetter } from './typesetter.ts';
import { wrapText } from './wrap.ts';

export const PAGE = Object.freeze({ width: 612, height: 792, margin: 54, top: 738, contentWidth: 504 });

export interface Line {
  text: string;
  x: number;
  height: number;
  look: Look;
}

/** What a block takes of one page. */
export interface Piece {
  top: number;
  /** Of the text with the room above and below it; a tail hangs under that. */
  bottom: number;
  lines: (Line & { baseline: number })[];
  first: boolean;
  last: boolean;
}

interface Block {
  lines: Line[];
  above: number;
  below: number;
  /** Kept free under the last line, on its page. */
  tail?: number;
  /** No page is filled below this. */
  floor?: number;
  /** Draws what lies behind the text, or is read before it. */
  ground?(piece: Piece): void;
  /** Draws what is read after the text: copying and screen readers follow the order of drawing. */
  after?(piece: Piece): void;
}

/** A block that is cut does not begin with less room than this. */
const LEAST_ROOM = 120;
const ASCENT = 0.82;

const heightOf = (lines: Line[]) => lines.reduce((sum, { height }) => sum + height, 0);

export type PageFlow = ReturnType<typeof createPageFlow>;

/** Begins a new page at the end of the document. */
export function createPageFlow(doc: PDFDocument, type: Typesetter) {
  const addPage = () => doc.addPage([PAGE.width, PAGE.height]);
  const at: { page: ReturnType<typeof addPage>; y: number } = { page: addPage(), y: PAGE.top };

  function turnPage(): void {
    at.page = addPage();
    at.y = PAGE.top;
  }

  /** None for an empty text. */
  function lines(text: string, look: Look, place: { x: number; width: number; height: number }): Line[] {
    const wrapped = text ? wrapText(forPrint(text), place.width, (piece) => type.widthOf(piece, look)) : [];
    return wrapped.map((line) => ({ text: line, look, x: place.x, height: place.height }));
  }

  const write = (text: string, x: number, y: number, look: Look) => type.draw(at.page, text, x, y, look);

  /** A block that fits on a page is never cut; a taller one goes on over as many as it needs. */
  function place({ lines: all, above, below, tail = 0, floor = PAGE.margin, ground, after }: Block): void {
    const needed = above + heightOf(all) + below + tail;
    const fitsAPage = needed <= PAGE.top - floor;
    if (at.y - floor < (fitsAPage ? needed : LEAST_ROOM)) turnPage();

    let piece: Piece = { top: at.y, bottom: at.y - above - below, lines: [], first: true, last: false };
    const drawPiece = () => {
      ground?.(piece);
      for (const { text, x, baseline, look } of piece.lines) write(text, x, baseline, look);
      after?.(piece);
    };
    for (const line of all) {
      if (piece.bottom - line.height - (line === all.at(-1) ? tail : 0) < floor) {
        drawPiece();
        turnPage();
        piece = { top: at.y, bottom: at.y - above - below, lines: [], first: false, last: false };
      }
      piece.lines.push({ ...line, baseline: piece.bottom + below - Math.round(line.look.size * ASCENT) });
      piece.bottom -= line.height;
    }
    piece.last = true;
    drawPiece();
    at.y = piece.bottom - tail;
  }

  return { at, lines, write, place, widthOf: type.widthOf };
}
