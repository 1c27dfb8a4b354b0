// Opens a window for one test. The browser lives as long as the test file.

import { afterAll, expect, onTestFinished } from 'vitest';
import { launchPages, type PagesWindow, type WindowOptions } from './browser.ts';

const launched = new Map<string, ReturnType<typeof launchPages>>();

afterAll(() => Promise.all([...launched.values()].map(async (pages) => (await pages).close())));

/** The test fails when the page throws or breaks its content policy. */
export async function openWindow(options?: WindowOptions, kind = 'main'): Promise<PagesWindow> {
  const pages = launched.get(kind) ?? launchPages(kind);
  launched.set(kind, pages);
  const opened = await (await pages).open(options);
  onTestFinished(async () => {
    await opened.close();
    expect(opened.faults).toEqual([]);
  });
  return opened;
}
