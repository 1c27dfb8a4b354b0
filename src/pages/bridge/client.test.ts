/*
 * Checks what `findBridge` returns with and without a bridge on the global object.
 */
import { expect, onTestFinished, test } from 'vitest';
import { createFakeMain } from '../../../test/support/pages/fake-main.ts';
import { findBridge } from './client.ts';

// Covers the three outcomes without a bridge: an unlisted request rejects, a folder request
// replies with a failure, and the favourites come back empty.
test('without a bridge every request still settles', async () => {
  const bridge = findBridge();
  await expect(bridge.libraryList()).rejects.toThrow('The Ostrel desktop bridge is not available.');
  expect(await bridge.folderDelete('Office')).toEqual({ ok: false, error: 'Folders require the desktop app.' });
  expect(await bridge.favoritesList()).toEqual({ ok: true, favorites: [] });
});

test('with one, requests reach the main process', async () => {
  // Set before `findBridge` is called, since the global is read at that call.
  globalThis.ostrelApp = createFakeMain().bridge;
  // Removed afterwards, or later tests in this file would find the fake.
  onTestFinished(() => void Reflect.deleteProperty(globalThis, 'ostrelApp'));
  expect(await findBridge().libraryList()).toMatchObject({ rootName: 'Tarn Valley SOPs' });
});
