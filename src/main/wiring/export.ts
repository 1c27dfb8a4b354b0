// SOPs on their way out: as files, and in windows of their own.

import { applyTranslationToDocument } from '../authoring/translation/payload.ts';
import { translateDocument } from '../authoring/translation/translate.ts';
import { createExports } from '../export/export.ts';
import { createPopouts } from '../export/popout/popouts.ts';
import type { Core } from './core.ts';

/**
 * `rooms` gathers whatever is not named here, so a room used below has to be part of `Core`.
 */
export function wireExport({ desktop, run, gate, guardedHandle, folders, preferences, ai, ...rooms }: Core) {
  const { documents, library, packages, versions, pictures } = rooms;
  const exports = createExports({
    guardedHandle,
    desktop,
    documents,
    library,
    packages,
    versions,
    ...pictures,
    log: run.log,
    workingDir: folders.working,
    preferences: preferences.getPreferences,
    // The translation comes back as a payload, which is then applied to the same `doc` it was made
    // from.
    translate: async (doc, sourceLang, targetLang, signal) =>
      applyTranslationToDocument(doc, await translateDocument({ doc, sourceLang, targetLang, client: ai, signal })),
  });
  // The index only tells whether the token is stale; the load still gets the original `id`. A
  // token that is not stale, or a load that fails, gives null.
  async function newerVersionOf(id: string) {
    const reply = library.index.currentIdForStaleToken(id) ? await documents.load(id, true) : null;
    return reply?.ok ? reply : null;
  }
  const popouts = createPopouts({
    ...exports,
    newerVersionOf,
    guardedHandle,
    desktop,
    registry: gate.windows,
    log: run.log,
  });
  // Windows that show SOPs must not outlive the session they were opened in.
  rooms.accounts.onSignedOut(popouts.closeAll);
  return { exports, popouts };
}
