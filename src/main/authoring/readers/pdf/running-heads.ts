// Headers and footers: what stands in the same place of most pages, whatever its page numbers are. They are no text.

import { isStepLabel } from '../../../../shared/section-names.ts';
import { type Row, textOfRow } from './page-rows.ts';

/** A form that is printed on every page has more. */
const MOST_ROWS = 5;

const nameOf = (row: Row) => `${Math.round(row.left)} ${Math.round(row.top)} ${textOfRow(row).replace(/\d+/g, '#')}`;

/** The first page may have none, and left and right pages their own. */
export const areMost = (count: number, pages: number) => count > 1 && count * 2 >= pages - 1;

function withoutHeads(pages: readonly (readonly Row[])[]): Row[][] {
  const counts = new Map<string, number>();
  for (const rows of pages) for (const name of new Set(rows.map(nameOf))) counts.set(name, (counts.get(name) ?? 0) + 1);
  const isText = (row: Row) => isStepLabel(textOfRow(row)) || !areMost(counts.get(nameOf(row)) ?? 0, pages.length);
  return pages.map((rows) => {
    const down = rows.toSorted((one, other) => one.top - other.top);
    const [first, last] = [down.findIndex(isText), down.findLastIndex(isText)];
    const above = down.slice(0, first === -1 ? MOST_ROWS : Math.min(first, MOST_ROWS));
    const below = down.slice(Math.max(last + 1, down.length - MOST_ROWS));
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
