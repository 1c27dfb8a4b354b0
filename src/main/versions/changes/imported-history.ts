// A document that is imported may bring a revision history of its own. It is kept for the record, never as our change log.

import { localDay } from '../../../shared/local-day.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { fieldsOf, listOf, textOr, textOrNull } from '../../../shared/plain.ts';
import { entriesOf } from './change-log.ts';

export const IMPORT_NOTE = 'Imported; source document had prior change history.';

/** Changes the document in place. */
export function applyImportedChangeHistory(
  document: StoredManifest,
  { stashProvenance, now = new Date().toISOString() }: { stashProvenance: boolean; now?: string },
): StoredManifest {
  const source_changelog_raw = textOr(document.source_changelog_raw).trim();
  delete document.source_changelog_raw;
  if (source_changelog_raw === '' || !stashProvenance) return document;

  document.provenance = { ...fieldsOf(document.provenance), source_changelog_raw, imported_at: now };
  const first = entriesOf(document.changelog).find((entry) => entry.version === '1.0');
  const said = textOr(first?.change).trim();
  if (!first) {
    const date = localDay(textOrNull(document.created_at) ?? now);
    document.changelog = [...listOf(document.changelog), { version: '1.0', date, change: IMPORT_NOTE }];
  } else if (!/prior change history/i.test(said)) {
    first.change = `${said} ${IMPORT_NOTE}`.trim();
  }
  return document;
}
