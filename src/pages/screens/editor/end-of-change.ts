/** The place in `after` where the one change ends that has made it of `before`. */
export function endOfChange(before: string, after: string): number {
  // By whole characters: a caret inside an emoji would tear it.
  const [was, is] = [[...before], [...after]];
  const shorter = Math.min(was.length, is.length);
  let head = 0;
  while (head < shorter && was[head] === is[head]) head++;
  let tail = 0;
  while (tail < shorter - head && was.at(-1 - tail) === is.at(-1 - tail)) tail++;
  return is.slice(0, is.length - tail).join('').length;
}
