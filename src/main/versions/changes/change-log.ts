// The rules for a version's entry in the change log. A text that a person wrote is never replaced by a generated one.

import type { ChangelogEntry, StoredManifest, VersionHistoryEntry } from '../../../shared/manifest.ts';
import { fieldsOf, isRecord, listOf, type PlainRecord, textOr, type Untested } from '../../../shared/plain.ts';
import { mintDocId } from '../../packages/ids.ts';

/** An entry of the change log or of the cached history, as it was read. */
export type StoredEntry = Untested<ChangelogEntry & VersionHistoryEntry> & PlainRecord;

interface OneVersion {
  tipManifest: StoredManifest;
  versionId: string;
  /** Finds the entries from before they had ids. */
  version: string;
}

export const entriesOf = (list: unknown): StoredEntry[] => listOf(list).filter(isRecord);

export const isUserNote = (entry: StoredEntry | undefined): boolean =>
  entry?.edited_by_user === true && textOr(entry.change).trim() !== '';

/**
 * The change log with every note that a person wrote under its version's id. A first version often has no entry,
 * or one without an id; its note then stands only in the cached history, or under its label.
 */
export function logWithNotes({ id, version, changelog, version_history }: StoredManifest): StoredEntry[] {
  const log = entriesOf(changelog);
  const own: StoredEntry[] = log
    .filter((entry) => !entry.version_id && entry.version === version)
    .map((entry) => ({ ...entry, version_id: id }));
  for (const note of [...entriesOf(version_history), ...own].filter(isUserNote)) {
    const { version_id, version: label, date, change } = note;
    if (log.some((entry) => entry.version_id === version_id)) continue;
    const at = log.findIndex((entry) => !entry.version_id && entry.version === label && entry.change === change);
    if (at === -1) log.unshift({ version: label, date, change, version_id, edited_by_user: true });
    else log[at] = { ...log[at], version_id };
  }
  return log;
}

/** What makes a version a further one beside itself. */
export function underFreshId({ id: formerId, changelog }: StoredManifest, id = mintDocId()) {
  const follow = (entry: unknown) =>
    fieldsOf(entry).version_id === formerId ? { ...fieldsOf(entry), version_id: id } : entry;
  return { id, changelog: listOf(changelog).map(follow) };
}

/** The manifest's two lists with the fields laid over the version's entries; null when it has none. */
function withEntriesChanged(
  { tipManifest, versionId, version }: OneVersion,
  fields: StoredEntry,
): StoredManifest | null {
  const hasId = (entry: StoredEntry) => versionId !== '' && entry.version_id === versionId;
  const isLogged = (entry: StoredEntry) =>
    hasId(entry) || (!entry.version_id && version !== '' && entry.version === version);
  const changed = (list: unknown, matches: typeof hasId) =>
    listOf(list).map((entry) => (isRecord(entry) && matches(entry) ? { ...entry, ...fields } : entry));

  const { changelog, version_history } = tipManifest;
  if (!entriesOf(changelog).some(isLogged) && !entriesOf(version_history).some(hasId)) return null;
  return {
    changelog: changed(changelog, isLogged),
    ...(Array.isArray(version_history) && { version_history: changed(version_history, hasId) }),
  };
}

export function updateChangelogText({
  change,
  byUser = false,
  ...version
}: OneVersion & { change: string; byUser?: boolean }) {
  return withEntriesChanged(version, { change, ...(byUser && { edited_by_user: true }) });
}

export function attachGeneratedBeside({ generated, ...version }: OneVersion & { generated: string }) {
  return generated.trim() === '' ? null : withEntriesChanged(version, { change_generated: generated.trim() });
}

/** A restored version goes on saying where it came from. */
export function finalizedEntryText(entry: StoredEntry | undefined, generatedText: string): string {
  const [current, generated] = [textOr(entry?.change).trim(), generatedText.trim()];
  const isRestore = entry?.version_kind === 'revert' || /^Restored (from v|an earlier version)/.test(current);
  if (!isRestore || current === '') return generated;
  return current.includes(generated) ? current : `${current} — ${generated}`;
}

export function finalizeVersion({ tipManifest }: { tipManifest: StoredManifest }): StoredManifest | null {
  return tipManifest.version_pending ? { version_pending: false } : null;
}

/** The lists with the text of what was changed in the current version. Null when they have it. */
export function withChangeText(tipManifest: StoredManifest, generated: string): StoredManifest | null {
  const version = { tipManifest, versionId: textOr(tipManifest.id), version: textOr(tipManifest.version) };
  const own = entriesOf(tipManifest.changelog).find((entry) => entry.version_id === tipManifest.id);
  if (isUserNote(own))
    return own?.change_generated === generated ? null : attachGeneratedBeside({ ...version, generated });
  // A note that was cleared is the user's no longer, and the next text must not pass for one.
  const cleared = own?.edited_by_user === true && { edited_by_user: undefined };
  // An export in the middle of the edit has added what was changed by then.
  const outdated = own?.change_generated ? ` — ${own.change_generated}` : '';
  const change = finalizedEntryText(own && { ...own, change: textOr(own.change).replace(outdated, '') }, generated);
  if (change === own?.change && !cleared) return null;
  return withEntriesChanged(version, {
    change,
    ...(change !== generated && { change_generated: generated }),
    ...cleared,
  });
}
