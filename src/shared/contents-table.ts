// A table of contents says nothing that does not stand again where it leads to.

import { isNamed } from './section-names.ts';

interface Line {
  text: string;
}

/** "Cleaning . . . . 12" leads to a page. Under the table's own name, "Cleaning | 12" does too. */
const LEADER = /\.{4}|(?:\. ?){4}|…{2}/;
const PAGE = /^(?:\d{1,4}|[ivxlc]{1,7})$/;

const plain = (text: string) =>
  text
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();
const isTitle = ({ text }: Line) => isNamed(text.replace(/^#+ /, ''), 'contents');

/** Without the entries whose words come again in a line of their own. A long entry may take two lines. */
export function withoutContents<Given extends Line>(lines: readonly Given[]): Given[] {
  if (!lines.some((line) => isTitle(line) || LEADER.test(line.text))) return [...lines];
  const said = new Set(lines.map(({ text }) => plain(text)));
  const kept: Given[] = [];
  /** How many lines were kept when the table's title or last entry came. */
  let begun = Number.NEGATIVE_INFINITY;
  for (const line of lines) {
    const words = plain(line.text);
    const [, name = '', page = ''] = /^(.+) (\S+)$/.exec(words) ?? [];
    const leads = PAGE.test(page) && (kept.length - begun <= 1 || LEADER.test(line.text));
    const above = kept.at(-1);
    const isWrapped = above && begun === kept.length - 1 && said.has(`${plain(above.text)} ${name}`);
    if (leads && (isWrapped || said.has(name))) {
      if (isWrapped || (above && isTitle(above))) kept.pop();
      begun = kept.length;
      continue;
    }
    kept.push(line);
    if (isTitle(line)) begun = kept.length;
  }
  return kept;
}
