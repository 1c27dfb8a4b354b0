/*
 * Runs an editing session against stubbed main-process replies and a clock moved by hand, to check
 * how library news and a request to quit treat unsaved text. The first two tests start the
 * subscriptions and then the app, because they emit news; the last calls the quit command
 * directly.
 */
import { expect, test } from 'vitest';
import { editing } from '../../../test/support/pages/editing.ts';
import { failure } from '../../shared/reply.ts';
import { startEvents } from './events.ts';
import { leavePlace, quitWithUnsaved } from './leave.ts';
import { appStartup } from './startup.ts';

test('words that could not be saved for an hour go to the library as soon as it is back', async () => {
  const { app, main, clock, type, state } = await editing();
  startEvents(app, new EventTarget());
  await appStartup(app);
  const plugIn = main.answer('document-save', () => failure('The library folder can’t be reached.'));
  type(' Slowly.');
  await clock.advance(3_600_000);
  plugIn();
  // A working folder alone changes nothing after this second hour, so only the news below can
  // restart the save.
  await clock.advance(3_600_000);
  expect(state().docStatus).toBe('save-error');

  main.emit('library-changed');
  await clock.advance(0);
  expect(state().docStatus).toBe('saved');
});

test('behind the editor the library is not listed again; on return it is', async () => {
  const { app, main, clock, type } = await editing();
  startEvents(app, new EventTarget());
  await appStartup(app);
  const listings = () => main.calls('library-list').length;
  const before = listings();
  type(' Slowly.');
  await clock.advance(5000);
  main.emit('library-changed');
  await clock.advance(5000);
  expect(listings()).toBe(before);

  await leavePlace(app);
  expect(listings()).toBe(before + 1);
});

test('the question before closing gives the reason that the save gave', async () => {
  const { app, main, clock, type } = await editing();
  main.answer('document-save', () => failure('This folder is read-only.'));
  type('x');
  // Not awaited, because it waits for an answer to the question that this test only reads.
  void quitWithUnsaved(app);
  await clock.advance(0);
  expect(app.stores.dialogs.get().questions[0]?.request.description).toMatch(/^This folder is read-only\. Try saving/);
});
