// Where an item of a list begins: at a sign, a letter, or a number with which a list begins or goes on counting. In "Set
// the dial to / 49. Then wait", no item begins.

const SIGN = /^\s*(?:\(?[a-z][.)]|[•◦▪●○–☐✓➢*+-])(?:\s|$)/i;
const NUMBER = /^\s*\(?((?:\d{1,3}\.)*)(\d{1,3})[.)](?:\s|$)/;

const numberOf = (text: string) => {
  const [, within = '', digits] = NUMBER.exec(text) ?? [];
  return digits === undefined ? undefined : { within, number: Number(digits) };
};

type Numbered = NonNullable<ReturnType<typeof numberOf>>;

/** With some slack, one number may be missing or be there twice. */
const comesAfter = (before: Numbered, { within, number }: Numbered, slack = 0) =>
  within === before.within && Math.abs(number - before.number - 1) <= slack;

/** Whether the second is the next item in the list of the first. */
export function isNextItem(first: string, second: string): boolean {
  const [before, next] = [numberOf(first), numberOf(second)];
  return before !== undefined && next !== undefined && comesAfter(before, next);
}

export function createListReader() {
  /** The last item of each list that may still go on, the innermost last. */
  let lists: Numbered[] = [];
  return {
    begins(text: string, slack?: number): boolean {
      const item = numberOf(text);
      return item ? item.number <= 1 || lists.some((last) => comesAfter(last, item, slack)) : SIGN.test(text);
    },
    /** Each item, and each number that stands on a line of its own for another reason. */
    count(text: string): void {
      const item = numberOf(text);
      if (!item) return;
      const at = lists.findLastIndex((last) => comesAfter(last, item));
      lists = [...lists.slice(0, at === -1 ? undefined : at), item];
    },
  };
}

export type ListReader = ReturnType<typeof createListReader>;
