// Where a key takes the cursor in a grid of items. A list is a grid of one column.

export interface Grid {
  count: number;
  columns: number;
  rowsPerPage: number;
}

/** Null for a key that means nothing here. */
export function indexAfterKey(key: string, index: number, { count, columns, rowsPerPage }: Grid): number | null {
  const last = count - 1;
  const byRows = (rows: number) => {
    const row = Math.min(Math.max(Math.floor(index / columns) + rows, 0), Math.floor(last / columns));
    return Math.min(row * columns + (index % columns), last);
  };
  const targets: Record<string, number> = {
    ArrowLeft: columns > 1 ? Math.max(index - 1, 0) : index,
    ArrowRight: columns > 1 ? Math.min(index + 1, last) : index,
    ArrowUp: byRows(-1),
    ArrowDown: byRows(1),
    PageUp: byRows(-rowsPerPage),
    PageDown: byRows(rowsPerPage),
    Home: 0,
    End: last,
  };
  return targets[key] ?? null;
}
