/*
 * Checks the readers of model replies and the planning built on them, with literal JSON standing
 * in for the model. Bounds, tolerances and tie-breaks are probed at their edges, so changing a
 * limit in the code moves a result here. Only the batching cases are asynchronous; their fake call
 * hands out scripted replies in order.
 */
import { expect, test } from 'vitest';
import { triageInBatches } from './batches.ts';
import { parseHint } from './hint.ts';
import { planRanges } from './plan.ts';
import { agreeSplit, parseSplit } from './splits.ts';
import { buildRegionsTriageRequest, parseTriage } from './triage.ts';

/**
 * Takes unknown so that a reply can carry strings, null or far too large numbers; range is for
 * values already read.
 */
const found = (start: unknown, end: unknown, title = '') => ({ title, start, end });
const range = (start: number, end: number, title = '') => ({ title, start, end });

test('what the model marks is cut to the stretch, and what is too short or no range is dropped', () => {
  // Against 100–200, 80–99 ends before it starts once cut, 150–164.9 falls just short of 15 s, and
  // 185–1e9 is cut to exactly 15 s and stays.
  const procedures = [
    found(80, 99),
    found(80, '130', ' A\n task '),
    found(150, 164.9),
    found(185, 1e9),
    found(null, 150),
    7,
  ];
  expect(parseTriage(JSON.stringify({ procedures, detours: 'none' }), { start: 100, end: 200 })).toEqual({
    procedures: [found(100, 130, 'A task'), found(185, 200)],
    detours: [],
  });
  expect(parseTriage('{"procedures": {}}', { start: 0, end: 1 })).toBeNull();
});

test.each([
  ['leaves one out', ['{"excerpt_1": {"procedures": []}, "excerpt_3": {"procedures": []}}'], [1]],
  ['is a list', ['{"excerpts": [{"excerpt": "2", "procedures": []}]}'], [0, 2]],
  ['is unreadable twice', ['No.', '{"procedures": []}'], [0, 1, 2]],
])('when the reply for three stretches %s, the others are asked about alone', async (_, replies, alone) => {
  const excerpts = [0, 1, 2].map((start) => ({ region: { start, end: 99, events: 6 }, transcript: '' }));
  const askedAlone: number[] = [];
  const answers = await triageInBatches(excerpts, {
    duration: 99,
    // A call beyond the scripted replies fails, so a reply with gaps must not lead to a second
    // joint request.
    call: async () => replies.shift() ?? expect.unreachable(),
    // The push records which stretch was asked about alone; n only gives it a place in the
    // expression.
    askOne: async ({ region }) => ({ procedures: [], detours: [], n: askedAlone.push(region.start) }),
    onReject() {},
  });
  expect([answers.length, askedAlone, replies]).toEqual([3, alone, []]);
});

test('only a stretch that shows nothing new is judged beside the others', () => {
  const excerpts = [6, 0].map((events) => ({ region: { start: 0, end: 60, events }, transcript: '' }));
  const [block] = buildRegionsTriageRequest(excerpts, 120).content;
  const asked = JSON.stringify(block).split('Excerpt ').slice(1);
  expect(asked.map((excerpt) => excerpt.includes('beside the others'))).toEqual([false, true]);
});

// The median of 95, 100 and 110 is 100. 125 and 75 lie too far from the others, null votes for one
// task, 25 leaves a part under 30 s, and 170 leaves only three keyframes in the last part.
test.each([
  [
    [100, 110, 95],
    [0, 100],
  ],
  [[100, 125, 75], [0]],
  [[100, 100, null], [0]],
  [[25, 25, 25], [0]],
  [[170, 170, 170], [0]],
])('votes for cuts at %j give parts that start at %j', (cuts, starts) => {
  const whole = range(0, 200);
  const keyframes = Array.from({ length: 20 }, (_, at) => at * 10);
  const votes = cuts.map((cut) => JSON.stringify({ tasks: cut ? [found(cut, 300), found(-5, cut)] : [whole] }));
  const answers = votes.map((vote) => parseSplit(vote, whole, keyframes) ?? []);
  expect(agreeSplit(answers, whole).map(({ start }) => start)).toEqual(starts);
});

test('each screen goes to the nearest procedure, overlapping ones being one', () => {
  // 55 is 5 s from both A and the merged B and C, and the earlier one wins. 130 is just within the
  // 10 s margin, 131 is not, and 30 lies in the detour.
  const procedures = [range(60, 90, 'B'), range(10, 50, 'A'), range(89, 120, 'C'), range(300, 320, 'Empty')];
  expect(planRanges({ procedures, detours: [range(20, 30)] }, [0, 30, 55, 56, 130, 131])).toEqual([
    { ...range(10, 50, 'A'), frames: [0, 55] },
    { ...range(60, 120, 'B; C'), frames: [56, 130] },
  ]);
});

test('a hint’s match drops repeats and unknown numbers', () => {
  expect(parseHint('{"match": [4, 2, 2, 0, 9, 1.5, null]}', 5)).toEqual([1, 3]);
  expect(parseHint('{"why": "None."}', 5)).toBeNull();
});
