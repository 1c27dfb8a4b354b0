// The keys that take a screenshot from any program, as the user has set them.

import { DEFAULT_SHORTCUTS } from '../../../shared/preferences.ts';
import type { Shortcuts } from '../../../shared/requests/shell.ts';
import { platform } from '../../bridge/client.ts';
import { useApp } from '../../commands/context.ts';
import { acceleratorKeys } from '../../rules/capture/shortcut-keys.ts';
import { useStore } from '../../state/store.ts';
import { Keys } from '../../ui/Keys.tsx';

export function ShortcutKeys({ slot }: { slot: keyof Shortcuts }) {
  const chosen = useStore(useApp().stores.settings, ({ prefs }) => prefs.shortcuts?.[slot]);
  return <Keys caps={acceleratorKeys(chosen || DEFAULT_SHORTCUTS[slot], platform())} />;
}
