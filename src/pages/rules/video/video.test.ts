/*
 * Checks the words that an import shows in its header, dock card, stage list, notices and
 * timeline. Sample jobs are built at a fixed time and passed to the pure functions that make these
 * texts, so no test depends on the real clock. Several tests give one job to two functions, or two
 * snapshots to one, because the texts must agree with each other and change at the right step.
 */
import { expect, test } from 'vitest';
import { failed, GO, importAt, importEnded } from '../../../../test/support/pages/sample-import.ts';
import type { ImportJob } from '../../../shared/video-import.ts';
import { durationClock, formatSeconds, timeLeftLabel } from './clocks.ts';
import { videoDockModel } from './dock.ts';
import { videoJobNotice } from './phases.ts';
import { screenHeader, screenStages } from './screen.ts';
import { timelineModel } from './timeline.ts';

/**
 * Both the builder and the functions under test get this time, so elapsed and remaining times come
 * out the same on each run.
 */
const NOW = 1_000_000;
const at = (last: Parameters<typeof importAt>[0], fields?: Partial<ImportJob>) => importAt(last, fields, NOW);
const go = { ...GO, privacy: 'manual' } as const;
/**
 * Takes the number of screens read out of 40, so 2.5 points per screen make 100 at the end. 39 is
 * the last value with a running scan and 40 the first without one. The estimate of 61 s shows as
 * "2 min left".
 */
const checking = (done: number) =>
  at('judging', {
    go,
    awaiting: 'privacy',
    privacy: { frames: 40, rev: 1, blurs: 3, matching: 0 },
    scan: { total: 40, done, startedAt: 0, pct: done * 2.5, etaMs: 61_000 },
  });

test('times in words', () => {
  // Rounds to the nearest second before it splits off the minutes: 59,499 ms stays at 59 s, while
  // 59,500 ms becomes 60 s and so "1 min", not "60 s".
  expect([59_499, 59_500, 61_000, 3_600_000, -1].map(formatSeconds)).toEqual([
    '59 s',
    '1 min',
    '1 min 1 s',
    '1 h 0 min',
    '',
  ]);
  // Minutes are rounded up, so 61 s reads as 2 min. 400 ms is lifted to 1 s, while 0 stands for no
  // estimate and gives no text.
  expect([400, 60_000, 61_000, 0].map(timeLeftLabel)).toEqual(['1 s left', '1 min left', '2 min left', '']);
  // A clock rounds down, so a millisecond short of the hour still shows 59:59. NaN fails the test
  // for more than 0 and counts as zero.
  expect([3_599_999, 3_725_000, Number.NaN].map(durationClock)).toEqual(['59:59', '1:02:05', '0:00']);
});

test.each([
  [at('picture', { go: null }), 'Reading on this computer · 40%. Nothing is sent until you start.', 'onboarding.mp4'],
  [at('picture'), 'About 15 s left. Then we write your SOPs.', '0:10 so far · 15 s left'],
  [at('transcript', { waitingFor: 'The model is 30% here.' }), 'The model is 30% here.', '0:20 so far'],
  [at('judging', { go }), 'Then you check it.', '0:30 so far'],
  [checking(12), /40 screens to check\.$/, '0:30 so far · 2 min left · 3 blurs kept'],
  [checking(40), /^Nothing has been sent yet/, '40 screens · 3 blurs kept · 0:30 so far'],
  [at('generate'), 'About 10 s left · 2 procedures · 20 of 60 screens written', '0:50 so far · 10 s left'],
  [importEnded({ state: 'done' }, 2), 'Took 1 min 1 s for a 10 min video', 'From onboarding.mp4'],
  [importEnded(failed(false), 0), 'The service is away. Nothing was added.', 'onboarding.mp4 · nothing was added'],
  [importEnded(failed(false), 1), 'The service is away. 1 SOP waits in Review.', 'onboarding.mp4 · 1 SOP in Review'],
])('the screen and the dock tell the same job (%#)', (job, sub, line) => {
  // A string may match any part of the line; the patterns with an anchor tie the text to its start
  // or end.
  expect(screenHeader(job, NOW).sub).toMatch(sub);
  // Passed as not seen, since a finished or failed import would otherwise have no card to compare.
  expect(videoDockModel(job, false, NOW)?.line).toBe(line);
});

test('a paused import stays in the dock when it has been seen, and an ended one does not', () => {
  // Both jobs are passed as seen. The retry that is still possible makes the difference.
  const kinds = [failed(true), failed(false)].map((ending) => videoDockModel(importEnded(ending, 0), true, NOW)?.kind);
  expect(kinds).toEqual(['paused', undefined]);
});

test('only one stage is the current one, also while the user is waited for', () => {
  const current = (job: ImportJob) => screenStages(job).flatMap(({ key, state }) => (state === 'now' ? key : []));
  const jobs = [
    at('judging', { go: null }),
    checking(12),
    at('judging', { go, checked: { blurs: 3 } }),
    at('generate'),
  ];
  // In turn: not started, awaiting the check, checked, and writing. The first three all stand in
  // the judging stage, yet the current row differs. Comparing whole lists also catches a second
  // current row.
  expect(jobs.map(current)).toEqual([['start'], ['check'], ['judging'], ['writing']]);
});

test.each([
  [checking(39), checking(40), 'Ready to check. Your blurs are on every screen.'],
  [checking(40), checking(40), ''],
  [at('generate'), importEnded({ state: 'done' }, 1), '1 SOP from onboarding.mp4 is ready for review.'],
  [at('generate'), importEnded(failed(false), 2), 'The import of onboarding.mp4 didn’t finish. 2 SOPs wait in Review.'],
  [at('generate'), importEnded({ state: 'cancelled' }, 0), ''],
  [at('generate', { id: 'v0' }), importEnded({ state: 'done' }, 1), ''],
])('notices (%#)', (before, job, notice) => {
  // The pairs cover a step that happens, one that does not, and a snapshot with another id, which
  // must stay silent even though the new job is done.
  expect(videoJobNotice(before, job)).toBe(notice);
});

test('the timeline joins slices that nearly touch, and tells written procedures from offered ones', () => {
  const marks = { saved: [], hashes: [], pos: null };
  // Out of order on purpose, as slices are sorted before joining. The video lasts 600 s, so a gap
  // of up to 6 s is bridged: 60 to 66 just joins, and 0 to 120 becomes 0 to 20 percent. The end at
  // 900 s is held at 100.
  const reads = [
    { start: 66, end: 120 },
    { start: 0, end: 60 },
    { start: 300, end: 900 },
  ];
  expect(timelineModel(at('picture'), reads, marks).bars).toMatchObject([
    { start: 0, end: 20 },
    { start: 50, end: 100 },
  ]);
  const job = at('plan');
  // Overlaps the second procedure and not the first, so one is written and the other offered. An
  // empty list would count both as chosen.
  job.timeline.chosen = [{ start: 400, end: 560 }];
  // The same reads are passed again but give no bars, because the job is past reading.
  expect(timelineModel(job, reads, marks).bars.map(({ kind }) => kind)).toEqual([
    'activity',
    'activity',
    'offered',
    'procedure',
  ]);
});
