/*
 * Sends operations into a fresh review state and compares its answers and its list of blurs. Where
 * the payload itself matters it goes through `cleanOp` first, as it does when the page sends it;
 * elsewhere the typed operation goes in directly. Blurs are numbered in the order in which they
 * are made, so the first one in each test is b1.
 */
import { expect, test } from 'vitest';
import type { PrivacyOp } from '../../../shared/privacy-review.ts';
import { cleanOp } from './requests.ts';
import { createReviewState } from './review-state.ts';

const NO_BOX = 'Draw a box on one of the screens.';

// The rows sit just past the limits: a width of 1 where 2 is the least, 20,000 where numbers must
// stay below it, 201 characters where 200 fit. An object among the numbers turns into NaN, and
// three numbers are no box at all.
test.each<[unknown, string]>([
  [{ op: 'add-box', t: 1, box: [0, 0, 1, 10] }, NO_BOX],
  [{ op: 'add-box', t: 1, box: [20_000, 0, 10, 10] }, NO_BOX],
  [{ op: 'add-box', t: 1, box: [-1, 0, 10, 10] }, NO_BOX],
  [{ op: 'add-box', t: 1, box: [0, 0, 10] }, NO_BOX],
  [{ op: 'add-box', t: 1, box: [0, {}, 10, 10] }, NO_BOX],
  [{ op: 'add-box', t: 7, box: [0, 0, 10, 10] }, NO_BOX],
  [{ op: 'add-text', text: ' a ' }, 'Type at least two characters.'],
  [{ op: 'add-text', text: 'a'.repeat(201) }, 'That is 201 characters. Blur at most 200 at a time, in parts.'],
  [{ op: 'toggle', id: 'b2', on: false }, 'That blur is no longer here.'],
  [{ op: 'toggle', id: 'b1' }, 'Choose a screen.'],
  [{ op: 'toggle', id: 'b1', item: '__proto__', t: 1, k: 0 }, 'That is no longer part of this blur.'],
  [{ op: 'toggle', id: 'b1', item: 'other', seg: 0, start: 0 }, 'That is no longer part of this blur.'],
  [{ op: 'restore', id: 'b1' }, 'That blur cannot be brought back.'],
])('%j is refused and changes nothing', (payload, error) => {
  const state = createReviewState({ frames: [1, 2] });
  state.op({ op: 'add-text', text: 'Jane' });
  const before = state.snapshot();
  const op = cleanOp(payload);
  expect(op && state.op(op)).toEqual({ ok: false, error });
  // The snapshot carries the revision, so a refusal that sent a patch would fail here as well.
  expect(state.snapshot()).toEqual(before);
});

test('what is no operation is unusable', () => {
  const payloads = [null, [], { op: 'constructor' }, { op: 'add-text', text: 'a'.repeat(10_001) }];
  expect(payloads.map(cleanOp)).toEqual([null, null, null, null]);
});

test('a text that is blurred already is switched on again, not added twice', () => {
  const state = createReviewState({ frames: [1] });
  state.op({ op: 'add-text', text: '  Jane   Doe ' });
  state.op({ op: 'toggle', id: 'b1', on: false });
  expect(state.op({ op: 'add-text', text: 'jane doe' })).toMatchObject({ existing: true });
  expect(state.list()).toMatchObject([{ id: 'b1', text: 'Jane Doe', on: true }]);
});

test('a full review takes a new blur, or an old one back, only after another has gone', () => {
  const state = createReviewState({ frames: [1], maxBlurs: 1 });
  const box: PrivacyOp = { op: 'add-box', t: 1, box: [10.4, 20.6, 30.5, 40] };
  // The refused second box uses up no number, but the removed b1 keeps its own, so the third
  // becomes b2. Bringing b1 back then fails, as b2 fills the only place.
  const ops: PrivacyOp[] = [box, box, { op: 'remove', id: 'b1' }, box, { op: 'restore', id: 'b1' }];
  expect(ops.map((op) => state.op(op).ok)).toEqual([true, false, true, true, false]);
  expect(state.list()).toMatchObject([{ id: 'b2', box: [10, 21, 31, 40] }]);
});
