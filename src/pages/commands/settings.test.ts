/*
 * Moves a started app's clock by hand and compares what the fake main process was sent with what
 * the store holds. The cases follow a change from the waiting patch, through the delayed save, to
 * the record that comes back.
 */
import { expect, test } from 'vitest';
import { startedApp } from '../../../test/support/pages/started-app.ts';
import { failure } from '../../shared/reply.ts';
import { changeSettings } from './settings.ts';

const UNMANAGED = { orgId: null, orgName: null, fields: {} };

test('only what changed is sent, once, a second after the last change', async () => {
  const { app, main, clock } = await startedApp();
  changeSettings(app, { appearance: 'light', exportHints: false });
  // One millisecond short of the delay, and the second change starts the wait anew: 1998 ms after
  // the first change nothing is sent. The patch then carries both, with `dark` in place of
  // `light`.
  await clock.advance(999);
  changeSettings(app, { appearance: 'dark' });
  await clock.advance(999);
  expect(main.calls('prefs-save')).toEqual([]);
  await clock.advance(60_000);
  expect(main.calls('prefs-save')).toEqual([[{ appearance: 'dark', exportHints: false }]]);
});

test('no record that arrives puts a newer change back', async () => {
  const { app, main, clock, settle } = await startedApp();
  const saves = main.hold('prefs-save');
  changeSettings(app, { default_author: 'In' });
  await clock.advance(1000);
  // The held save carries `In`, so its record comes back older than this value, which still waits
  // in the patch.
  changeSettings(app, { default_author: 'Ines' });
  (await saves.next()).release();
  await settle();
  main.device.prefs.exportFormat = 'pdf';
  main.emit('managed-settings-changed', UNMANAGED);
  await settle();
  expect(app.stores.settings.get().prefs).toMatchObject({ default_author: 'Ines', exportFormat: 'pdf' });
});

test('closing the window sends what is waiting, and what failed before', async () => {
  const { app, main, clock, windowEvent } = await startedApp();
  const mend = main.answer('prefs-save', () => failure('The disk is full.'));
  changeSettings(app, { appearance: 'dark' });
  await clock.advance(1000);
  mend();
  changeSettings(app, { exportHints: false });
  await windowEvent('pagehide');
  expect(main.device.prefs).toMatchObject({ appearance: 'dark', exportHints: false });
});

test('a setting that the organisation locks goes back, with a word', async () => {
  const { app, main, clock } = await startedApp();
  const data = { exportFormat: 'pdf' };
  // The reply is ok although the key is refused: its record still says `pdf`, and that replaces
  // the user's `md`.
  main.answer('prefs-save', () => ({ ok: true, data, managed: UNMANAGED, refused: ['exportFormat'] }));
  changeSettings(app, { exportFormat: 'md' });
  await clock.advance(1000);
  expect(app.stores.settings.get().prefs).toEqual(data);
  expect(app.stores.dialogs.get().toast.message).toBe('That setting is set by your organization');
});
