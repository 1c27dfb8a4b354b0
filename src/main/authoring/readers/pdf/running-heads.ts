// Headers and footers: what stands in the same place of most pages, whatever its page number is. They are no text.

import { isStepLabel } from '../../../../shared/section-names.ts';
import { type Row, textOfRow } from './page-rows.ts';

/** A form that is printed on every page has more. */
const MOST_ROWS = 5;

/** "Page 1 of 1", of which there is no other to compare it with. "Tanks 1 and 2" may be a title on the first of two. */
function countsLastPage(row: Row, pages: number): boolean {
  const [, one, all] = /^\p{L}* ?(\d+) ?(?:\p{L}{2,3}|\/) ?(\d+)$/u.exec(textOfRow(row)) ?? [];
  return Number(one) === pages && Number(all) === pages;
}

/** The row by its place and its text, and also with each of its numbers as the distance to the page's own. */
function namesOf(row: Row, page: number): string[] {
  const text = textOfRow(row);
  const counted = Array.from(text.matchAll(/\d+/g), ({ 0: digits, index }) => {
    const distance = `#${Number(digits) - page}`;
    return text.slice(0, index) + distance + text.slice(index + digits.length);
  });
  return [text, ...counted].map((name) => `${Math.round(row.left)} ${Math.round(row.top)} ${name}`);
}

/** The first page may have none, and left and right pages their own. */
export const areMost = (count: number, pages: number) => count > 1 && count * 2 >= pages - 1;

/** What only some pages have in common, as the title of a chapter, is kept where it stands first. */
function withoutHeads(pages: readonly (readonly Row[])[]): Row[][] {
  const counts = new Map<string, number>();
  for (const [page, rows] of pages.entries())
    for (const name of new Set(rows.flatMap((row) => namesOf(row, page))))
      counts.set(name, (counts.get(name) ?? 0) + 1);
  const known = new Set<string>();
  return pages.map((rows, page) => {
    const isHead = (row: Row) =>
      countsLastPage(row, pages.length) ||
      (!isStepLabel(textOfRow(row)) &&
        namesOf(row, page).some((name) => known.has(name) || areMost(counts.get(name) ?? 0, pages.length)));
    const down = rows.toSorted((one, other) => one.top - other.top);
    const [first, last] = [down.findIndex((row) => !isHead(row)), down.findLastIndex((row) => !isHead(row))];
    const above = down.slice(0, first === -1 ? MOST_ROWS : Math.min(first, MOST_ROWS));
    const below = down.slice(Math.max(last + 1, down.length - MOST_ROWS));
    for (const row of [down[0], down.at(-1)]) for (const name of row ? namesOf(row, page) : []) known.add(name);
    return rows.filter((row) => !above.includes(row) && !below.includes(row));
  });
}

/** A table that goes on shows its head again. */
function withoutHeadsOfTables(pages: readonly Row[][]): Row[][] {
  const known = new Set<string>();
  return pages.map((rows) => {
    const [first] = rows;
    const isAgain = first && known.has(textOfRow(first));
    for (const row of rows.filter(({ cells }) => cells.length > 1)) known.add(textOfRow(row));
    return isAgain ? rows.slice(1) : rows;
  });
}

/** Where nothing else is written, they are all there is. */
export function withoutRunningHeads(pages: readonly Row[][]): readonly Row[][] {
  const left = withoutHeads(pages);
  return left.some((rows) => rows.length > 0) ? withoutHeadsOfTables(left) : pages;
}
