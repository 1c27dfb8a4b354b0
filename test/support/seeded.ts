/** Random numbers from 0 to 1 that are the same for the same seed, so that a failed run can be played again. */
export function seeded(seed: number) {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    const mixed = Math.imul(state ^ (state >>> 15), state | 1);
    const again = mixed ^ (mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61));
    return ((again ^ (again >>> 14)) >>> 0) / 2 ** 32;
  };
}

/** Whole numbers from 0 to below the one given. */
export function seededDice(seed: number) {
  const random = seeded(seed);
  return { below: (limit: number) => Math.floor(random() * limit) };
}
