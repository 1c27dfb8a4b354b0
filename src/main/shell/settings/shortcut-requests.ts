// The two global capture shortcuts: what they are, and changing them.

import { errorMessage } from '../../../shared/errors.ts';
import { fieldsOf } from '../../../shared/plain.ts';
import { DEFAULT_SHORTCUTS, type Preferences } from '../../../shared/preferences.ts';
import { failure } from '../../../shared/reply.ts';
import type { ReplyOf } from '../../../shared/requests/declared.ts';
import type { Shortcuts } from '../../../shared/requests/shell.ts';
import type { GuardedHandle } from '../../gate/handle.ts';
import type { LogLine } from '../../kit/log-file.ts';
import type { PreferencesStore } from './preferences-file.ts';
import { checkAccelerator, sameAccelerator } from './shortcut-accelerator.ts';

const SAME = 'Primary and secondary are the same shortcut. Choose a different one.';
const TAKEN =
  'That shortcut is already used by another app or by your system. Your previous shortcut is still in place.';
const NOT_SAVED = 'The new shortcut works for now, but it couldn’t be saved, so it will be gone at the next start.';
const NOT_CHANGED = 'The shortcut couldn’t be changed. Your previous shortcut is still in place.';

/** Swaps the pair that is registered with the system; when it cannot, the old pair stays. */
export type ReplaceShortcuts = (pair: Shortcuts) => { ok: true } | { ok: false; which: keyof Shortcuts };

export interface ShortcutDeps {
  preferences: PreferencesStore;
  /** Comes with screen capture. Until then there is nothing that a shortcut could do, and no way to change one. */
  replaceShortcuts?: ReplaceShortcuts;
  print: LogLine;
}

export const shortcutsOf = ({ shortcuts }: Preferences): Shortcuts => ({
  primary: shortcuts?.primary || DEFAULT_SHORTCUTS.primary,
  secondary: shortcuts?.secondary || DEFAULT_SHORTCUTS.secondary,
});

export function registerShortcutRequests(
  guardedHandle: GuardedHandle,
  { preferences, replaceShortcuts, print }: ShortcutDeps,
) {
  function update(payload: unknown, replace: ReplaceShortcuts): ReplyOf<'update-shortcuts'> {
    const asked = fieldsOf<Shortcuts>(payload);
    const primary = checkAccelerator(asked.primary);
    if (!primary.ok) return { ...failure(primary.reason), which: 'primary' };
    const secondary = checkAccelerator(asked.secondary);
    if (!secondary.ok) return { ...failure(secondary.reason), which: 'secondary' };
    if (sameAccelerator(primary.accel, secondary.accel)) return { ...failure(SAME), which: 'secondary' };

    const shortcuts = { primary: primary.accel, secondary: secondary.accel };
    const replaced = replace(shortcuts);
    if (!replaced.ok) return { ...failure(TAKEN), which: replaced.which };
    try {
      preferences.savePreferences({ shortcuts });
      return { ok: true, ...shortcuts };
    } catch (error) {
      print(`[main] Could not persist shortcuts to prefs: ${errorMessage(error)}`);
      return failure(NOT_SAVED);
    }
  }

  guardedHandle('get-shortcuts', () => ({ ok: true, ...shortcutsOf(preferences.getPreferences()) }));

  if (!replaceShortcuts) return;
  guardedHandle('update-shortcuts', (_, payload) => {
    try {
      return update(payload, replaceShortcuts);
    } catch (error) {
      print(`[main] update-shortcuts failed: ${errorMessage(error)}`);
      return failure(NOT_CHANGED);
    }
  });
}
