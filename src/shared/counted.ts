/** "1 step", "2 steps". Only for nouns whose plural ends in a plain s. */
export const counted = (count: number, noun: string): string => `${count} ${noun}${count === 1 ? '' : 's'}`;
