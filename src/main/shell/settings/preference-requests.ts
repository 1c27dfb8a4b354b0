// Reading and saving the settings, together with what the organisation fixes of them.

import { fieldsOf } from '../../../shared/plain.ts';
import type { ManagedSettingsView } from '../../../shared/requests/accounts.ts';
import type { GuardedHandle } from '../../gate/handle.ts';
import { orFailure } from '../or-failure.ts';
import type { PreferencesStore } from './preferences-file.ts';

export function registerPreferenceRequests(
  guardedHandle: GuardedHandle,
  preferences: PreferencesStore,
  managedView: () => ManagedSettingsView,
): void {
  guardedHandle('prefs-get', () =>
    orFailure(() => ({ ok: true, data: preferences.loadPreferences(), managed: managedView() })),
  );

  guardedHandle('prefs-save', (_, payload) =>
    orFailure(() => {
      // A page's copy of the favourites is as old as its last read; their own requests keep them.
      const updates = Object.entries(fieldsOf(payload)).filter(([key]) => key !== 'favorites');
      const { data, refused } = preferences.savePreferences(Object.fromEntries(updates));
      return { ok: true, data, managed: managedView(), ...(refused.length > 0 && { refused }) };
    }),
  );
}
