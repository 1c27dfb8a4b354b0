// The pattern of a cover, as it is burnt into pictures and as pages draw it.

/** In pixels of the picture, a stripe lies wherever (x + y) mod `HATCH_PERIOD` is under `HATCH_WIDTH`. */
export const HATCH_PERIOD = 10;
export const HATCH_WIDTH = 4;
const HATCH_SHIFT = 31;

export function hatchColours(mean: readonly number[]): { base: number[]; stripe: number[] } {
  const toByte = (value: number) => Math.min(255, Math.max(0, Math.round(value)));
  const base = mean.map(toByte);
  const [red = 0, green = 0, blue = 0] = base;
  const isLight = (0.2126 * red + 0.7152 * green + 0.0722 * blue) / 255 >= 0.5;
  return { base, stripe: base.map((value) => toByte(value + (isLight ? -HATCH_SHIFT : HATCH_SHIFT))) };
}
