// Reading an SOP's history: its rows, an older version on the desk, and the note of a version.

import type { HistoryRow } from '../../../shared/requests/versions.ts';
import type { ChangelogView } from '../../../shared/sop-view.ts';
import { answerOf } from '../answer-of.ts';
import type { App } from '../app.ts';

/** A history that cannot be read again stays as it was shown. */
export async function loadHistory(app: App, token: string): Promise<void> {
  const { versions } = app.stores;
  const isLatest = app.latest(`history ${token}`);
  const reply = await answerOf(app.bridge.lineageHistory(token), 'Could not load the versions.');
  if (!isLatest()) return;
  if (!reply.ok) return versions.learn(token, { error: versions.get().history ? '' : reply.error });
  const { viewed } = versions.get();
  const isStillOther = reply.versions.some(({ id, isTip }) => id === viewed?.id && !isTip);
  versions.learn(token, { history: reply, error: '', viewed: isStillOther ? viewed : null });
}

export function viewCurrent(app: App, token: string): void {
  app.latest('view-version');
  app.stores.versions.learn(token, { viewed: null, error: '' });
}

/** A version that is still in the cloud is downloaded for this. */
export async function viewVersion(app: App, token: string, { id, syncing }: HistoryRow): Promise<void> {
  const { versions } = app.stores;
  const isLatest = app.latest('view-version');
  versions.learn(token, { error: '', ...(syncing && { downloading: id }) });
  const fallback = syncing ? 'Couldn’t download that version from your cloud storage.' : 'Could not load that version.';
  const reply = await answerOf(app.bridge.documentLoadVersion(token, id), fallback);
  if (versions.get().downloading === id) versions.learn(token, { downloading: null });
  if (isLatest()) versions.learn(token, reply.ok ? { viewed: { id, doc: reply } } : { error: reply.error });
  if (reply.ok && syncing && versions.get().token === token) await loadHistory(app, token);
}

/** The editor shows the change log too. The note is in the file already, so nothing becomes unsaved. */
function updateChangelogNote(app: App, token: string, { id, version }: HistoryRow, change: string): void {
  const { openSop } = app.stores;
  const { activeId, activeDoc } = openSop.get();
  if (activeId !== token || !activeDoc) return;
  const matches = (entry: ChangelogView) => (entry.version_id ? entry.version_id === id : entry.version === version);
  openSop.amend({
    ...activeDoc,
    changelog: activeDoc.changelog.map((entry) => (matches(entry) ? { ...entry, change } : entry)),
  });
}

export async function saveVersionNote(app: App, token: string, row: HistoryRow, change: string): Promise<boolean> {
  const { versions } = app.stores;
  versions.learn(token, { error: '' });
  const request = app.bridge.documentUpdateChangelog({ token, versionId: row.id, version: row.version, change });
  const reply = await answerOf(request, 'Could not save the note.');
  if (!reply.ok) {
    if (versions.get().token === token) versions.learn(token, { error: reply.error });
    else app.toast(reply.error);
    return false;
  }
  await loadHistory(app, token);
  updateChangelogNote(app, token, row, change);
  return true;
}
