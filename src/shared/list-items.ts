// Where an item of a list begins: at a sign, a letter, "Step 3:", or a number that goes on counting. In "Set the dial to /
// 49. Then wait", none begins.

import { STEP_LABEL } from './section-names.ts';

interface Item {
  /** "3. " */
  mark: string;
  /** Undefined behind a sign or a letter. */
  number?: number;
  /** "2." in "2.1" */
  within: string;
  /** "2.5 ml" may be an amount. */
  isSure: boolean;
}

export const BULLET = /^\s*[•◦▪●○☐✓➢–*+-](?:\s+|$)/;
const LETTER = /^\s*\(?(?:[a-z]|[ivx]{2,5})[.)](?:\s+|$)/i;
/** "2.1 Open it" has one, and "2.5 ml" has none. */
const NUMBER = /^\s*\(?((?:\d{1,3}\.)*)(\d{1,3})([.)]|(?<=\.\d+)(?=\s*(?:\p{Lu}|$)))(?:\s+(?!\|)|$)/u;

export function itemOf(text: string): Item | undefined {
  const [label] = STEP_LABEL.exec(text) ?? [];
  if (label) return { mark: label, number: Number(/\d+/.exec(label)), within: 'step', isSure: true };
  const [mark, within = '', digits, end] = NUMBER.exec(text) ?? BULLET.exec(text) ?? LETTER.exec(text) ?? [];
  return mark === undefined
    ? undefined
    : { mark, within, isSure: end !== '', ...(digits && { number: Number(digits) }) };
}

/** With some slack, one number may be missing or be there twice. */
const comesAfter = (before: Item | undefined, item: Item | undefined, slack = 0) =>
  before?.within === item?.within && Math.abs((item?.number ?? Number.NaN) - (before?.number ?? 0) - 1) <= slack;

/** Whether the second is the next item in the list of the first. */
export const isNextItem = (first: string, second: string): boolean => comesAfter(itemOf(first), itemOf(second));

/** Whether a cell holds the next item beside that of the first: "1. Open it | 2. Rinse it", or "1 | Open it | 2 | …". */
export function beginsBeside(cells: readonly string[], text: string): boolean {
  const [first = '', next] = [cells[0], text].map((cell = '') => (/^\s*\d+$/.test(cell) ? `${cell}.` : cell));
  return cells.some((cell) => /\p{L}/u.test(cell)) && isNextItem(first, next ?? '');
}

export function createListReader() {
  /** The last item of each list that may still go on, the innermost last. */
  let lists: Item[] = [];
  return {
    /** Where a text `isApart`, the first number may be any, and one may be missing. */
    begins(text: string, isApart = false): boolean {
      const item = itemOf(text);
      const isFirst = (isApart && lists.length === 0) || item?.within === 'step' || (item?.number ?? 0) <= 1;
      return (item?.isSure && isFirst) || lists.some((last) => comesAfter(last, item, isApart ? 1 : 0));
    },
    /** Each item, and each number that stands on a line of its own for another reason. */
    count(text: string): void {
      const item = itemOf(text);
      if (item?.number === undefined) return;
      const at = lists.findLastIndex((last) => comesAfter(last, item));
      lists = [...lists.slice(0, at === -1 ? undefined : at), item];
    },
  };
}

export type ListReader = ReturnType<typeof createListReader>;
