/*
 * Runs the commands of the process page in a started app and reads the outcome from the process
 * store. The helper keeps the reply to an open waiting, so a test can send progress, cancel or
 * leave the page in between and only then let the reply go. The edit test needs no such reply: it
 * takes the right to save away and looks whether the edit is still there.
 */
import { expect, test } from 'vitest';
import { capabilitiesOf } from '../../../../test/support/capabilities.ts';
import { startedApp } from '../../../../test/support/pages/started-app.ts';
import { changeForm, openAddPane } from '../../rules/process/process-edit.ts';
import { leavePlace } from '../leave.ts';
import { cancelProcessDownload, newProcess, openProcess } from './open.ts';

/** The open of a process that is in the cloud, whose reply waits. */
async function opening() {
  const { app, main, settle } = await startedApp();
  main.answer('process-open', () => ({ ok: false, cancelled: true }));
  const opens = main.hold('process-open');
  // Not awaited: this promise cannot end before answer() releases the reply, so waiting for it
  // here would hang the test.
  void openProcess(app, { id: null, slug: 'week', folderRel: '' });
  const open = await opens.next();
  async function answer() {
    open.release();
    await settle();
  }
  return { app, main, answer, page: app.stores.process.get };
}

test.each([true, false])(
  'the edit of a process ends with the right to save it, unless something was written: %s',
  async (isEmpty) => {
    const { app, settle } = await startedApp();
    app.stores.library.setCapabilities(capabilitiesOf('editor'));
    await newProcess(app);
    const title = 'Start of the week';
    // Opening the add pane alters the edit but writes nothing into it, while a new title counts as
    // written.
    app.stores.process.change((edit) => (isEmpty ? openAddPane(edit, -1) : changeForm(edit, { title })));
    app.stores.library.setCapabilities(capabilitiesOf('reader'));
    await settle();
    expect(app.stores.process.get().edit === null).toBe(isEmpty);
  },
);

test('a download shows its progress, and is cancelled under the token of its open', async () => {
  const { app, main, answer, page } = await opening();
  // The ref has no id, so its slug 'week' is the token that followProcessDownloads compares with.
  main.emit('process-cascade-progress', { token: 'week', done: 1, total: 4 });
  expect(page().download).toMatchObject({ done: 1, total: 4 });
  cancelProcessDownload(app);
  await answer();
  expect(main.calls('process-open-cancel')).toEqual([['week']]);
  expect(page()).toMatchObject({ download: null, loading: false, loadError: 'Download cancelled.' });
});

test('the open of a page that has been left neither covers the window nor reaches the next page', async () => {
  const { app, main, answer, page } = await opening();
  await leavePlace(app);
  main.emit('process-hydrating', { token: 'week' });
  expect(page().download).toBeNull();
  await answer();
  expect(page().loadError).toBe('');
});
