import { expect, test, vi } from 'vitest';
import { editing } from '../../../test/support/pages/editing.ts';
import { failure } from '../../shared/reply.ts';
import { changeLibrary } from './change-library.ts';
import { installUpdate } from './updates.ts';

test('with changes that cannot be saved, neither another library nor an update is asked for', async () => {
  const { app, main, type, answer, stack } = await editing();
  main.answer('document-save', () => failure('Busy.'));
  type('x');
  const request = vi.fn(async () => 'reply');
  const [changed] = await Promise.all([changeLibrary(app, request), answer('cancel')]);
  await Promise.all([installUpdate(app), answer('cancel')]);
  expect([changed, request.mock.calls, main.calls('updates-install'), stack()]).toEqual([null, [], [], ['vat edit']]);
});

test('the SOP is saved first and the panel stays until the reply; only a switch empties the screen', async () => {
  const { app, main, type, saves, stack } = await editing();
  const { overlays, library } = app.stores;
  overlays.open('settings');
  library.showFolder('Laboratory');
  library.setSearch('vat', false);
  type('x');
  await changeLibrary(app, async () => {
    overlays.close();
    expect([saves().length, overlays.get().overlay]).toEqual([1, 'settings']);
  });
  expect([stack(), library.get().searchQuery]).toEqual([['vat edit'], 'vat']);

  const location = await main.bridge.storageGetLocation();
  async function switchAndFail() {
    main.answer('storage-get-location', () => ({ ...location, activeRoot: '/elsewhere' }));
    throw new Error('a later step failed');
  }
  await expect(changeLibrary(app, switchAndFail)).rejects.toThrow();
  expect([stack(), app.stores.openSop.get().activeId, main.calls('document-finalize-version')]).toEqual([[], null, []]);
  expect(library.get()).toMatchObject({ libraryRel: '', searchQuery: '', listing: expect.anything() });
  expect(overlays.get().changingLibrary).toBe(false);
});
