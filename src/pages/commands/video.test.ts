/*
 * Checks that cancelling a review with two blurs sends nothing until the question is confirmed,
 * while one without blurs needs no question: one request from each makes the two counted last.
 */
import { expect, test } from 'vitest';
import { editing } from '../../../test/support/pages/editing.ts';
import { cancelVideoReview } from './video.ts';

test('a review in which something was blurred is not cancelled by one click', async () => {
  const { app, main, answer } = await editing();
  main.answer('video-import-cancel', () => ({ ok: true }));
  const requests = () => main.calls('video-import-cancel').length;
  await Promise.all([cancelVideoReview(app, 2), answer('cancel')]);
  expect(requests()).toBe(0);
  await Promise.all([cancelVideoReview(app, 2), answer('confirm')]);
  await cancelVideoReview(app, 0);
  expect(requests()).toBe(2);
});
