// Which step cards matter when the layout changes: the one that is being read, and those worth animating.

interface Span {
  top: number;
  bottom: number;
}

const READING_LINE = 0.25;
const SWAP_REACH_VIEWPORTS = 4;
/** Each is captured and animated by itself, which is costly. */
const SWAP_MAX_CELLS = 40;

/** The index of the card that is being read, or −1. */
export function anchorIndex(cards: Span[], { top, bottom }: Span): number {
  const read = cards.findIndex((card) => card.bottom > top + (bottom - top) * READING_LINE);
  return read === -1 ? cards.findIndex((card) => card.bottom > top) : read;
}

/** The indexes of the cards nearest to the viewport's middle, in order. */
export function swapCellIndexes(cards: Span[], { top, bottom }: Span): number[] {
  const reach = (bottom - top) * SWAP_REACH_VIEWPORTS;
  return cards
    .map((card, index) => ({ card, index, distance: Math.abs(card.top + card.bottom - top - bottom) }))
    .filter(({ card }) => card.bottom > top - reach && card.top < bottom + reach)
    .sort((a, b) => a.distance - b.distance)
    .slice(0, SWAP_MAX_CELLS)
    .map(({ index }) => index)
    .sort((a, b) => a - b);
}
