// Dates as exported files print them.

import { momentOf } from '../../shared/local-day.ts';

const LONG = { year: 'numeric', month: 'long', day: 'numeric' } as const;

/** "March 5, 2024", in local time; the empty text for what is no date. */
export function formatDateForLocale(value: string, locale: string, form: Intl.DateTimeFormatOptions = LONG): string {
  const date = momentOf(value);
  return Number.isNaN(date.getTime()) ? '' : date.toLocaleDateString(locale, form);
}

/** What is no date is shown as it is stored. */
export const formatDate = (value: string, locale: string): string => formatDateForLocale(value, locale) || value;

/** "Mar 5, 2024". */
export const formatMediumDate = (value: string): string =>
  formatDateForLocale(value, 'en-US', { ...LONG, month: 'short' }) || value;
