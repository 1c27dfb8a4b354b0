import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { capabilitiesOf } from '../../test/support/capabilities.ts';
import { fakeDesktop, fakeWindow } from '../../test/support/fake-desktop.ts';
import { fakeRun } from '../../test/support/fake-run.ts';
import { writeSop } from '../../test/support/sop-package.ts';
import { putFiles, tempFolder } from '../../test/support/temp-folder.ts';
import { fieldsOf } from '../shared/plain.ts';
import { createAccounts } from './accounts/accounts.ts';
import { main } from './main.ts';
import { wireServices } from './wiring.ts';

/** The whole main process with its real rooms, up to a page that has loaded. */
async function started(prepare: (library: string) => Promise<string[]> = async () => [], wire = wireServices) {
  const fake = fakeDesktop();
  const library = path.join(fake.desktop.life.folder('documents'), 'Ostrel');
  putFiles(library, { 'Plant/.keep': '' });
  const run = fakeRun({ args: await prepare(library) });
  onTestFinished(async () => void (await Promise.all(fake.emit('quitting'))));
  await main(fake.desktop, run, wire);

  const page = fake.seen.windows[0]?.page;
  if (!page) throw new Error('no window was opened');
  page.finishLoading();
  const nextLink = () => vi.waitUntil(() => page.sent.find(([event]) => event === 'deep-link')?.[1]);
  return { ...fake, library, run, page, nextLink, ...fake.from(page) };
}

test('every declared channel is answered', () => {
  expect(wireServices(fakeDesktop().desktop, fakeRun()).gate.unanswered()).toEqual([]);
});

test('the key store is left alone until the program is ready', () => {
  const { desktop } = fakeDesktop();
  putFiles(desktop.life.folder('userData'), { 'auth.bin': 'a sign-in of an older release' });
  const unlock = vi.spyOn(desktop.vault, 'unlock');
  wireServices(desktop, fakeRun());
  expect(unlock).not.toHaveBeenCalled();
});

test('an SOP of the library that is named on the command line reaches the page under an id that loads', async () => {
  const { nextLink, ask } = await started(async (library) => {
    const file = path.join(library, 'Plant', 'pump.ostrel');
    await writeSop(file, { title: 'Start the pump' });
    return [file];
  });
  const { action, params } = fieldsOf(await nextLink());
  expect(action).toBe('open-doc');
  expect(await ask('document-load', fieldsOf(params).id)).toMatchObject({
    ok: true,
    title: 'Start the pump',
  });
});

test('an SOP from elsewhere can be read, but not saved', async () => {
  const { nextLink, ask } = await started(async () => {
    const file = path.join(tempFolder(), 'mailed.ostrel');
    await writeSop(file, { title: 'From a colleague' });
    return [file];
  });
  const { token } = fieldsOf(fieldsOf(await nextLink()).params);
  expect(await ask('document-open-path', token)).toMatchObject({ ok: true, title: 'From a colleague' });
  expect(await ask('document-save', { slug: token, data: { title: 'Mine', steps: [] } })).toMatchObject({ ok: false });
});

test('a link that starts the program waits for the page', async () => {
  const { nextLink } = await started(async () => ['ostrel://reset?token=secret']);
  expect(await nextLink()).toEqual({ action: 'reset', params: { token: 'secret' } });
});

test('an SOP that somebody puts into the library can be loaded as soon as the page hears of it', async () => {
  const { library, page, ask } = await started();
  const { id } = await writeSop(path.join(library, 'Plant', 'valve.ostrel'), { title: 'Close the valve' });
  await vi.waitUntil(() => page.sent.some(([event]) => event === 'library-changed'));
  expect(await ask('document-load', id)).toMatchObject({ ok: true });
});

test('a reader can read, and is refused every change in plain words', async () => {
  const asReader: typeof createAccounts = (deps) => {
    const accounts = createAccounts(deps);
    return { ...accounts, roles: { ...accounts.roles, current: () => capabilitiesOf('reader') } };
  };
  const { library, ask, run } = await started(
    async (library) => writeSop(path.join(library, 'pump.ostrel'), { title: 'Start the pump' }).then(() => []),
    (desktop, run) => wireServices(desktop, run, asReader),
  );
  const stored = () => readFileSync(path.join(library, 'pump.ostrel'));
  const before = stored();
  const refused = (error: string) => ({ ok: false, refused: true, position: 'reader', error });

  expect(await ask('document-load', 'pump')).toMatchObject({ ok: true });
  expect(await ask('document-save', { slug: 'pump', data: { title: 'Mine', steps: [] } })).toMatchObject(
    refused('Your role in this library doesn’t let you change the published SOP.'),
  );
  expect(await ask('document-delete', 'pump')).toMatchObject(refused('Only an editor can delete in this library.'));
  expect(await ask('folder-create', { parentRel: '', name: 'Mine' })).toMatchObject(
    refused('Your role in this library doesn’t let you add SOPs.'),
  );
  expect([stored(), existsSync(path.join(library, 'Mine'))]).toEqual([before, false]);
  expect(run.lines).toContain('[write-guard] document-save: refused (replaceTip)');
});

test('a window that the program did not open is refused, even with the program’s page in it', async () => {
  const { library, page, from, ask, run } = await started();
  const stranger = from(fakeWindow().page, { url: page.url, parent: null });
  const folder = { parentRel: '', name: 'Theirs' };

  await expect(stranger.ask('folder-create', folder)).rejects.toThrow(
    "IPC 'folder-create' refused: unregistered sender",
  );
  expect(run.lines).toContain("[ipc] refused 'folder-create' from unknown: unregistered sender");
  expect(existsSync(path.join(library, 'Theirs'))).toBe(false);
  expect(await ask('folder-create', folder)).toMatchObject({ ok: true });
});
