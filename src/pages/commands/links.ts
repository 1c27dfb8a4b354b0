// A link, or a file that was double-clicked. It comes at any moment: it waits for whatever cannot make way, and what
// the user was doing is saved, or kept for them.

import { shownTitle } from '../../shared/manifest.ts';
import type { DeepLink } from '../../shared/requests/shell.ts';
import { isReady } from '../rules/gates.ts';
import { isBlankSop } from '../rules/save.ts';
import { type Store, untilStore } from '../state/store.ts';
import { leaveField } from '../ui/leave-field.ts';
import type { App } from './app.ts';
import { cancelAiDraft, keepForLater } from './capture/ending.ts';
import { leavePlace, settleOpenSop } from './leave.ts';
import { openSop, openSopFromPath } from './open.ts';
import { openProcess } from './process/open.ts';

const LOSE_ADDITIONS = {
  title: 'Open another document?',
  description:
    'A link or a file wants to open. The screenshots and notes that you are adding to this SOP will be lost.',
  confirmLabel: 'Open it and lose them',
  cancelLabel: 'Stay here',
  danger: true,
};

/** Why a file that was double-clicked does not open. */
const refusedFileText = (reason = '') =>
  reason === 'symlink'
    ? 'That file is only a link to an SOP or Process kept somewhere else. Open the file that it leads to.'
    : 'That file can’t be opened. It may have been moved, renamed or deleted.';

/** A gate, a build, a change of library, or a move that waits for its save or for an answer. */
async function untilNothingHoldsThePage({ stores }: App): Promise<void> {
  const { session, overlays, capture, openSop, process } = stores;
  const hold = <State>(store: Store<State>, isFree: (state: State) => boolean) => ({
    isFree: () => isFree(store.get()),
    end: () => untilStore(store, isFree),
  });
  const holds = [
    hold(session, isReady),
    hold(overlays, ({ build, changingLibrary }) => build === 'hidden' && !changingLibrary),
    hold(capture, ({ processing }) => !processing),
    hold(openSop, ({ settling }) => settling === 0),
    hold(process, ({ saving }) => !saving),
  ];
  const firstHeld = () => holds.find(({ isFree }) => !isFree());
  for (let held = firstHeld(); held; held = firstHeld()) await held.end();
}

/** False when the user stays where they are. */
async function makeWay(app: App): Promise<boolean> {
  const { openSop: editor, overlays, places } = app.stores;
  leaveField();
  // A panel would cover what the link opens, and before that any question.
  overlays.close();
  if (places.get().aiProcess?.mode === 'resubmit' && !(await cancelAiDraft(app, LOSE_ADDITIONS))) return false;
  if (places.get().aiProcess) await keepForLater(app);
  const isSettled = editor.get().marker === null || (await settleOpenSop(app));
  // It is closed by now when the user has given its changes up.
  const { marker, activeDoc } = editor.get();
  if (marker && !isSettled) return false;
  if (!(await leavePlace(app))) return false;
  if (marker && activeDoc && !isBlankSop(activeDoc)) app.toast(`“${shownTitle(activeDoc.title)}” is saved.`);
  return true;
}

/** How to open what the link names; null for a link that names nothing we know. */
function openerOf(app: App, { action, params }: DeepLink): (() => Promise<unknown>) | null {
  const { id, token, slug, folderRel = '' } = params;
  if (action === 'open-doc' && id) return () => openSop(app, id);
  if (action === 'open-path' && token) return () => openSopFromPath(app, token);
  if (action === 'open-process' && slug) return () => openProcess(app, { id: null, slug, folderRel });
  return null;
}

export async function followLink(app: App, link: DeepLink): Promise<void> {
  const { session, openSop: editor } = app.stores;
  const { action, params } = link;
  if (action === 'reset' && params.token) {
    session.openReset(params.token);
    // The link may have started the program.
    await untilStore(session, ({ authState }) => authState !== 'loading');
    if (session.get().authState !== 'unauthenticated')
      app.toast('You are signed in. Sign out to set a new password with this link.');
    return;
  }
  await untilNothingHoldsThePage(app);
  if (action === 'open-process-outside') {
    app.toast('Ostrel opens Process files from your library. Move it into your library folder to open it.');
  }
  if (action === 'open-refused') app.toast(refusedFileText(params.reason));
  const open = openerOf(app, link);
  const isOpenAlready = action === 'open-doc' && editor.get().activeId === params.id;
  if (open && !isOpenAlready && (await makeWay(app))) await open();
}
