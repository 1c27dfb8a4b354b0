// "1. Open it 2. Close it" is a list that has lost its line breaks, as texts do that are pasted into a single line.

interface Line {
  text: string;
}

const FIRST = /(?:^|:\s+)1([.)])\s/;

function cutAtNumbers(text: string): string[] {
  const [found = '', mark] = FIRST.exec(text) ?? [];
  const cuts = found === '' ? [] : [text.indexOf(found) + found.indexOf('1')];
  for (let at = cuts[0] ?? -1; at !== -1; ) {
    at = text.indexOf(` ${cuts.length + 1}${mark} `, at);
    if (at !== -1) cuts.push(at + 1);
  }
  if (cuts.length < 2) return [text];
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
