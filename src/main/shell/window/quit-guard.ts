// Keeps the main window open while its page holds unsaved work, until the page has saved it or the user gave it up.
// A page that can no longer answer must never make the window impossible to close.

import type { DeskWindow, Prompts, Question, Stoppable } from '../../../desktop/desktop.ts';

const CLOSE_ANYWAY = 1;
const NOT_RESPONDING: Question = {
  kind: 'warning',
  title: 'Ostrel',
  message: 'Ostrel isn’t responding.',
  detail: 'If you close it now, changes that haven’t been saved yet will be lost.',
  buttons: ['Wait', 'Close anyway'],
  defaultButton: 0,
  cancelButton: 0,
};

export type QuitGuard = ReturnType<typeof attachUnsavedQuitGuard>;

/** The guard's state belongs to this one window: the next main window starts afresh. */
export function attachUnsavedQuitGuard(window: DeskWindow, prompts: Pick<Prompts, 'ask'>) {
  const { page } = window;
  let unsaved = false;
  let confirmed = false;
  let asking: 'nobody' | 'page' | 'user' = 'nobody';
  let responding = true;

  function askPage(close: Stoppable): void {
    try {
      page.send('confirm-quit-unsaved');
    } catch {
      return; // Nobody is left to ask, so the close goes through.
    }
    close.stop();
    asking = 'page';
    if (!window.visible) window.show();
    window.focus();
  }

  async function askUser(): Promise<void> {
    asking = 'user';
    const answer = await prompts.ask(window, NOT_RESPONDING).catch(() => null);
    if (asking === 'user') asking = 'page';
    if (answer === CLOSE_ANYWAY && !window.destroyed) window.destroy();
  }

  function forgetPage(): void {
    unsaved = false;
    asking = 'nobody';
    responding = true;
  }

  window.on('closeAsked', (close) => {
    if (confirmed || !unsaved) return;
    if (asking === 'nobody') return askPage(close);
    close.stop();
    if (asking === 'page' && !responding) void askUser();
  });
  page.on('gone', forgetPage);
  page.on('loaded', forgetPage);
  page.on('unresponsive', () => {
    responding = false;
  });
  page.on('responsive', () => {
    responding = true;
  });

  return {
    hasUnsavedWork: () => unsaved,
    /** The page said "close now". A window that was forced shut gave nothing up: its edits are still to be rescued. */
    editsWereGivenUp: () => confirmed,
    noteUnsaved(hasUnsaved: boolean): void {
      unsaved = hasUnsaved;
    },
    noteDecision(decision: unknown): void {
      asking = 'nobody';
      if (decision !== 'discard') return;
      confirmed = true;
      unsaved = false;
      if (!window.destroyed) window.close();
    },
  };
}
