// Lets the real browser write the page storage of a page that was loaded from a file, as older releases' pages were.

import { globSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { chromium } from 'playwright-core';
import { vi } from 'vitest';
import { findBrowser } from '../../src/desktop/find-browser.ts';
import { tempFolder } from './temp-folder.ts';

const logsIn = (browserFolder: string): string[] =>
  globSync(path.join(browserFolder, 'Default', 'Local Storage', 'leveldb', '*.log'));

/** One run of the browser on this folder. Null removes an entry. */
export async function storeAsFilePage(browserFolder: string, entries: Record<string, string | null>): Promise<void> {
  const earlier = logsIn(browserFolder);
  const browser = await chromium.launchPersistentContext(browserFolder, { executablePath: findBrowser() ?? undefined });
  const page = await browser.newPage();
  await page.goto(pathToFileURL(path.join(tempFolder({ 'old.html': '' }), 'old.html')).href);
  await page.evaluate((given) => {
    for (const [name, value] of Object.entries(given)) {
      if (value === null) localStorage.removeItem(name);
      else localStorage.setItem(name, value);
    }
  }, entries);
  // The browser writes a moment later, and on a busy machine it may be ended before that. Each run begins a log of its
  // own, while that of the run before, which may hold the same names, stays for a while.
  await page.close();
  const isWritten = (log: string) => Object.keys(entries).some((name) => readFileSync(log).includes(name));
  await vi.waitUntil(() => logsIn(browserFolder).some((log) => !earlier.includes(log) && isWritten(log)));
  await browser.close();
}
