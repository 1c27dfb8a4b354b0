// Texts of files that anybody may have put into a shared folder, as short as a page can show them in a list.

import { textOr } from '../../shared/plain.ts';

const LONGEST_SHOWN = 500;

function cutAt(longest: number, text: string): string {
  // Through a buffer, or the piece would keep the whole text in memory.
  return text.length <= longest ? text : Buffer.from(text.slice(0, longest)).toString();
}

/**
 * Nobody types more, and a single file with megabytes of title would stop every page that lists it. It takes one
 * argument, so that a list can be mapped with it.
 */
export const shownText = (value: unknown): string => cutAt(LONGEST_SHOWN, textOr(value));

export const shownOrNull = (value: unknown): string | null => (typeof value === 'string' ? shownText(value) : null);

/** A row for a page, with each of its texts as `shownText` gives it. */
export function asShown<Row extends object>(row: Row, longest = LONGEST_SHOWN): Row {
  const texts = Object.entries(row).filter(([, value]) => typeof value === 'string');
  return Object.assign({ ...row }, Object.fromEntries(texts.map(([name, text]) => [name, cutAt(longest, text)])));
}
