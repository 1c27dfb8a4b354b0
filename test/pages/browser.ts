// The built pages in a real Chromium, at their real address and under their own content policy, with a fake main
// process behind them. Nothing here needs the test runner, so a script can use it to take pictures.

import { basename, join } from 'node:path';
import { type BrowserContextOptions, chromium, type Page } from 'playwright-core';
import { build, type InlineConfig } from 'vite';
import { findBrowser } from '../../src/desktop/find-browser.ts';
import { loadableUrl } from '../../src/shared/page-address.ts';
import { windowConfig } from '../../vite.config.ts';
import { createFakeMain, type FakeMain } from '../support/pages/fake-main.ts';
import { PATIENCE_MS } from '../support/patience.ts';

const REPOSITORY = join(import.meta.dirname, '../..');
const PICTURES = join(REPOSITORY, 'src/pages/screens/account/sample');
const ORIGIN = loadableUrl('ostrel-app://app');
const FRAMES = loadableUrl('ostrel://frame');
const BUILD_SETTINGS = { 'import.meta.env.OSTREL_BUILD_WEBSITE': JSON.stringify('https://ostrel.example') };

export interface WindowOptions extends Pick<BrowserContextOptions, 'viewport' | 'colorScheme' | 'reducedMotion'> {
  /** Runs before the page loads. Without it Ines is signed in, as an editor of the sample library. */
  prepare?(main: FakeMain): unknown;
}

export interface PagesWindow {
  page: Page;
  main: FakeMain;
  /** Uncaught errors and breaches of the content policy. */
  faults: string[];
  close(): Promise<void>;
}

async function buildInMemory(config: InlineConfig): Promise<Map<string, string | Uint8Array>> {
  const built = await build({ ...config, logLevel: 'error', build: { ...config.build, write: false, minify: false } });
  const files = [built].flat().flatMap((result) => ('output' in result ? result.output : []));
  return new Map(files.map((file) => [`/${file.fileName}`, file.type === 'chunk' ? file.code : file.source]));
}

const CONTENT_TYPES: Record<string, string> = { html: 'text/html', js: 'text/javascript', css: 'text/css' };

async function serve(page: Page, files: Map<string, string | Uint8Array>) {
  await page.route(`${ORIGIN}/**`, (route) => {
    const { pathname } = new URL(route.request().url());
    const file = files.get(pathname);
    const contentType = CONTENT_TYPES[pathname.split('.').at(-1) ?? ''];
    return route.fulfill(file ? { body: Buffer.from(file), contentType } : { status: 404 });
  });
  await page.route(`${FRAMES}/**`, (route) => {
    const path = join(PICTURES, basename(decodeURIComponent(new URL(route.request().url()).pathname)));
    return route.fulfill({ path, headers: { 'Access-Control-Allow-Origin': '*' } }).catch(() => route.abort());
  });
}

async function connect(page: Page, main: FakeMain, bridgeScript: string) {
  await page.exposeFunction('askFakeMain', (channel: string, args: unknown[]) => main.kit.ask(channel, ...args));
  await page.addInitScript(bridgeScript);
  main.onEvent((event, detail) => {
    const sent = { type: `fake-main:${event}`, detail };
    // The window may have closed meanwhile.
    page.evaluate(({ type, detail }) => dispatchEvent(new CustomEvent(type, { detail })), sent).catch(() => {});
  });
}

/** `kind` is a folder of src/pages/windows. */
export async function launchPages(kind = 'main') {
  // The test runner says "test", which would build the slow development React instead of the one that ships.
  process.env.NODE_ENV = 'production';
  const entry = join(import.meta.dirname, 'fake-bridge-script.ts');
  const [files, script] = await Promise.all([
    buildInMemory({ ...windowConfig(kind), configFile: false, define: BUILD_SETTINGS }),
    buildInMemory({ configFile: false, build: { lib: { entry, formats: ['iife'], name: 'fakeBridge' } } }),
  ]);
  const browser = await chromium.launch({
    executablePath: findBrowser() ?? undefined,
    ignoreDefaultArgs: ['--hide-scrollbars'],
  });

  async function open({ prepare, ...look }: WindowOptions = {}): Promise<PagesWindow> {
    const main = createFakeMain();
    await prepare?.(main);
    const page = await browser.newPage({ viewport: { width: 1280, height: 840 }, timezoneId: 'UTC', ...look });
    const faults: string[] = [];
    page.setDefaultTimeout(PATIENCE_MS);
    page.on('pageerror', (error) => faults.push(error.stack ?? error.message));
    page.on('console', (line) => line.text().includes('Content Security Policy') && faults.push(line.text()));
    await serve(page, files);
    await connect(page, main, [...script.values()].join('\n'));
    await page.goto(`${ORIGIN}/index.html`);
    return { page, main, faults, close: () => page.close() };
  }

  return { open, close: () => browser.close() };
}
