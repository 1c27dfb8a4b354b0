import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { createPreferencesStore } from '../../src/main/shell/settings/preferences-file.ts';

/** Or it would open at the first sign-in, over whatever a test or a measurement wants to see. */
export function skipWalkthrough(userData: string): void {
  mkdirSync(userData, { recursive: true });
  createPreferencesStore(path.join(userData, 'prefs.json')).savePreferences({ intro_seen: true });
}
