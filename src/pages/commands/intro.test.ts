/*
 * Runs the walkthrough commands in a started app on top of a fake main process. The first test
 * lets the startup read of the settings fail and then succeed, so the walkthrough may show only
 * after the second read, and goes on to an action that closes it. The second test asks for the
 * walkthrough and for a link during a build, and moves a fake clock to find the moment when both
 * are let through.
 */
import { expect, test } from 'vitest';
import { createFakeMain } from '../../../test/support/pages/fake-main.ts';
import { startedApp } from '../../../test/support/pages/started-app.ts';
import { failure } from '../../shared/reply.ts';
import { onIntroAction } from './intro.ts';
import { loadSettings } from './settings.ts';

test('the walkthrough waits for settings that say it was not seen, and a choice is stored at once', async () => {
  const main = createFakeMain();
  main.device.prefs = {};
  const restore = main.answer('prefs-get', () => failure('Busy.'));
  const { app, settle } = await startedApp(main);
  const { overlays, places } = app.stores;
  expect(overlays.get().introShowing).toBe(false);
  restore();
  await loadSettings(app);
  await settle();
  expect(overlays.get().introShowing).toBe(true);

  await onIntroAction(app, 'capture');
  expect([overlays.get().introShowing, main.device.prefs.intro_seen]).toEqual([false, true]);
  expect(places.get().aiProcess).not.toBeNull();
});

test('a build holds links and the walkthrough back until its cards have gone', async () => {
  const { app, main, clock } = await startedApp();
  const { overlays, dialogs } = app.stores;
  overlays.buildStarted();
  main.emit('show-walkthrough');
  main.emit('deep-link', { action: 'open-process-outside', params: {} });
  overlays.buildEnded(true);
  // The second build starts 1000 ms into the closing of the first, which takes 1650 ms. A timer
  // left from the first end would come due 650 ms into the second build.
  await clock.advance(1000);
  overlays.buildStarted();
  await clock.advance(5000);
  overlays.buildEnded(true);
  // The 1650 ms count from the second end: at 1649 the cards are still closing, and one
  // millisecond later both waiting requests are carried out.
  await clock.advance(1649);
  expect([overlays.get(), dialogs.get().toast]).toMatchObject([
    { build: 'closing', introShowing: false },
    { shown: false },
  ]);
  await clock.advance(1);
  expect([overlays.get(), dialogs.get().toast]).toMatchObject([
    { build: 'hidden', introShowing: true },
    { shown: true },
  ]);
});
