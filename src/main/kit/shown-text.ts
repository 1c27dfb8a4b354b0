// Texts of files that anybody may have put into a shared folder, as short as a page can show them in a list.

import { textOr } from '../../shared/plain.ts';

const LONGEST_SHOWN = 500;

/** Nobody types more, and a single file with megabytes of title would stop every page that lists it. */
export function shownText(value: unknown, longest = LONGEST_SHOWN): string {
  const text = textOr(value);
  // Through a buffer, or the piece would keep the whole text in memory.
  return text.length <= longest ? text : Buffer.from(text.slice(0, longest)).toString();
}

export const shownOrNull = (value: unknown): string | null => (typeof value === 'string' ? shownText(value) : null);

/** A row for a page, with each of its texts as `shownText` gives it. */
export function asShown<Row extends object>(row: Row, longest?: number): Row {
  const texts = Object.entries(row).filter(([, value]) => typeof value === 'string');
  return Object.assign({ ...row }, Object.fromEntries(texts.map(([name, text]) => [name, shownText(text, longest)])));
}
