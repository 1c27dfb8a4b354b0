// Small arithmetic that many rules share.

export const clamp = (value: number, low: number, high: number) => Math.min(high, Math.max(low, value));

export const roundTo = (value: number, decimals: number) => Math.round(value * 10 ** decimals) / 10 ** decimals;

export const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0);

/** The upper of the two middle values for an even count; 0 for none. */
export const median = (values: readonly number[]) => values.toSorted((a, b) => a - b)[values.length >> 1] ?? 0;

/** The value when it is a number from `low` to `high`, else null. */
export function numberWithin(value: unknown, low: number, high: number): number | null {
  return typeof value === 'number' && value >= low && value <= high ? value : null;
}
