/*
 * Runs changeLibrary against an editor with unsaved text, an unsaved process or a draft, and
 * checks what is asked, saved, kept and emptied. Whether the library has switched is decided by
 * the active root before and after the request, so the tests switch by changing the answer to
 * `storage-get-location`. A request that leaves the root alone must leave the screen alone too.
 */
import { expect, test, vi } from 'vitest';
import { editing } from '../../../test/support/pages/editing.ts';
import { failure } from '../../shared/reply.ts';
import { beginProcessEdit, changeForm } from '../rules/process/process-edit.ts';
import { blankForm } from '../rules/process/process-form.ts';
import { startAddWithAi } from './capture/resubmit.ts';
import { addDraftNote, draftOfNotes, setDraftNoteText, toggleDraftDeletedStep } from './capture/staging.ts';
import { changeLibrary } from './change-library.ts';
import { installUpdate } from './updates.ts';

test('with changes that cannot be saved, neither another library nor an update is asked for', async () => {
  const { app, main, type, answer, stack } = await editing();
  main.answer('document-save', () => failure('Busy.'));
  type('x');
  const request = vi.fn(async () => 'reply');
  // The question appears only while changeLibrary is waiting, so the call and the answer have to
  // run side by side. Null tells the caller that the request was never made.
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
    // By now the save is done, and the close just above has had no effect, because a library
    // change is under way.
    expect([saves().length, overlays.get().overlay]).toEqual([1, 'settings']);
  });
  // The root is still the same, so the open SOP and the search outlast the request.
  expect([stack(), library.get().searchQuery]).toEqual([['vat edit'], 'vat']);

  const location = await main.bridge.storageGetLocation();
  // The root moves before the error. The rejection must reach the caller, yet the screen has to be
  // emptied as after a success.
  async function switchAndFail() {
    main.answer('storage-get-location', () => ({ ...location, activeRoot: '/elsewhere' }));
    throw new Error('a later step failed');
  }
  await expect(changeLibrary(app, switchAndFail)).rejects.toThrow();
  // No version is finalised: that request would already reach the new library.
  expect([stack(), app.stores.openSop.get().activeId, main.calls('document-finalize-version')]).toEqual([[], null, []]);
  expect(library.get()).toMatchObject({ libraryRel: '', searchQuery: '', listing: expect.anything() });
  // The mark is taken away after a rejection as well; if it stayed, each later change would be
  // turned down.
  expect(overlays.get().changingLibrary).toBe(false);
});

test('two clicks during a slow save ask for one change', async () => {
  const { app, main, type } = await editing();
  const save = main.hold('document-save');
  type('x');
  const picked = Promise.withResolvers<string>();
  const request = vi.fn(() => picked.promise);
  // Both calls wait for the same save. The first to get past it sets `changingLibrary`, and the
  // second then finds it set and gives null.
  const clicks = [changeLibrary(app, request), changeLibrary(app, request)];
  await save.next();
  save.end();
  expect(await clicks[1]).toBeNull();
  // Resolved only after the second click has ended, so the first change is still running when the
  // second is judged.
  picked.resolve('picked');
  expect([await clicks[0], request.mock.calls.length]).toEqual(['picked', 1]);
});

type Rig = Awaited<ReturnType<typeof editing>>;

async function openElsewhere({ app, main }: Rig) {
  const location = await main.bridge.storageGetLocation();
  return changeLibrary(app, async () => {
    main.answer('storage-get-location', () => ({ ...location, activeRoot: '/elsewhere' }));
  });
}

// Three rounds: Cancel makes no request; Confirm with an unchanged root makes one and keeps "Week
// one"; Confirm with a new root drops the process and shows the library. Confirm alone therefore
// discards nothing.
test('an unsaved process goes only with its library: not when the user stays, nor when they then pick no folder', async () => {
  const rig = await editing();
  const { app, answer } = rig;
  const { process, places } = app.stores;
  const edit = beginProcessEdit(blankForm(app.profile(), 0));
  process.reset({ edit: changeForm(edit, { title: 'Week one' }) });
  places.showScreen('process');
  const title = () => process.get().edit?.form.title;

  const request = vi.fn(async () => 'canceled');
  await Promise.all([changeLibrary(app, request), answer('cancel')]);
  expect([request.mock.calls.length, title()]).toEqual([0, 'Week one']);
  await Promise.all([changeLibrary(app, request), answer('confirm')]);
  expect([request.mock.calls.length, title(), places.get().screen]).toEqual([1, 'Week one', 'process']);
  await Promise.all([openElsewhere(rig), answer('confirm')]);
  expect([title(), places.get().screen]).toEqual([undefined, 'library']);
});

// The draft set aside comes first and the one on screen after it, so the items read "Kept for
// later.", "Wait.". The step marked for deletion belongs to the old SOP, and its mark must not go
// along.
test('what was gathered for an SOP of the old library can become a new one', async () => {
  const rig = await editing();
  const { app } = rig;
  const draft = () => app.stores.places.get().aiProcess;
  app.stores.capture.setDraftAside(draftOfNotes(['Kept for later.']));
  await startAddWithAi(app);
  addDraftNote(app);
  setDraftNoteText(app, draft()?.items[0]?.id ?? '', 'Wait.');
  toggleDraftDeletedStep(app, 0);
  await openElsewhere(rig);
  const items = [{ text: 'Kept for later.' }, { text: 'Wait.' }];
  expect(draft()).toMatchObject({ mode: 'new', targetId: null, items, deletedRefs: [] });
  // It has been joined to the open draft, and would turn up a second time if it also stayed set
  // aside.
  expect(app.stores.capture.get().setAside).toBeNull();
});
