/*
 * Holds the replies about two libraries in turn, so that the first one arrives when its library is
 * no longer the one shown.
 */
import { expect, test } from 'vitest';
import { createFakeMain } from '../../../test/support/pages/fake-main.ts';
import { startedApp } from '../../../test/support/pages/started-app.ts';

test('each library is asked about once, and the note on a library that was left is dropped', async () => {
  const main = createFakeMain();
  const notes = main.hold('library-keep-downloaded-note');
  const { app, settle } = await startedApp(main);
  const { library, dialogs } = app.stores;
  const { listing } = library.get();
  if (listing) library.showListing({ ...listing, rootName: 'Plant' }, library.listingStarted());
  (await notes.next()).release({ show: true, folder: 'Old' });
  (await notes.next()).release({ show: true, folder: 'Plant' });
  // Changes the library store but not its root name, so it must not lead to a third request.
  library.showFolder('Lab');
  await settle();
  expect(dialogs.get().questions.map(({ request }) => request.description)).toEqual([
    expect.stringContaining('“Plant”'),
  ]);
  // One request for the library shown at startup and one for “Plant”.
  expect(main.calls('library-keep-downloaded-note')).toHaveLength(2);
});
