import { expect, test } from 'vitest';
import { editing } from '../../../test/support/pages/editing.ts';
import { failure } from '../../shared/reply.ts';
import { startEvents } from './events.ts';
import { appStartup } from './startup.ts';

test('words that could not be saved for an hour go to the library as soon as it is back', async () => {
  const { app, main, clock, type, state } = await editing();
  startEvents(app, new EventTarget());
  await appStartup(app);
  const plugIn = main.answer('document-save', () => failure('The library folder can’t be reached.'));
  type(' Slowly.');
  await clock.advance(3_600_000);
  plugIn();
  await clock.advance(3_600_000);
  expect(state().docStatus).toBe('save-error');

  main.emit('library-changed');
  await clock.advance(0);
  expect(state().docStatus).toBe('saved');
});
