// The records of step writing.

import { fieldsOf } from '../../../../shared/plain.ts';
import type { ReviewNotice } from '../../../../shared/video-import.ts';
import { cleanLine } from '../asking/request.ts';
import { cleanTags } from './tags.ts';

export const MAX_INSTRUCTION = 600;
export const MAX_NOTE = 300;

/**
 * Frozen because this one object is handed out by reference, so a change made through one
 * procedure would show in the others.
 */
export const REVIEW_CLEANUP: ReviewNotice = Object.freeze({
  code: 'cleanup-incomplete',
  notice: 'Automatic cleanup didn’t finish — review this one.',
});
export const REVIEW_SPLIT: ReviewNotice = Object.freeze({
  code: 'split-unsettled',
  notice: 'Couldn’t settle how to split this session — review this one.',
});

export interface WritingFrame {
  /** From 1, within its procedure. */
  n: number;
  /**
   * In seconds, as `frameClock` takes it: 3600 becomes "60:00", since the minutes aren't carried
   * over into hours.
   */
  t: number;
  speech: string;
}

export interface DraftStep {
  /** The first gives the step its picture. */
  frames: [WritingFrame, ...WritingFrame[]];
  instruction: string;
  notes: string;
}

export interface Head {
  title: string;
  purpose: string;
  overview: string;
  tags: string[];
}

/**
 * `review` is there only when something is left for the user to check. When two parts are folded,
 * the receiver's notice wins and the other's fills in only if it has none.
 */
export interface WrittenSop extends Head {
  steps: DraftStep[];
  review?: ReviewNotice;
}

export function readHead(entry: unknown): Head {
  const { title, purpose, overview, tags } = fieldsOf(entry);
  return {
    title: cleanLine(title, 200),
    purpose: cleanLine(purpose, 600),
    overview: cleanLine(overview, 1200),
    tags: cleanTags(tags),
  };
}

/**
 * Goes through `readHead` with no entry, so that the four head fields come from the same cleaning
 * as a head that was read.
 */
export const untitled = (steps: DraftStep[]): WrittenSop => ({ ...readHead(null), steps });

/** What several steps have to say beside their instruction, for the one that takes their place. */
export const notesOf = (steps: readonly DraftStep[]): string =>
  [...new Set(steps.map(({ notes }) => notes).filter(Boolean))].join(' ');

/**
 * An empty task gives "Task: the task shown."
 */
export const taskLine = (task: string): string => `Task: ${task || 'the task shown'}.`;

/** "01:15" */
export const frameClock = (t: number): string =>
  [t / 60, t % 60].map((part) => String(Math.floor(part)).padStart(2, '0')).join(':');
