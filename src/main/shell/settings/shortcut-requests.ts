// The two global capture shortcuts: what they are, and changing them.

import { SAME_SHORTCUTS, SHORTCUT_NOT_CHANGED } from '../../../shared/accelerator.ts';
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

const TAKEN =
  'That shortcut is already used by another app or by your system. Your previous shortcut is still in place.';
/**
 * Used when registration succeeded and only the save failed, so it must not say that the old pair
 * is still in place.
 */
const NOT_SAVED = 'The new shortcut works for now, but it couldn’t be saved, so it will be gone at the next start.';

/** Swaps the pair that is registered with the system; when it cannot, the old pair stays. */
export type ReplaceShortcuts = (pair: Shortcuts) => Promise<{ ok: true } | { ok: false; which: keyof Shortcuts }>;

export interface ShortcutRequestDeps {
  preferences: PreferencesStore;
  replaceShortcuts: ReplaceShortcuts;
  print: LogLine;
}

/**
 * `||` rather than `??`, so an empty string falls back to the default as well as null, which the
 * store gives for a piece of the wrong type. Each half falls back on its own.
 */
export const shortcutsOf = ({ shortcuts }: Preferences): Shortcuts => ({
  primary: shortcuts?.primary || DEFAULT_SHORTCUTS.primary,
  secondary: shortcuts?.secondary || DEFAULT_SHORTCUTS.secondary,
});

export function registerShortcutRequests(
  guardedHandle: GuardedHandle,
  { preferences, replaceShortcuts, print }: ShortcutRequestDeps,
) {
  // Checks both texts before anything is touched, primary first, so a pair with two faults reports
  // only the primary. A missing field arrives as undefined and is refused by `checkAccelerator`.
  // When both are the same shortcut, as with `Alt+S` and `option+s`, the secondary is blamed.
  async function update(payload: unknown): Promise<ReplyOf<'update-shortcuts'>> {
    const asked = fieldsOf<Shortcuts>(payload);
    const primary = checkAccelerator(asked.primary);
    if (!primary.ok) return { ...failure(primary.reason), which: 'primary' };
    const secondary = checkAccelerator(asked.secondary);
    if (!secondary.ok) return { ...failure(secondary.reason), which: 'secondary' };
    if (sameAccelerator(primary.accel, secondary.accel)) return { ...failure(SAME_SHORTCUTS), which: 'secondary' };

    const shortcuts = { primary: primary.accel, secondary: secondary.accel };
    // Registration comes before the save, so a pair that the system refuses never reaches the
    // preferences file.
    const replaced = await replaceShortcuts(shortcuts);
    if (!replaced.ok) return { ...failure(TAKEN), which: replaced.which };
    try {
      // The whole `shortcuts` value is replaced, since the store merges only at the top level;
      // both halves must therefore be passed.
      preferences.savePreferences({ shortcuts });
      return { ok: true, ...shortcuts };
    } catch (error) {
      print(`[main] Could not persist shortcuts to prefs: ${errorMessage(error)}`);
      // The new pair stays registered here; nothing is rolled back.
      return failure(NOT_SAVED);
    }
  }

  // Read afresh at every request. `getPreferences` falls back to the defaults for an unreadable
  // file, so this gives a pair even then.
  guardedHandle('get-shortcuts', () => ({ ok: true, ...shortcutsOf(preferences.getPreferences()) }));

  // Catches what `update` lets through, such as a registration that throws. The details go to the
  // log, and the page gets a fixed sentence without `which`.
  guardedHandle('update-shortcuts', async (_, payload) => {
    try {
      return await update(payload);
    } catch (error) {
      print(`[main] update-shortcuts failed: ${errorMessage(error)}`);
      return failure(SHORTCUT_NOT_CHANGED);
    }
  });
}
