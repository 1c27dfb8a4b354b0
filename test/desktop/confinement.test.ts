import { once } from 'node:events';
import { createServer } from 'node:http';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest';
import type { DeskWindow } from '../../src/desktop/desktop.ts';
import { loadableUrl } from '../../src/shared/page-address.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { next, type Rig, startRig } from './rig.ts';
import { APP, HOME_PAGE, openWindow } from './site.ts';

const ICON = path.join(APP.appFolder, 'assets', 'icon.png');
let rig: Rig;
let window: DeskWindow;
let asked: unknown[];
/**
 * Counts the runs of the /secret handler; it has to stay 0, also for a request that the page sees
 * fail.
 */
let secretsRead = 0;

beforeAll(async () => {
  rig = await startRig({
    '/index.html': '<title>Home</title><body>',
    '/other.html': '<title>Other</title>',
    '/secret': () => new Response(String(++secretsRead)),
    '/redirect': () => new Response(null, { status: 302, headers: { location: 'https://example.com/moved' } }),
    '/upload': async (request) => {
      const { byteLength } = await request.arrayBuffer();
      return new Response(`${request.method} ${request.url} ${request.headers.get('x-kind')} ${byteLength}`, {
        status: 201,
      });
    },
  });
  window = await openWindow(rig.desktop);
  window.page.on('navigationAsked', ({ url, kind, topFrame, stop }) => {
    asked.push([kind, url, topFrame]);
    // Recorded first and stopped afterwards, so refused addresses appear in the list too.
    if (!url.startsWith('site://app/')) stop();
  });
  window.page.onNewWindow((url) => asked.push(['window', url]));
  window.on('closeAsked', () => asked.push('close'));
});
beforeEach(() => {
  asked = [];
});
afterAll(() => rig.stop());

test('a page reaches no server on this computer, no file and no other origin', async () => {
  let connections = 0;
  // Counts connections and not requests, so even one that is opened and dropped again would show.
  const server = createServer((_request, response) => response.end()).on('connection', () => connections++);
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  const address = server.address();
  const port = typeof address === 'object' && address?.port;
  const filtered: string[] = [];
  // push returns the new length, which is above 0, so this filter notes every address and lets it
  // pass. What keeps the page out must therefore be something else.
  rig.desktop.profiles.standard.allowRequests(({ url }) => filtered.push(url) > 0);

  const urls = [
    `http://127.0.0.1:${port}/`,
    `http://localhost:${port}/`,
    `https://localhost:${port}/`,
    loadableUrl('site://setup/secret'),
  ];
  const file = pathToFileURL(ICON).href;
  // no-cors keeps a missing CORS header from being the reason for a failure, and allSettled goes
  // on after refusals. A socket that cannot connect fires its close event as well, so the wait
  // ends either way.
  const fileLoaded = await window.page.run(`(async () => {
    await Promise.allSettled(${JSON.stringify(urls)}.map((url) => fetch(url, { mode: 'no-cors' })));
    await new Promise((done) => (new WebSocket('ws://127.0.0.1:${port}').onclose = done));
    return Object.assign(new Image(), { src: '${file}' }).decode().then(() => true, () => false);
  })()`);
  expect({ connections, secretsRead, fileLoaded }).toEqual({ connections: 0, secretsRead: 0, fileLoaded: false });
  await expect.poll(() => filtered).toEqual(expect.arrayContaining([urls[0], file]));
});

test('a scheme handler gets method, address, headers and body, and its answer arrives', async () => {
  const answer = await window.page.run(`
    fetch('upload?a=1', { method: 'PUT', headers: { 'x-kind': 'still' }, body: new Uint8Array(2e6) })
      .then(async (response) => [response.status, await response.text()])`);
  expect(answer).toEqual([201, 'PUT site://app/upload?a=1 still 2000000']);
});

test('a picture of another scheme can be drawn and read back; a refused one fails', async () => {
  const notes = path.join(tempFolder(), 'gone.png');
  // Three outcomes: an error code, the icon, or a path in an empty folder where no file exists.
  // The icon is given for the exact address alone, so a handler that got "%2F" decoded or the
  // query cut off would end at the missing file.
  rig.desktop.profiles.standard.serveFiles('picture', (url) =>
    url.endsWith('refused') ? { error: -6 } : { path: url === 'picture://frame/%2Ficon.png?v=2' ? ICON : notes },
  );
  // Without crossOrigin the canvas would be tainted by a picture of another origin, and
  // getImageData would throw. decode() rejects when the picture does not load, which the two
  // failing cases rely on.
  const pixelOf = (url: string) =>
    window.page.run(`(async () => {
      const picture = Object.assign(new Image(), { crossOrigin: 'anonymous', src: '${loadableUrl(url)}' });
      await picture.decode();
      const canvas = new OffscreenCanvas(256, 256).getContext('2d');
      canvas.drawImage(picture, 0, 0);
      return [...canvas.getImageData(30, 128, 1, 1).data];
    })()`);
  expect(await pixelOf('picture://frame/%2Ficon.png?v=2')).toEqual([0x1a, 0x1a, 0x18, 255]);
  await expect(pixelOf('picture://frame/refused')).rejects.toThrow();
  await expect(pixelOf('picture://frame/missing')).rejects.toThrow();
});

const click = (attributes: string) => `document.body.innerHTML = '<a ${attributes}>x</a>'; document.links[0].click()`;

test.each([
  [`location = 'https://example.com/a?b#c'`, [['navigation', 'https://example.com/a?b#c', true]]],
  [`location = '${loadableUrl('site://setup/other.html')}'`, [['navigation', 'site://setup/other.html', true]]],
  [click('href="mailto:a@example.com"'), [['navigation', 'mailto:a@example.com', true]]],
  [`location = 'about:blank'`, [['navigation', 'about:blank', true]]],
  [
    `location = 'redirect'`,
    [
      ['navigation', 'site://app/redirect', true],
      ['redirect', 'https://example.com/moved', true],
    ],
  ],
  [`document.body.innerHTML = '<iframe src="http://example.com/">'`, [['navigation', 'http://example.com/', false]]],
  [`open('other.html')`, [['window', 'site://app/other.html']]],
  [click('href="https://example.com/" target="_blank"'), [['window', 'https://example.com/']]],
])('%s is put to the program, and the page stays as it was', async (script, expected) => {
  // "kept" lives in the document's window, so a page that was replaced would have lost it. In the
  // redirect case the first address is allowed, and the stop comes at the second.
  await window.page.run(`window.kept = 'words'; ${script}`);
  await expect.poll(() => asked).toEqual(expected);
  expect(await window.page.run('kept')).toBe('words');
});

test('loading, reloading and an allowed navigation are not taken for a close', async () => {
  const { page } = window;
  for (const go of [
    () => page.reload(),
    () => page.run('location.reload()'),
    () => page.run(`location = 'other.html'`),
  ]) {
    // Listens before the step begins, so a quick load cannot be missed.
    const loaded = next((run) => page.on('loaded', run));
    await go();
    await loaded;
  }
  expect(page.title).toBe('Other');
  // Not awaited yet, so that the loading state can be read while it is still true.
  const loading = page.load(HOME_PAGE);
  expect(page.loading).toBe(true);
  await loading;
  expect([page.loading, page.title]).toEqual([false, 'Home']);
  // Of the four loads just two are reported, and a 'close' among them would break the match.
  expect(asked).toEqual([
    ['navigation', HOME_PAGE, true],
    ['navigation', 'site://app/other.html', true],
  ]);
});

test.each(['site://app/missing.html', 'https://example.com/'])('loading %s fails with a sentence', async (url) => {
  await expect(openWindow(rig.desktop, {}, url)).rejects.toThrow('The page did not load');
});

test('a page without a window shares the storage of the windows', async () => {
  await window.page.run(`localStorage.theme = 'dark'`);
  const page = rig.desktop.windows.openPage({});
  await page.load(HOME_PAGE);
  // Polls, because what one page stores may take a moment to be seen by another.
  await expect.poll(() => page.run('localStorage.theme')).toBe('dark');
  page.close();
});
