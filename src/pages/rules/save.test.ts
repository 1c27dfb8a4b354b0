/*
 * Checks the decisions around saving with small fakes in place of real saves and questions. The
 * first tests drive the two loops to their limits, where a save keeps failing or the work never
 * becomes clean. The others go through what counts as a blank SOP and when a new version may be
 * started.
 */
import { expect, test, vi } from 'vitest';
import { fakeStep } from '../../../test/support/pages/sample-library.ts';
import { isBlankSop, newVersionAvailability, saveBeforeLeave, settleSaves } from './save.ts';

const broken = () => Promise.reject(new Error('broken'));

test('a leave never ends in a loss by itself: not when the question breaks, nor when the retries run out', async () => {
  // Both promises reject: the failed save leads to the question, and the failed question counts as
  // "stay".
  expect(await saveBeforeLeave({ save: broken, ask: broken })).toBe('stay');
  const save = vi.fn(async () => false);
  // An endless "retry" is cut off after 20 saves, the limit inside saveBeforeLeave.
  expect([await saveBeforeLeave({ save, ask: async () => 'retry' }), save.mock.calls.length]).toEqual(['stay', 20]);
});

test('an SOP that is changed again during every save does not count as settled', async () => {
  expect(await settleSaves({ isDirty: () => true, inFlight: () => null, save: async () => true })).toBe(false);
});

test.for([
  [{ title: ' Untitled SOP ', overview: ' ' }, true],
  [{ title: 'Vat' }, false],
  [{ overview: 'Weekly.' }, false],
  [{ warnings: [''] }, false],
  [{ steps: [fakeStep('', 0)] }, false],
  [{ category: 'General', tags: ['General'] }, true],
  [{ tags: ['General', 'Vat'] }, false],
] satisfies [Partial<Parameters<typeof isBlankSop>[0]>, boolean][])('blank: %j', ([fields, blank]) => {
  // Each case overrides one or two fields of an otherwise blank SOP.
  expect(isBlankSop({ title: '', overview: '', warnings: [], steps: [], category: '', tags: [], ...fields })).toBe(
    blank,
  );
});

test.for([
  [true, { instruction: ' ' }, 'Add content'],
  [false, { frame_path: '/a.png' }, 'Finish this version first'],
  [true, { notes: 'Slowly.' }, ''],
  [true, { heading: 'Rinse' }, ''],
] as const)('a new version when established is %s and the step has %j', ([established, step, why]) => {
  const { enabled, reason } = newVersionAvailability(established, [fakeStep(step, 0)]);
  // An empty `why` stands for the enabled case; startsWith('') is true for any text, so there only
  // `enabled` is really tested.
  expect([enabled, reason.startsWith(why)]).toEqual([why === '', true]);
});
