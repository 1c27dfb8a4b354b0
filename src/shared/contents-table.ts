// A table of contents says nothing that does not stand again where it leads to.

import { isNamed } from './section-names.ts';

interface Line {
  text: string;
}

/** "Cleaning . . . . 12" leads to a page. Under the table's own name, "Cleaning | 12" does too where that comes later. */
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
  const lastAt = new Map(lines.map(({ text }, at) => [plain(text), at]));
  const kept: Given[] = [];
  /** How many lines were kept when the table's title or last entry came. */
  let begun = Number.NEGATIVE_INFINITY;
  for (const [at, line] of lines.entries()) {
    const words = plain(line.text);
    const [, name = '', page = ''] = /^(.+) (\S+)$/.exec(words) ?? [];
    const hasLeader = LEADER.test(line.text);
    // Only amid a table may an entry lead back: under its own heading, "Wheel bolts .... 120" tells how tight they are.
    const isSaid = (entry: string) => (lastAt.get(entry) ?? -1) > (hasLeader && kept.length - begun <= 1 ? -1 : at);
    const above = kept.at(-1);
    const isWrapped = above && begun === kept.length - 1 && isSaid(`${plain(above.text)} ${name}`);
    const leads = PAGE.test(page) && (hasLeader || kept.length - begun <= 1);
    if (leads && (isWrapped || isSaid(name))) {
      if (isWrapped) kept.pop();
      if (kept.slice(-1).some(isTitle)) kept.pop();
      begun = kept.length;
      continue;
    }
    kept.push(line);
    if (isTitle(line)) begun = kept.length;
  }
  return kept;
}
