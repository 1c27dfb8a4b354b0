/*
 * Tests the library commands on a fake main process and a fake clock, mostly by holding replies
 * and letting them go in an awkward order. Each test starts from a library that has been listed
 * once, then checks the rows on screen, the toast and the requests that were made. The refreshing
 * tests pit an older reply against a newer change. The deleting tests follow a row that is hidden
 * before its delete is answered, and comes back or stays away with the outcome.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { fakeClock } from '../../../test/support/fake-clock.ts';
import { createFakeMain } from '../../../test/support/pages/fake-main.ts';
import { silenceConsole } from '../../../test/support/silence-console.ts';
import { allDocs } from '../../shared/listing.ts';
import { failure } from '../../shared/reply.ts';
import { createApp } from '../windows/main/create-app.ts';
import {
  bulkDeleteSops,
  deleteSop,
  moveToFolder,
  refreshLibrary,
  resetLibrary,
  scheduleLibraryRefresh,
  toggleFavorite,
} from './library.ts';

/**
 * A failure that still has the shape of a listing, with an empty tree. Code that took it for a
 * real one would blank the library.
 */
const UNREADABLE = {
  ...failure('The drive does not answer.'),
  departments: {},
  tree: { rootDocs: [], rootProcesses: [], folders: [] },
};

/**
 * The refresh in here is already one call of `library-list`, which the tests that count calls have
 * to include.
 */
async function listedLibrary() {
  const [main, clock] = [createFakeMain(), fakeClock()];
  const app = createApp(main.bridge, clock);
  const { library, dialogs } = app.stores;
  await refreshLibrary(app);
  // Searches the listing on screen, not the files of the fake, so it shows what the user would
  // see.
  function row(id: string) {
    const { listing } = library.get();
    return listing ? allDocs(listing.tree).find((doc) => doc.id === id) : undefined;
  }
  return {
    main,
    clock,
    app,
    library,
    row,
    toast: () => dialogs.get().toast.message,
    // Answers the first open question and does nothing when there is none. The tests call it
    // straight after starting a delete, so the question has to be up before that command first
    // waits.
    agree: () => dialogs.get().questions[0]?.answer('confirm'),
  };
}

beforeEach(() => silenceConsole('error'));

describe('refreshing', () => {
  test('a listing that fails, or breaks, leaves the last one on screen', async () => {
    const { main, app, library } = await listedLibrary();
    const { listing } = library.get();
    // Covers both ways to fail: a reply that reports a failure, and a call that rejects.
    for (const fault of [() => UNREADABLE, () => Promise.reject(new Error('No reply'))]) {
      main.answer('library-list', fault);
      await refreshLibrary(app);
      // Compares by identity: the very same listing object has to stay, not an equal copy.
      expect(library.get().listing).toBe(listing);
    }
  });

  test('a slow older listing does not undo a move', async () => {
    const { main, app, row } = await listedLibrary();
    const listings = main.hold('library-list');
    const slow = refreshLibrary(app);
    const older = await listings.next();
    const moving = moveToFolder(app, { kind: 'doc', id: 'shift', label: '', parentRel: '' }, 'Office', 'Office');
    // This is the listing that follows the move. It is let go first, so the older one arrives last
    // and would put the SOP back in its former folder if it were applied.
    (await listings.next()).release();
    await moving;
    older.release();
    await slow;
    expect(row('shift')?.folder).toBe('Office');
  });

  test('what was asked of a library that has since been left is dropped', async () => {
    const { main, app, library } = await listedLibrary();
    const holds = [main.hold('library-list'), main.hold('favorites-list')];
    const refreshing = refreshLibrary(app);
    // Happens while both replies are held, so they arrive in a library that has been reset.
    resetLibrary(app);
    for (const hold of holds) hold.end();
    await refreshing;
    expect(library.get()).toMatchObject({ listing: null, favorites: [] });
  });

  test('a run of saves costs one listing, after the last', async () => {
    const { main, clock, app } = await listedLibrary();
    // Saves fall at 0, 1400 and 2800 ms, and the loop ends at 4200. Each save starts the wait of
    // 1500 ms again, so nothing has been listed yet beyond the first refresh. The last 100 ms
    // complete the wait that began at 2800.
    for (let save = 0; save < 3; save++) {
      scheduleLibraryRefresh(app);
      await clock.advance(1400);
    }
    expect(main.calls('library-list')).toHaveLength(1);
    await clock.advance(100);
    expect(main.calls('library-list')).toHaveLength(2);
  });

  test('a list of favorites read before a change does not undo it', async () => {
    const { main, app, library } = await listedLibrary();
    const lists = main.hold('favorites-list');
    const refreshing = refreshLibrary(app);
    const older = await lists.next();
    await toggleFavorite(app, 'Laboratory/Calibration', true);
    // Let go only after the change is complete, so applying this list would overwrite the newer
    // state.
    older.release();
    await refreshing;
    expect(library.get().favorites).toEqual([]);
  });
});

describe('deleting', () => {
  test('the SOP goes at once, and a listing already on its way does not bring it back', async () => {
    const { main, app, row, agree, toast } = await listedLibrary();
    const [listings, deletes] = [main.hold('library-list'), main.hold('document-delete')];
    const refreshing = refreshLibrary(app);
    const older = await listings.next();
    const deleting = deleteSop(app, 'shift', 'Night shift');
    agree();
    const request = await deletes.next();
    // The delete request is still held here: the row goes on the user's consent, not on the reply.
    expect(row('shift')).toBeUndefined();

    request.release();
    expect(await deleting).toBe(true);
    // This listing was asked for before the delete, and comes in after the delete has succeeded.
    older.release();
    await refreshing;
    expect([row('shift'), toast()]).toEqual([undefined, 'Document deleted']);
  });

  test('an SOP restored from the Trash shows again', async () => {
    const { main, app, row, agree } = await listedLibrary();
    // Keeps the array from before the delete. Putting it back restores the SOP only as long as the
    // fake deletes by replacing the array, not by changing it in place.
    const { sops } = main.library;
    const deleting = deleteSop(app, 'shift', 'Night shift');
    agree();
    await deleting;
    main.library.sops = sops;
    await refreshLibrary(app);
    expect(row('shift')).toBeDefined();
  });

  test('a refused delete shows the SOP again, even when no listing can be had', async () => {
    const { main, app, row, agree, toast } = await listedLibrary();
    main.answer('document-delete', () => failure('The file is in use.'));
    // With no new listing to be had, the row can come back only from what the app already holds.
    main.answer('library-list', () => UNREADABLE);
    const onFailed = vi.fn();
    const deleting = deleteSop(app, 'shift', 'Night shift', { onFailed });
    agree();
    // The entries are evaluated in order, so the row and the toast are read after the delete has
    // ended.
    expect([await deleting, row('shift')?.id, toast()]).toEqual([false, 'shift', 'The file is in use.']);
    expect(onFailed).toHaveBeenCalledOnce();
  });

  test('nothing is deleted when the user backs out, or the editor cannot let go', async () => {
    const { main, app, row, agree } = await listedLibrary();
    const cancelled = deleteSop(app, 'shift', 'Night shift');
    // Clears the first question, so that `agree` below answers the one from the second delete.
    app.stores.dialogs.cancelQuestions();
    // Rejects after the user has agreed. The command has to turn that into false and send no
    // request.
    const broken = deleteSop(app, 'shift', 'Night shift', { beforeDelete: () => Promise.reject(new Error('Busy')) });
    agree();
    expect([await cancelled, await broken, main.calls('document-delete')]).toEqual([false, false, []]);
    expect(row('shift')).toBeDefined();
  });

  test('a delete that never answers hides the SOP for five minutes only', async () => {
    const { main, clock, app, row, agree } = await listedLibrary();
    main.answer('document-delete', () => new Promise(() => {}));
    // Not awaited, as this delete never ends.
    void deleteSop(app, 'shift', 'Night shift');
    agree();
    await refreshLibrary(app);
    expect(row('shift')).toBeUndefined();
    // One millisecond past five minutes (300,000 ms). The refresh that follows shows the row
    // again, since the file was never deleted.
    await clock.advance(300_001);
    await refreshLibrary(app);
    expect(row('shift')).toBeDefined();
  });

  test.each([
    [['shift'], '1 document deleted'],
    [['shift', 'meter', 'printer'], '2 of 3 documents deleted'],
    [['meter'], 'Failed to delete the documents'],
  ])('of %j, each SOP has its own outcome: %s', async (ids, told) => {
    const { main, app, row, agree, toast } = await listedLibrary();
    // Only “meter” fails, and by rejecting. Of “shift”, “meter” and “printer” two succeed, which
    // gives “2 of 3”.
    main.answer('document-delete', (id) => (id === 'meter' ? Promise.reject(new Error('No reply')) : { ok: true }));
    // No later listing can arrive, so the rows below show what the command itself did with each
    // outcome.
    main.hold('library-list');
    const deleting = bulkDeleteSops(app, ids);
    agree();
    await deleting;
    expect(toast()).toBe(told);
    // An id passes the filter when its row is still on screen, which should hold for the failed
    // one alone.
    expect(ids.filter(row)).toEqual(ids.filter((id) => id === 'meter'));
  });

  test('many are deleted a few at a time, and counted; none once another library opens', async () => {
    const { main, clock, app, agree, toast } = await listedLibrary();
    // Says yes to whatever id it gets, so the thirty made-up ones below can be deleted.
    main.answer('document-delete', () => ({ ok: true }));
    const deletes = main.hold('document-delete');
    const ids = Array.from({ length: 30 }, (_, n) => `sop-${n}`);
    const deleting = bulkDeleteSops(app, ids);
    agree();
    const first = await deletes.next();
    // Moves no time, but lets work that is already due run, so every request that may start at
    // once has started. There are four.
    await clock.advance(0);
    expect(main.calls('document-delete').length).toBe(4);
    first.release();
    await clock.advance(0);
    expect(toast()).toBe('Deleting: 1 of 30');
    deletes.end();
    await deleting;
    expect([toast(), main.calls('document-delete').length]).toEqual(['30 documents deleted', 30]);

    const more = main.hold('document-delete');
    const cutShort = bulkDeleteSops(app, ids);
    agree();
    await more.next();
    // Comes while four deletes are under way. Those finish and are counted, but no further one
    // starts: 30 earlier calls and these 4 make 34.
    app.stores.overlays.libraryChangeStarted();
    more.end();
    await cutShort;
    expect([toast(), main.calls('document-delete').length]).toEqual(['4 of 30 documents deleted', 34]);
  });
});
