// Opens the main window for one test. The browser lives as long as the test file.

import { afterAll, expect, onTestFinished } from 'vitest';
import { launchPages, type PagesWindow, type WindowOptions } from './browser.ts';

let launched: ReturnType<typeof launchPages> | undefined;

afterAll(async () => (await launched)?.close());

/** The test fails when the page throws or breaks its content policy. */
export async function openWindow(options?: WindowOptions): Promise<PagesWindow> {
  launched ??= launchPages();
  const opened = await (await launched).open(options);
  onTestFinished(async () => {
    await opened.close();
    expect(opened.faults).toEqual([]);
  });
  return opened;
}
