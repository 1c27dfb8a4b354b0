/*
 * Shows that `installUpdate` sends no install request while typed text has not been built into an
 * SOP, and sends one as soon as that text is emptied.
 */
import { expect, test } from 'vitest';
import { editing } from '../../../test/support/pages/editing.ts';
import { installUpdate } from './updates.ts';

test('an update does not restart over material that lives only in the page, and says what to do', async () => {
  const { app, main, toasts } = await editing();
  main.answer('updates-install', () => ({ ok: true }));
  app.stores.capture.setTextValue('First I opened the valve.');
  await installUpdate(app);
  expect([main.calls('updates-install'), toasts.at(-1)]).toEqual([[], expect.stringContaining('under New SOP')]);
  app.stores.capture.setTextValue('');
  await installUpdate(app);
  expect(main.calls('updates-install')).toHaveLength(1);
});
