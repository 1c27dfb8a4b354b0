// What people see where a document writes an arrow, a tick or a Greek letter as an ordinary letter in a symbol font.

type Signs = ReadonlyMap<number, string>;

const inOrder = (first: number, signs: string): [number, string][] => [...signs].map((sign, at) => [first + at, sign]);

const SYMBOL: Signs = new Map([
  ...inOrder(0x41, 'ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖ'),
  ...inOrder(0x61, 'αβχδεφγηιϕκλμνοπθρστυϖωξψζ'),
  ...inOrder(0xa0, '€ϒ′≤⁄∞ƒ♣♦♥♠↔←↑→↓°±″≥×∝∂•÷≠≡≈…│─↵ℵℑℜ℘⊗⊕∅∩∪⊃⊇⊄⊂⊆∈∉∠∇®©™∏√⋅¬∧∨⇔⇐⇑⇒⇓◊〈®©™∑'),
]);

const WINGDINGS: Signs = new Map([
  ...inOrder(0x45, '☜☞☝☟✋☺😐☹'),
  ...inOrder(0x6c, '●❍■□'),
  ...inOrder(0x71, '❑❒'),
  ...inOrder(0x80, '⓪①②③④⑤⑥⑦⑧⑨⑩⓿❶❷❸❹❺❻❼❽❾❿'),
  ...inOrder(0xa7, '▪□'),
  ...inOrder(0xdf, '←→↑↓↖↗↙↘←→↑↓↖↗↙↘⇦⇨⇧⇩⬄⇳'),
  ...inOrder(0xfb, '✗✓☒☑'),
  ...([
    [0x22, '✂'],
    [0x28, '☎'],
    [0x2a, '✉'],
    [0x76, '❖'],
    [0x9f, '•'],
    [0xab, '★'],
    [0xd8, '➢'],
  ] as const),
]);

/** A letter that leads into the private range says that it belongs to a symbol font, but not to which. */
const NAMELESS: Signs = new Map([...WINGDINGS, [0xb7, '•']]);

const FONTS = new Map([
  ['symbol', SYMBOL],
  ['wingdings', WINGDINGS],
]);
const PRIVATE = 0xf000;

export const isSymbolFont = (name: string): boolean => FONTS.has(name.toLowerCase());

function shownAs(letter: string, signs: Signs | undefined): string {
  const code = letter.charCodeAt(0);
  const place = code >= PRIVATE + 0x20 && code <= PRIVATE + 0xff ? code - PRIVATE : code;
  if (place > 0xff || (place === code && !signs)) return letter;
  // Digits and stops are the same in the one font; in the other every place is a drawing.
  const otherwise = signs === SYMBOL || place <= 0x20 ? String.fromCharCode(place) : '';
  return (signs ?? NAMELESS).get(place) ?? otherwise;
}

/** `font` is the name of the one that the text is written in, if that is known. */
export function symbolsShown(text: string, font = ''): string {
  const signs = FONTS.get(font.toLowerCase());
  return signs || /[\uf020-\uf0ff]/.test(text) ? Array.from(text, (letter) => shownAs(letter, signs)).join('') : text;
}
