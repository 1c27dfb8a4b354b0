/** The day of a moment as YYYY-MM-DD, in this computer's time zone; the empty text when it is no moment. */
export function localDay(moment: Date | string | number): string {
  const time = new Date(moment);
  if (Number.isNaN(time.getTime())) return '';
  return new Date(time.getTime() - time.getTimezoneOffset() * 60_000).toISOString().slice(0, 10);
}
