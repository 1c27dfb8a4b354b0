// Making a new version. It has a new id, which the reader follows, and it opens in an edit of its own:
// Cancel never reaches back to the version before.

import type { NewVersionChoice, Waits } from '../../../shared/requests/versions.ts';
import type { DocumentView } from '../../../shared/sop-view.ts';
import { NOTICE_MS } from '../../state/open-sop/save-round.ts';
import { answerOf } from '../answer-of.ts';
import type { App } from '../app.ts';
import { beginMove, closeEditor, editorIsFree, renameReaderTop, whileSettling } from '../leave.ts';
import { refreshLibrary } from '../library.ts';
import { enterEditor } from '../open.ts';

/** A sync client often holds a file for a moment after it has changed. */
const RELOAD_AFTER_MS = [0, 250, 750, 1500];

const NOT_SAVED = 'Your latest changes aren’t saved yet, so no new version was made. Try again once they’re saved.';
const NOT_REOPENED = 'Saved — but the updated SOP couldn’t be reopened for editing just now. Press Edit to continue.';
const WAITS_TOAST_MS = 6000;

function madeText({ version, heldForReview, proposed }: Waits): string {
  if (heldForReview) return `Version ${version} is waiting in Review. It goes live once it’s approved.`;
  return proposed ? `Version ${version} saved as a proposal — an Editor publishes it` : `New version ${version}`;
}

/** One command on versions at a time. Answers false, and does nothing, while another runs. */
export async function whileBusy(app: App, work: () => Promise<boolean>): Promise<boolean> {
  const { versions } = app.stores;
  if (versions.get().busy) return false;
  versions.setBusy(true);
  try {
    return await work();
  } finally {
    versions.setBusy(false);
  }
}

export async function reloadAfterSave(app: App, id: string): Promise<DocumentView | null> {
  for (const wait of RELOAD_AFTER_MS) {
    if (wait > 0) await app.clock.sleep(wait);
    const reply = await app.bridge.documentLoad(id).catch(() => null);
    if (reply?.ok) return reply;
  }
  return null;
}

async function commitAndOpen(app: App, token: string, choice: NewVersionChoice): Promise<boolean> {
  const { openSop, reader, versions } = app.stores;
  const isWanted = beginMove(app);
  const request = app.bridge.documentCommitVersion({ token, ...choice, author: app.signer() });
  const reply = await answerOf(request, 'Failed to create the new version');
  if (!reply.ok) {
    app.toast(reply.error);
    return false;
  }

  // The reader may have heard of the new id by itself.
  const follows = () => isWanted() && (app.stillOpen(token) || app.stillOpen(reply.id));
  const doc = follows() ? await reloadAfterSave(app, reply.id) : null;
  versions.setDialog(null);
  if (openSop.get().activeId === token) closeEditor(app);
  renameReaderTop(app, token, reply.id);
  if (!follows() || !doc || !enterEditor(app, reply.id, doc)) reader.reload();
  const made = follows() && !doc ? NOT_REOPENED : madeText(reply);
  // This toast replaces the one in which the save has just told them.
  const notices = app.saver.told();
  if (notices.length > 0) app.toast([made.replace(/\.?$/, '.'), ...notices].join(' '), NOTICE_MS);
  else app.toast(made, reply.proposed || reply.heldForReview ? WAITS_TOAST_MS : undefined);
  void refreshLibrary(app);
  return true;
}

export function createSopVersion(app: App, token: string, choice: NewVersionChoice): Promise<boolean> {
  const { openSop } = app.stores;
  async function fromEditor(): Promise<boolean> {
    if (await app.saver.settle()) return commitAndOpen(app, openSop.get().activeId ?? token, choice);
    app.toast(NOT_SAVED);
    return false;
  }
  return whileBusy(app, async () => {
    if (!(await editorIsFree(app))) return false;
    return openSop.get().activeId === token ? whileSettling(app, fromEditor) : commitAndOpen(app, token, choice);
  });
}

/** Asks for whatever has not been chosen yet. */
export function requestNewVersion(
  app: App,
  token: string,
  label: string,
  { versionKind, origin }: Partial<NewVersionChoice> = {},
): void {
  const { versions } = app.stores;
  if (versions.get().busy) return;
  if (versionKind && origin) void createSopVersion(app, token, { versionKind, origin });
  else versions.setDialog({ token, label, versionKind });
}
