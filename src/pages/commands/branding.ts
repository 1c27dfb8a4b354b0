// The user's own mark on exported documents.

import type { DocumentBranding } from '../../shared/preferences.ts';
import type { App } from './app.ts';
import { changeSettings, saveSettings } from './settings.ts';

/**
 * Equals 262,144 bytes. The check below refuses only what is larger, so a file of exactly that
 * size passes.
 */
const MAX_LOGO_BYTES = 256 * 1024;
const NOT_SAVED = 'Could not save logo.';

const brandingOf = (app: App) => app.stores.settings.get().prefs.documentBranding ?? {};

/**
 * Merges one level deep: a field missing from `changes` keeps its present value.
 */
export function changeBranding(app: App, changes: DocumentBranding) {
  changeSettings(app, { documentBranding: { ...brandingOf(app), ...changes } });
}

/** Answers with the sentence to show, or null when the logo is in place. */
export async function uploadLogo(app: App, file: Blob): Promise<string | null> {
  if (file.type !== 'image/png') return 'Logo must be a PNG.';
  if (file.size > MAX_LOGO_BYTES) return 'Logo must be 256 KB or smaller.';
  try {
    const reply = await app.bridge.brandingSetLogo(new Uint8Array(await file.arrayBuffer()));
    if (!reply.ok) return reply.error || NOT_SAVED;
    // Reached only after the main process accepted the picture, so a refusal leaves the old logo's
    // settings in place.
    changeBranding(app, { logoPath: reply.logoPath, logoVersion: app.clock.now() });
    await saveSettings(app);
    return null;
  } catch {
    return NOT_SAVED;
  }
}

export function removeLogo(app: App) {
  // The merge in `changeBranding` can add or overwrite keys but not take them out, so both are
  // left out here.
  const { logoPath: _path, logoVersion: _version, ...documentBranding } = brandingOf(app);
  app.bridge.brandingClearLogo().catch(() => {});
  changeSettings(app, { documentBranding });
}
