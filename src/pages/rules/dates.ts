// Dates as people read them. An unreadable date gives the empty text.

import { momentOf } from '../../shared/local-day.ts';

const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];
const LONG = { year: 'numeric', month: 'long', day: 'numeric' } as const;

function localDate(stamp: string, form: Intl.DateTimeFormatOptions, locale?: string): string {
  const date = momentOf(stamp);
  if (Number.isNaN(date.getTime())) return '';
  try {
    return date.toLocaleDateString(locale, form);
  } catch {
    return date.toLocaleDateString(undefined, form);
  }
}

/** "September 4, 2025", in the reader's time zone, and in their language unless a usable `locale` is given. */
export const longLocalDate = (stamp: string, locale?: string): string => localDate(stamp, LONG, locale);

/** "Mar 5, 2024": the date as it is written in the stamp, the same on every computer. */
export function formatShortDate(stamp: string): string {
  const [, year, month, day] = /^(\d+)-(\d+)-(\d+)/.exec(stamp) ?? [];
  if (!year) return '';
  const name = MONTHS[Number(month) - 1];
  return name ? `${name} ${Number(day)}, ${year}` : `${Number(month)}/${Number(day)}/${year}`;
}

/** "3/5/24" of "2024-03-05", where there is little room. */
export function formatTightDate(date: string): string {
  const [year = '', month, day] = date.split('-');
  return `${Number(month)}/${Number(day)}/${year.slice(-2)}`;
}

/** "Mar 5, 2024", in the reader's own language and time zone. */
export const shortLocalDate = (stamp: string): string => localDate(stamp, { ...LONG, month: 'short' });

/** With the time of day, unless that is midnight: then only a day was meant. */
export function historyTime(stamp: string): string {
  const [day, time] = [shortLocalDate(stamp), momentOf(stamp)];
  if (!day || time.getTime() === new Date(time).setHours(0, 0, 0, 0)) return day;
  return `${day} · ${time.toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' })}`;
}

/** "Mar 5, 2024, 9:05 AM", in the reader's own language and time zone. */
export const formatActivityTime = (stamp: string): string =>
  localDate(stamp, { ...LONG, month: 'short', hour: 'numeric', minute: '2-digit' });
