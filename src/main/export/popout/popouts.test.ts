/*
 * Runs the pop-outs against a fake desktop, sending requests over the same channels the pages use.
 * Each test that opens windows builds its own set with `start`, whose `ask` speaks for a window by
 * its index. The tests cover the cascade, one window for each SOP, export, and what remains after
 * a close or a failed load.
 */
import { expect, test, vi } from 'vitest';
import { fakeDesktop } from '../../../../test/support/fake-desktop.ts';
import type { GuardedHandle } from '../../gate/handle.ts';
import { createWindowRegistry } from '../../gate/window-registry.ts';
import { readBranding } from '../branding.ts';
import { cascadePlace } from './popout-window.ts';
import { createPopouts } from './popouts.ts';

function start() {
  const { desktop, seen, from } = fakeDesktop();
  const exportSop = vi.fn(async () => ({ ok: true as const, path: 'file' }));
  const guardedHandle: GuardedHandle = (channel, handler) => desktop.messages.answer(channel, handler);
  const deps = {
    desktop,
    guardedHandle,
    exportSop,
    newerVersionOf: async () => null,
    registry: createWindowRegistry(),
    branding: () => readBranding({}, Promise.reject),
    log() {},
  };
  createPopouts(deps);
  // Opened before any pop-out, so the main window has index 0 and the first pop-out index 1.
  desktop.windows.open({ width: 1, height: 1, page: {} });
  /** From the main window (0), or from the pop-out that was opened as this one. */
  function ask(window: number, channel: string, payload?: unknown) {
    const { page } = seen.windows[window] ?? {};
    return page && from(page).ask(channel, payload);
  }
  return { desktop, windows: seen.windows, exportSop, ask };
}

test('new windows cascade within the work area, and the seventh lands where the first did', () => {
  // The counts 4 and 5 show y held at 160 while x moves on; 6 wraps round to no nudge.
  const places = (width: number, height: number) =>
    [0, 1, 4, 5, 6].map((others) => Object.values(cascadePlace({ x: 0, y: 0, width, height }, others)).join());
  expect(places(1920, 1040)).toEqual(
    ['600,53', '632,85', '728,160', '760,160', '600,53'].map((place) => `${place},720,880`),
  );
  // Smaller than a pop-out both ways: the window shrinks to the area and has no room to be nudged.
  expect(new Set(places(700, 600))).toEqual(new Set(['0,0,700,600']));
});

test('an SOP has one pop-out, which shows and exports what it was given last, in its own language', async () => {
  const { ask, windows, exportSop } = start();
  const newer = { title: 'Neu', authoring_language: 'de', steps: [] };
  // Both are sent before either is answered, so the second must find a window whose page is still
  // loading.
  const replies = await Promise.all([
    ask(0, 'popout-open', { id: 'vat', doc: { title: 'Alt', steps: [] } }),
    ask(0, 'popout-open', { id: 'vat', doc: newer, versionId: 'v-1' }),
  ]);
  // Two windows in all: the main one and a single pop-out.
  expect([replies, windows.length]).toMatchObject([[{ ok: true }, { ok: true, focused: true }], 2]);
  expect(await ask(1, 'popout-get-doc')).toMatchObject({ doc: newer, chrome: { labels: { procedure: 'Verfahren' } } });

  expect(await ask(1, 'popout-export', { format: 'svg' })).toEqual({ ok: false, error: 'Unsupported export format.' });
  // The slug and the language in this request must not reach the export; the SOP and version come
  // from what the pop-out was given.
  await ask(1, 'popout-export', { format: 'pdf', template: 'quadrant', slug: 'another', lang: 'fr' });
  expect(exportSop.mock.calls).toEqual([['pdf', { slug: 'vat', version_id: 'v-1', template: 'quadrant' }, windows[1]]]);
});

test('a pop-out that was closed is forgotten, and one whose page does not load leaves no window', async () => {
  const { ask, windows, desktop } = start();
  const request = { id: 'vat', doc: { steps: [] } };
  await ask(0, 'popout-open', request);
  windows[1]?.close();
  expect(await ask(1, 'popout-get-doc')).toEqual({
    ok: false,
    error: 'This viewer is no longer attached to a document.',
  });

  const { open } = desktop.windows;
  desktop.windows.open = (spec) => {
    const window = open(spec);
    window.page.load = () => Promise.reject(new Error('No page.'));
    return window;
  };
  // The first pop-out was closed, so this request opens a new window, whose load is made to fail.
  expect(await ask(0, 'popout-open', request)).toEqual({ ok: false, error: 'No page.' });
  expect(windows.map(({ destroyed }) => destroyed)).toEqual([false, true, true]);
  expect(await ask(0, 'popout-open', { id: 'vat', doc: null })).toEqual({ ok: false, error: 'No document supplied' });
});
