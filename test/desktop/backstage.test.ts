/*
 * Checks pages that work without being shown: one that decodes, one on a scheme of its own, and
 * ones that are printed. Each test sets the rules of a temporary profile before it loads a page
 * with it, so they hold from the first request. One rig serves all tests, and a name asked for
 * twice gives the same profile, so every test needs its own name.
 */
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { tempFolder } from '../support/temp-folder.ts';
import { next, type Rig, startRig } from './rig.ts';
import { APP, openWindow } from './site.ts';

let rig: Rig;
beforeAll(async () => {
  rig = await startRig({ '/index.html': '' });
  await openWindow(rig.desktop);
});
afterAll(() => rig.stop());

test('a decoder page reads a picture, paints, and has neither WebGL nor permissions', async () => {
  const profile = rig.desktop.profiles.temporary('decoder');
  profile.allowRequests(({ url }) => url.startsWith('data:'));
  const page = rig.desktop.windows.openPage({ profile });
  // Listens before the load, because the script writes its line while the page is still loading.
  const said = next<[string]>((run) => page.on('console', run));
  await page.load('data:text/html,<script>console.log("ready", 1)</script>');
  const picture = readFileSync(path.join(APP.appFolder, 'assets', 'icon.png'), 'base64');
  const seen = await page.run(`(async () => {
    const picture = Object.assign(new Image(), { src: 'data:image/png;base64,${picture}' });
    await picture.decode();
    await new Promise(requestAnimationFrame);
    return [picture.naturalWidth, document.createElement('canvas').getContext('webgl')];
  })()`);
  expect([seen, await said]).toEqual([[256, null], ['ready 1']]);

  // This promise never settles by itself, so the rejection can come from nothing but the close.
  const endless = page.run('new Promise(() => {})');
  page.close();
  await expect(endless).rejects.toThrow('gone');
});

test('a temporary profile serves its own schemes, with its headers and without permissions', async () => {
  const profile = rig.desktop.profiles.temporary('own');
  expect(rig.desktop.profiles.temporary('own')).toBe(profile);
  profile.serve('site', async () => new Response('own', { headers: { 'content-type': 'text/html' } }));
  // A page is cross-origin isolated when its document came with both headers, so losing either one
  // turns the true below into false.
  profile.replaceHeaders({
    'cross-origin-opener-policy': 'same-origin',
    'cross-origin-embedder-policy': 'require-corp',
  });
  profile.refusePermissions();
  const page = rig.desktop.windows.openPage({ profile });
  await page.load('site://app/index.html');
  const seen = await page.run(`navigator.permissions.query({ name: 'geolocation' })
    .then(({ state }) => [document.body.textContent, crossOriginIsolated, state])`);
  expect(seen).toEqual(['own', true, 'denied']);
});

test('print pages load only their own file, run no script, and give Letter pages', async () => {
  // A broken rule would show in the PDF: a script that ran makes the title "Scripted", and a
  // picture that loaded leaves its width of 256.
  const folder = tempFolder({
    'a.html': '<title>Plain</title><script>document.title = "Scripted"</script><img src="secret.png"><p>One',
    'b.html': '<p>One<p style="break-before: page">Two',
    'secret.png': readFileSync(path.join(APP.appFolder, 'assets', 'icon.png')),
  });
  const urlOf = (name: string) => pathToFileURL(path.join(folder, name)).href;
  const profile = rig.desktop.profiles.temporary('print');
  profile.allowRequests(({ url, type }) => type === 'mainFrame' && [urlOf('a.html'), urlOf('b.html')].includes(url));

  async function print(name: string): Promise<string> {
    const window = await openWindow(rig.desktop, { visible: false, page: { profile, scripts: false } }, urlOf(name));
    const pdf = await window.page.printToPdf({ backgrounds: true, marginInches: 0.4 });
    window.destroy();
    // Latin-1 turns each byte into one character, so the PDF can be searched as text.
    return Buffer.from(pdf).toString('latin1');
  }
  const [a, b] = await Promise.all([print('a.html'), print('b.html')]);
  expect(a).toContain('/Title (Plain)');
  expect(a).not.toContain('/Width 256');
  // Letter is 8.5 by 11 inches, which at 72 points an inch is 612 by 792. The forced break in
  // b.html makes it two pages.
  expect(b.match(/\/MediaBox \[0 0 612 792\]/g)).toHaveLength(2);
  await expect(print('secret.png')).rejects.toThrow('did not load');
});
