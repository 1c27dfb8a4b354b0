/*
 * Closes fake windows whose page has reported unsaved work and checks whether they stay open, who
 * is asked and whether the edits count as given up. Each test gets a fresh guard, so its first
 * close turns to the page. Questions to the user are collected, and the test answers them by
 * button index.
 */
import { expect, test, vi } from 'vitest';
import { fakeDesktop, fakeWindow } from '../../../../test/support/fake-desktop.ts';
import { attachUnsavedQuitGuard } from './quit-guard.ts';

function windowWithUnsavedWork() {
  const { desktop, seen } = fakeDesktop();
  const window = fakeWindow();
  const guard = attachUnsavedQuitGuard(window, desktop.prompts);
  guard.noteUnsaved(true);
  return { window, guard, questions: seen.questions };
}

test('the page is asked once at a time, and its answer decides', () => {
  const { window, guard } = windowWithUnsavedWork();
  window.hide();
  window.close();
  window.close();
  expect(window).toMatchObject({ destroyed: false, visible: true, page: { sent: [['confirm-quit-unsaved']] } });

  // A cancel ends the asking, so the next close sends a second message; discard closes the window
  // by itself.
  guard.noteDecision('cancel');
  window.close();
  expect([window.destroyed, window.page.sent.length]).toEqual([false, 2]);

  guard.noteDecision('discard');
  expect([window.destroyed, guard.editsWereGivenUp()]).toEqual([true, true]);
});

test.each<[string, (rig: ReturnType<typeof windowWithUnsavedWork>) => unknown]>([
  ['has saved meanwhile', ({ guard }) => guard.noteUnsaved(false)],
  ['has crashed', ({ window }) => window.page.emit('gone', 'crashed')],
  ['was loaded anew', ({ window }) => window.page.finishLoading()],
])('a page that was asked and then %s no longer holds the window open', (_, happen) => {
  const rig = windowWithUnsavedWork();
  rig.window.close();
  happen(rig);
  rig.window.close();
  expect([rig.window.destroyed, rig.guard.editsWereGivenUp()]).toEqual([true, false]);
});

// The guard stops a close only after its message to the page was sent, so a send that throws lets
// the close through.
test('a page that cannot be asked does not hold the window open', () => {
  const { window } = windowWithUnsavedWork();
  window.page.destroyed = true;
  window.close();
  expect(window.destroyed).toBe(true);
});

test('while the page hangs, a second close asks the user instead', async () => {
  const { window, guard, questions } = windowWithUnsavedWork();
  window.close();
  window.page.emit('unresponsive');
  window.close();
  window.close();
  expect(questions).toHaveLength(1);

  questions[0]?.answer(0);
  // Button 0 is Wait. The guard can ask again only once that answer's promise has settled, so the
  // close is repeated until the second question appears.
  await vi.waitFor(() => {
    window.close();
    expect(questions).toHaveLength(2);
  });
  expect(window.destroyed).toBe(false);

  // Button 1 destroys the window without a decision from the page, so nothing counts as given up.
  questions[1]?.answer(1);
  await vi.waitFor(() => expect(window.destroyed).toBe(true));
  expect(guard.editsWereGivenUp()).toBe(false);
});
