// Publishing and discarding a proposed version, which may be open in the editor.

import type { DocumentView } from '../../../shared/sop-view.ts';
import { navCloseAll } from '../../rules/nav-stack.ts';
import { IT_GOES_TO_BIN } from '../../rules/recycle-bin.ts';
import { editedParentText } from '../../rules/review/wording.ts';
import { answerOf } from '../answer-of.ts';
import type { App } from '../app.ts';
import { closeEditor, dispatchNav, whileSettling } from '../leave.ts';
import { refreshLibrary } from '../library.ts';
import { whileBusy } from '../versions/new-version.ts';
import { tell } from './decide.ts';

type Proposal = { id: string; version: string };

const NOT_SAVED = 'Your edits to this version could not be saved, so it was not published.';

/**
 * The trim is for an empty version, which leaves just “version” without a space at its end.
 */
const named = (version: string) => `version ${version}`.trim();
const isInEditor = (app: App, id: string) => app.stores.openSop.get().activeId === id;

/**
 * `seen` is the stamp of the text the user agreed to publish. The editor closes only if it still
 * shows this document, and only after success or when the text has changed; after another error
 * the user keeps their place. The reader and the library are read again in each case.
 */
async function publish(app: App, id: string, seen: string): Promise<boolean> {
  const reply = await answerOf(app.bridge.documentPublishVersion(id, seen), 'Could not publish this version');
  if (reply.ok) {
    tell(app, `Published ${named(reply.version)}${reply.parentWasEdited ? `. ${editedParentText(reply)}` : ''}`);
  } else {
    tell(app, reply.error);
  }
  // Whoever was told that it has changed is shown the new text.
  if (isInEditor(app, id) && (reply.ok || 'changed' in reply)) closeEditor(app);
  app.stores.reader.reload();
  void refreshLibrary(app);
  return reply.ok;
}

export async function publishPendingProposal(
  app: App,
  { id, version, updated_at }: Proposal & Pick<DocumentView, 'updated_at'>,
): Promise<boolean> {
  const description = `Publish ${named(version)} so everyone sees it? The current published version is kept in the history.`;
  // The question comes before whileBusy, so nothing is marked busy while the user is still
  // thinking.
  if ((await app.ask({ title: 'Publish this version', description, confirmLabel: 'Publish' })) !== 'confirm')
    return false;

  async function saveAndPublish(): Promise<boolean> {
    // Open edits are saved first. The stamp is read only after that, because a save can give the
    // document a new one and the stamp handed in would then look outdated. That one serves only
    // when no document is open any more.
    if (await app.saver.settle()) return publish(app, id, app.stores.openSop.get().activeDoc?.updated_at ?? updated_at);
    tell(app, NOT_SAVED);
    return false;
  }
  return whileBusy(app, () =>
    isInEditor(app, id) ? whileSettling(app, saveAndPublish) : publish(app, id, updated_at),
  );
}

/**
 * The reader is closed only after success and only if it still shows this document; its effects
 * are emptied, so closing sets off nothing further. The new listing is awaited before the result
 * is given.
 */
async function discard(app: App, id: string): Promise<boolean> {
  const reply = await answerOf(app.bridge.documentDiscardProposal(id), 'Could not discard this version');
  tell(app, reply.ok ? 'Proposed version discarded' : reply.error);
  if (reply.ok && app.stillOpen(id)) dispatchNav(app, (nav) => ({ ...navCloseAll(nav), effects: [] }));
  await refreshLibrary(app);
  return reply.ok;
}

export async function discardProposedVersion(app: App, { id, version }: Proposal): Promise<boolean> {
  const description = `Discard proposed ${named(version)}? It was never published. ${IT_GOES_TO_BIN}`;
  const question = { title: 'Discard proposed version', description, confirmLabel: 'Discard', danger: true };
  if ((await app.ask(question)) !== 'confirm') return false;

  // No save may follow the discard.
  async function endEditAndDiscard(): Promise<boolean> {
    // The order matters: first the save under way ends, then the editor closes, and only then is
    // the version discarded. A save arriving after the discard would write to a document that is
    // gone.
    await app.saver.drain();
    closeEditor(app);
    return discard(app, id);
  }
  // Without an open editor there is no edit to end, so the discard goes out directly.
  return whileBusy(app, () => (isInEditor(app, id) ? whileSettling(app, endEditAndDiscard) : discard(app, id)));
}
