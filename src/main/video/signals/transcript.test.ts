/*
 * Exercises attachSpeech and transcriptLines on one shared list of segments.
 */
import { expect, test } from 'vitest';
import { attachSpeech, transcriptLines } from './transcript.ts';

/**
 * The times sit on the borders: 20 − 8 = 12 shuts out the segment ending at 12, and 30 + 1.5 =
 * 31.5 shuts out the one starting at 31.5.
 */
const SEGMENTS = [
  { start: 5, end: 12, text: 'Hello.' },
  { start: 12.5, end: 15, text: 'Click Save' },
  { start: 21, end: 23, text: 'and wait.' },
  { start: 31.5, end: 33, text: 'Done.' },
];

test('speech near a keyframe belongs to it, and may belong to the next one too', () => {
  const heard = attachSpeech([{ t: 20 }, { t: 30 }], SEGMENTS).map(({ speech }) => speech);
  expect(heard).toEqual(['Click Save and wait.', 'and wait.']);
  expect(attachSpeech([{ t: 20 }, { t: 30 }], SEGMENTS, 40).at(-1)?.speech).toBe('and wait. Done.');
});

test('a transcript has one line for each segment', () => {
  expect(transcriptLines(SEGMENTS.slice(0, 2))).toBe('[5.0-12.0] Hello.\n[12.5-15.0] Click Save');
});
