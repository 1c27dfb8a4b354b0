// A text that a model is to write about goes to it in numbered pieces: "{7} Open the lid. {8} Wait." Its answer names the
// numbers that each step was written from, and so the program knows what was left out, in any language.

/** From how many characters on a piece ends there. Small ones are sure ones: whoever names five actions may forget one. */
const ENDS = Object.freeze({ sentence: 10, clause: 40, blank: 400, anywhere: 1000 });
const MARK =
  /(?<sentence>(?<![.!?…])[.!?…]+[)\]"”’»]*\s+(?![\s\d])|[。！？][」』）”]*\s*)|(?<clause>[;,]\s+|[；，])|\s+/gu;

/** A small letter may begin a sentence too: people write as they speak. Joined, the pieces are the text again. */
export function piecesOf(text: string, shortestClause: number = ENDS.clause): string[] {
  const pieces: string[] = [];
  let start = 0;
  function cutBefore(end: number): void {
    for (; end - start > ENDS.anywhere; start += ENDS.anywhere) pieces.push(text.slice(start, start + ENDS.anywhere));
  }
  for (const { index, 0: mark, groups = {} } of text.matchAll(MARK)) {
    cutBefore(index);
    const end = index + mark.length;
    const shortest = groups.sentence ? ENDS.sentence : groups.clause ? shortestClause : ENDS.blank;
    // The end of a text that is too short for a piece belongs to the last one.
    if (end - start < shortest || text.length - end < ENDS.sentence / 2) continue;
    pieces.push(text.slice(start, end));
    start = end;
  }
  cutBefore(text.length);
  return start < text.length ? [...pieces, text.slice(start)] : pieces;
}

/** Undefined for a text that has no numbers. */
export function readPieces(text: string): { first: number; pieces: string[] } | undefined {
  const [mark, digits] = /^\{(\d+)\} /.exec(text) ?? [];
  if (mark === undefined) return undefined;
  const first = Number(digits);
  const pieces: string[] = [];
  let rest = text.slice(mark.length);
  for (;;) {
    const next = `{${first + pieces.length + 1}} `;
    const at = rest.indexOf(next);
    if (at === -1) return { first, pieces: [...pieces, rest] };
    pieces.push(rest.slice(0, at));
    rest = rest.slice(at + next.length);
  }
}

/** `first` is the number of the first of them. */
export const numberPieces = (pieces: readonly string[], first: number): string =>
  pieces.map((piece, at) => `{${first + at}} ${piece}`).join('');
