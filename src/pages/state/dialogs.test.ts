/*
 * Plays through the question queue and the toast the way a user would: questions are asked, the
 * front one is read from the store and answered, and the promises given to the askers are checked.
 * Asking and answering change the queue at once, so nothing has to be awaited in between. Time
 * passes only when the fake clock is advanced.
 */
import { expect, test } from 'vitest';
import { fakeClock } from '../../../test/support/fake-clock.ts';
import type { ConfirmRequest } from '../ui/question.ts';
import { createDialogsStore } from './dialogs.ts';

function setUp() {
  const clock = fakeClock();
  const dialogs = createDialogsStore(clock);
  const ask = (title: string, more?: Partial<ConfirmRequest>) => dialogs.ask({ title, description: '', ...more });
  const shown = () => dialogs.get().questions[0] ?? expect.fail('No question shows');
  return { clock, dialogs, ask, shown };
}

test('five questions at once all get an answer, also when the window closes in the middle', async () => {
  const { dialogs, ask, shown } = setUp();
  let applies = true;
  const answers = [
    ask('a'),
    ask('b', { stillApplies: () => applies }),
    ask('c'),
    ask('d'),
    ask('quit', { first: true }),
  ];
  // Nobody notices this while b waits behind a. Once a is answered, b reaches the front and is
  // cancelled unseen, which leaves c showing.
  applies = false;

  const quit = shown();
  expect(quit.request.title).toBe('quit');
  quit.answer('extra');
  quit.answer('confirm');
  expect(shown().request.title).toBe('a');
  shown().answer('confirm');
  expect(shown().request.title).toBe('c');
  dialogs.cancelQuestions();

  expect(await Promise.all(answers)).toEqual(['confirm', 'cancel', 'cancel', 'cancel', 'extra']);
  expect(dialogs.get().questions).toEqual([]);
});

test('a text counts only when it is confirmed', async () => {
  const { dialogs, shown } = setUp();
  const request = { title: 'Name', description: '', input: { label: 'Name', value: '' } };
  const texts = [dialogs.askForText(request), dialogs.askForText(request)];
  shown().answer('confirm', 'Kept');
  shown().answer('cancel', 'Dropped');
  expect(await Promise.all(texts)).toEqual(['Kept', null]);
});

test('a newer toast gets its whole time', async () => {
  const { clock, dialogs } = setUp();
  dialogs.toast('First');
  await clock.advance(2000);
  dialogs.toast('Second');
  // The timer of First was due 500 ms into this wait; the full 2500 ms are counted from Second
  // instead.
  await clock.advance(2499);
  expect(dialogs.get().toast).toEqual({ message: 'Second', shown: true });
  await clock.advance(1);
  expect(dialogs.get().toast.shown).toBe(false);
});
