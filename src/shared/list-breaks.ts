// "1. Open it 2. Rinse it 3. Close it" is a list that has lost its line breaks, as texts do that are pasted into one line.

interface Line {
  text: string;
}

const FIRST = /(?:^|:\s+)1([.)])\s/;

/** No item begins with a figure: "1. 2. 2026" is a date, and "add 2. 5 ml" an amount. */
function cutAtNumbers(text: string): string[] {
  const [found = '', mark] = FIRST.exec(text) ?? [];
  const cuts = found === '' ? [] : [text.indexOf(found) + found.indexOf('1')];
  for (const { index, 1: number } of text.matchAll(/(?<= )(\d{1,3}[.)]) (?!\d)/g)) {
    if (index > (cuts.at(-1) ?? text.length) && number === `${cuts.length + 1}${mark}`) cuts.push(index);
  }
  // "1. Close valve 2. Then wait" may be one item, but what a colon announces has two.
  if (cuts.length < (found.startsWith(':') ? 2 : 3)) return [text];
  return [0, ...cuts].map((from, at) => text.slice(from, cuts[at])).filter((part) => part.trim() !== '');
}

/** Where the list goes on in the next line, "1. Close valve 2. Then wait" is one item. */
export function withListBreaks<Given extends Line>(
  lines: readonly Given[],
  isProse: (line: Given) => boolean,
): Given[] {
  const numbered = lines.filter(({ text }) => /^\s*\d{1,3}[.)]\s/.test(text));
  const goOn = new Set(numbered.filter((_, at) => Number.parseInt(numbered[at + 1]?.text ?? '', 10) === 2));
  return lines.flatMap((line) =>
    goOn.has(line) || !isProse(line) ? line : cutAtNumbers(line.text).map((text) => ({ ...line, text })),
  );
}
