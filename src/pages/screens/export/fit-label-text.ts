// Fits the name of a format into the band of its icon, so that four letters sit as well as two.

/** Of the wordmark's face, in thousandths of the font size. */
// biome-ignore format: a table
const GLYPH_WIDTHS: Record<string, number> = {
  A: 727, B: 719, C: 813, D: 808, E: 707, F: 676, G: 843, H: 830, I: 308, J: 629, K: 746, L: 644,
  M: 1018, N: 834, O: 856, P: 718, Q: 856, R: 758, S: 638, T: 658, U: 812, V: 710, W: 1203, X: 719,
  Y: 685, Z: 758, 0: 683, 1: 365, 2: 561, 3: 572, 4: 647, 5: 629, 6: 620, 7: 572, 8: 607, 9: 622,
};
const OTHER_WIDTH = 860;
const ROOM = 26;
const SPACING = 0.2;
/** Letters may be squeezed to this share of their width; beyond that they get smaller. */
const SQUEEZE = 0.8;

const rounded = (value: number) => Math.round(value * 100) / 100;

export function fitLabelText(label: string) {
  const letters = [...label.toUpperCase()];
  const glyphs = letters.reduce((sum, letter) => sum + (GLYPH_WIDTHS[letter] ?? OTHER_WIDTH), 0) / 1000;
  const gaps = SPACING * Math.max(0, letters.length - 1);
  const base = letters.length > 3 ? 7.5 : 9;
  return {
    fontSize: rounded(Math.min(base, (ROOM / SQUEEZE - gaps) / glyphs)),
    textLength: rounded(Math.min(ROOM, base * glyphs + gaps)),
    letterSpacing: SPACING,
  };
}
