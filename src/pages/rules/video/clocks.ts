// Counts, lengths and times of a video import, in words and as clocks. What does not apply is the empty text.

import { minuteClock } from '../../../shared/video-import.ts';

/** An estimate from less than this would only jump about. */
const LEAST_SPENT_MS = 3000;

export const countNoun = (count: number, word: string, plural = `${word}s`): string =>
  `${count} ${count === 1 ? word : plural}`;

/** The texts that say something, with a dot between them. */
export const dotted = (...texts: (string | false | undefined)[]): string => texts.filter(Boolean).join(' · ');

export const percentOf = (done: number, total: number): number => (total > 0 ? Math.round((100 * done) / total) : 0);

export function formatSeconds(ms: number): string {
  if (!Number.isFinite(ms) || ms < 0) return '';
  const seconds = Math.round(ms / 1000);
  const minutes = Math.floor(seconds / 60);
  if (minutes === 0) return `${seconds} s`;
  if (minutes >= 60) return `${Math.floor(minutes / 60)} h ${minutes % 60} min`;
  return seconds % 60 === 0 ? `${minutes} min` : `${minutes} min ${seconds % 60} s`;
}

export function timeLeftLabel(ms: number | null | undefined): string {
  if (!ms || !Number.isFinite(ms) || ms < 0) return '';
  const seconds = Math.max(1, Math.round(ms / 1000));
  return seconds < 60 ? `${seconds} s left` : `${Math.ceil(seconds / 60)} min left`;
}

export function estimateRemainingMs(done: number, total: number, startedAt: number | null | undefined, now: number) {
  const spent = now - (startedAt ?? now);
  return total > 0 && done > 0 && spent >= LEAST_SPENT_MS ? Math.max(0, (spent / done) * (total - done)) : null;
}

/** "2:05", and from an hour "1:02:05". */
export function durationClock(ms: number): string {
  const seconds = ms > 0 ? Math.floor(ms / 1000) : 0;
  if (seconds < 3600) return minuteClock(seconds);
  return `${Math.floor(seconds / 3600)}:${minuteClock(seconds % 3600).padStart(5, '0')}`;
}

export const secondsClock = (seconds: number): string => durationClock(Math.round(seconds) * 1000);

export const roundClock = (seconds: number): string => minuteClock(Math.max(0, Math.round(seconds)));
