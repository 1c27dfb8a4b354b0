// Lays a text into lines of a given width. Nothing of it is lost, and no line runs past the width.

const letters = new Intl.Segmenter(undefined, { granularity: 'grapheme' });

/** The text's own line breaks are kept. A word that is wider than a line, as in Japanese, breaks between letters. */
export function wrapText(text: string, width: number, widthOf: (text: string) => number): string[] {
  const lines: string[] = [];
  for (const paragraph of text.split('\n')) {
    let line = '';
    let used = 0;
    const piecesOf = (word: string) =>
      widthOf(word) > width ? Array.from(letters.segment(word), ({ segment }) => segment) : [word];
    for (const piece of paragraph.split(/( )/).flatMap(piecesOf)) {
      const needed = widthOf(piece);
      if (piece.trim() && line && used + needed > width) {
        lines.push(line.trimEnd());
        line = '';
        used = 0;
      }
      line += piece;
      used += needed;
    }
    lines.push(line.trimEnd());
  }
  return lines;
}
