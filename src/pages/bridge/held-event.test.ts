/*
 * Drives `holdingUntilHeard` with a fake kit whose `listen` hands its callback to the test, so
 * that events can be fired before and after somebody subscribes.
 */
import { expect, test } from 'vitest';
import { holdingUntilHeard } from './held-event.ts';

test('the newest event that came too early reaches the first listener, once', async () => {
  let arrive = (_: unknown) => {};
  const kit = holdingUntilHeard(
    {
      publish() {},
      tell() {},
      ask: async () => null,
      pathOfFile: async () => '',
      listen(_, run) {
        arrive = run;
        return () => {};
      },
    },
    'deep-link',
  );
  const heard: unknown[] = [];
  arrive('older');
  arrive('newer');

  // Leaves before the queued delivery runs, so it must hear nothing and 'newer' must go to the
  // next listener.
  kit.listen('deep-link', () => heard.push('left at once'))();
  kit.listen('deep-link', (link) => heard.push(link));
  await Promise.resolve();
  kit.listen('deep-link', (link) => heard.push(`second: ${link}`));
  await Promise.resolve();
  arrive('live');

  expect(heard).toEqual(['newer', 'live', 'second: live']);
});
