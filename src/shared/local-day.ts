// Days in this computer's time zone.

/** What a stamp means. A bare day would be read as midnight in Greenwich, which west of it is the day before. */
export const momentOf = (stamp: string): Date =>
  new Date(/^\d{4}-\d{2}-\d{2}$/.test(stamp) ? `${stamp}T00:00:00` : stamp);

/** The day of a moment as YYYY-MM-DD; the empty text when it is no moment. */
export function localDay(moment: Date | string | number): string {
  const time = typeof moment === 'string' ? momentOf(moment) : new Date(moment);
  if (Number.isNaN(time.getTime())) return '';
  return new Date(time.getTime() - time.getTimezoneOffset() * 60_000).toISOString().slice(0, 10);
}
