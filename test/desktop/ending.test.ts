/*
 * Checks how windows, pages and the whole program come to an end: by a quit, a close, a crash or a
 * hang. Each test starts a program of its own, since two of them run it to its exit code. Life
 * events are gathered in a `story`, whose order is compared at the end. Listeners are set before
 * the act that fires them, so that no event slips by.
 */
import { readdirSync } from 'node:fs';
import { expect, onTestFinished, test } from 'vitest';
import { tempFolder } from '../support/temp-folder.ts';
import { next, startRig } from './rig.ts';
import { openWindow } from './site.ts';

/**
 * The options are spread last, so an `env` passed in replaces the default one whole; that is why
 * the crash test names `OSTREL_DEVTOOLS` again.
 */
async function start(options: Parameters<typeof startRig>[1] = {}) {
  const rig = await startRig({ '/index.html': '<p>Page' }, { env: { OSTREL_DEVTOOLS: '1' }, ...options });
  onTestFinished(rig.stop);
  const story: string[] = [];
  for (const event of ['allWindowsClosed', 'browserGone', 'quitting'] as const) {
    rig.desktop.life.on(event, () => story.push(event));
  }
  return { ...rig, story, window: await openWindow(rig.desktop) };
}

test('a window can stop a quit; one window may follow another; the last one ends the program', async () => {
  const { desktop, window, story, exitCode } = await start();
  // `on` hands back the function that takes the listener off again; until it is called, the window
  // refuses to close.
  const letGo = window.on('closeAsked', (ask) => ask.stop());
  desktop.life.quit();
  expect(await window.page.run('probe.ask("echo", 1)')).toBe(1);

  letGo();
  window.close();
  // Opened right after the close, the successor keeps `allWindowsClosed` from being told.
  const successor = await openWindow(desktop);
  expect([window.destroyed, story]).toEqual([true, []]);

  desktop.life.on('quitting', async () => {
    // The listener outlasts its turn, so "cleaned up" is in the story only if the exit waits for
    // it.
    await new Promise(setImmediate);
    story.push('cleaned up');
  });
  successor.close();
  expect(story).toEqual([]);
  expect([await exitCode, story]).toEqual([0, ['allWindowsClosed', 'quitting', 'cleaned up']]);
});

test('a crashed page is reported, leaves nothing in the user’s own browser, and can be loaded again', async () => {
  const home = tempFolder();
  // With `XDG_CONFIG_HOME` unset, a browser's usual folder would be `.config` under this empty
  // home, where a stray file would show.
  const { window, story, hands } = await start({
    env: { OSTREL_DEVTOOLS: '1', HOME: home, XDG_CONFIG_HOME: undefined },
  });
  const gone = next<[string]>((run) => window.page.on('gone', run));
  // This promise never settles by itself, so it ends only if the crash rejects it.
  const waiting = window.page.run('new Promise(() => {})').catch(String);
  const page = await hands('index.html');
  (await page.context().newCDPSession(page)).send('Page.crash').catch(() => {});

  expect((await gone)[0]).toMatch(/crashed|killed|abnormal/);
  expect(await waiting).toContain('gone');
  expect(() => window.page.send('anything')).toThrow('gone');

  const loaded = next((run) => window.page.on('loaded', run));
  window.page.reload();
  await loaded;
  expect([await window.page.run('probe.ask("echo", 1)'), window.destroyed, story]).toEqual([1, false, []]);
  expect(readdirSync(home)).not.toContain('.config');
});

test('a hung page is reported, and so is its recovery; if it stays hung the user can close it', async () => {
  const { window, hands, exitCode } = await start({ pulse: { tickMs: 100, unresponsive: 3, stuck: 40 } });
  await hands('index.html');
  const hung = next((run) => window.page.on('unresponsive', run));
  // Chained to `hung`, so a `responsive` counts only after the hang was reported.
  const recovered = hung.then(() => next((run) => window.page.on('responsive', run)));
  // Blocks the page for 1500 ms, which is 15 ticks of 100 ms, and then lets it go.
  await window.page.run('for (const end = Date.now() + 1500; Date.now() < end; );');
  await recovered;

  // This would stop an ordinary close; the dialog's button must end the program all the same.
  window.on('closeAsked', (ask) => ask.stop());
  window.page.run('for (;;);').catch(() => {});
  const dialog = await hands('dialog');
  await dialog
    .getByRole('button', { name: 'Close window' })
    .click()
    .catch(() => {});
  expect(await exitCode).toBe(0);
});
