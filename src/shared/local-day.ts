// Days in this computer's time zone.

/** What a stamp means. A bare day would be read as midnight in Greenwich, which west of it is the day before. */
export function momentOf(stamp: string): Date {
  const [day, ofMonth] = /^\d{4}-\d{2}-(\d{2})$/.exec(stamp) ?? [];
  const moment = new Date(day ? `${day}T00:00:00` : stamp);
  // The 30th of February is no day, and not the 1st of March.
  return day && moment.getDate() !== Number(ofMonth) ? new Date(Number.NaN) : moment;
}

/** The day of a moment as YYYY-MM-DD; the empty text when it is no moment. */
export function localDay(moment: Date | string | number): string {
  const time = typeof moment === 'string' ? momentOf(moment) : new Date(moment);
  if (Number.isNaN(time.getTime())) return '';
  return new Date(time.getTime() - time.getTimezoneOffset() * 60_000).toISOString().slice(0, 10);
}
