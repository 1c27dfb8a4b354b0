import type { Preferences } from '../../../shared/preferences.ts';
import { useApp } from '../../commands/context.ts';
import { changeSettings } from '../../commands/settings.ts';
import { useStore } from '../../state/store.ts';

/** The settings in effect, and the way to change some of them. */
export function usePreferences(): [Preferences, (changes: Preferences) => void] {
  const app = useApp();
  return [useStore(app.stores.settings, ({ prefs }) => prefs), (changes) => changeSettings(app, changes)];
}
