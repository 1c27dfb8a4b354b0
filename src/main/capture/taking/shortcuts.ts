// The three global shortcuts. The one that starts a session is always held; the two that take a screenshot only while
// a session runs, because a held key reaches no other program, and terminals need Ctrl+D.

import type { Hotkeys, ScreenAccess } from '../../../desktop/desktop.ts';
import { sessionShortcut } from '../../../shared/capture.ts';
import { DEFAULT_SHORTCUTS, type Preferences } from '../../../shared/preferences.ts';
import { createQueue } from '../../../shared/queue.ts';
import type { Shortcuts } from '../../../shared/requests/shell.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { checkAccelerator } from '../../shell/settings/shortcut-accelerator.ts';
import type { ReplaceShortcuts } from '../../shell/settings/shortcut-requests.ts';

const SLOTS = ['primary', 'secondary'] as const;

export interface ShortcutDeps {
  hotkeys: Hotkeys;
  access: ScreenAccess;
  preferences(): Preferences;
  isSessionActive(): boolean;
  onCapture(): void;
  onStartSession(): void;
  /** A session has begun without one of its keys. Called once in a run of the program. */
  onRefused(): void;
  log: LogLine;
}

function storedPair({ shortcuts }: Preferences): Shortcuts {
  const usable = (slot: keyof Shortcuts) => {
    const checked = checkAccelerator(shortcuts?.[slot]);
    return checked.ok ? checked.accel : DEFAULT_SHORTCUTS[slot];
  };
  return { primary: usable('primary'), secondary: usable('secondary') };
}

export function createShortcuts({
  hotkeys,
  access,
  preferences,
  isSessionActive,
  onCapture,
  onStartSession,
  onRefused,
  log,
}: ShortcutDeps) {
  const inTurn = createQueue();
  let changedPair: Shortcuts | undefined;
  let isStarted = false;
  let hasToldRefusal = false;
  /** Null while the pair is not wanted; a key that another program has is not among them. */
  let held: string[] | null = null;

  async function register(accelerator: string, run: () => void): Promise<boolean> {
    const isGranted = await hotkeys.register(accelerator, run);
    if (!isGranted) log(`[capture] Could not register "${accelerator}" — another app may have claimed it`);
    return isGranted;
  }

  async function letGo(): Promise<void> {
    for (const accelerator of held ?? []) await hotkeys.release(accelerator);
    held = null;
  }

  /** Answers the first slot whose key was refused. */
  async function hold(pair: Shortcuts): Promise<keyof Shortcuts | undefined> {
    const granted: string[] = [];
    for (const slot of SLOTS) if (await register(pair[slot], onCapture)) granted.push(pair[slot]);
    held = granted;
    return SLOTS.find((slot) => !granted.includes(pair[slot]));
  }

  async function follow(): Promise<void> {
    if (!isStarted || !isSessionActive()) return letGo();
    if (held !== null) return;
    const refused = await hold(changedPair ?? storedPair(preferences()));
    if (refused === undefined || hasToldRefusal) return;
    hasToldRefusal = true;
    onRefused();
  }

  /** Tries the new keys, and keeps hold of them only while a session runs. */
  const replaceShortcuts: ReplaceShortcuts = (pair) =>
    inTurn(async () => {
      if (access === 'none') return { ok: true };
      await letGo();
      const which = await hold(pair);
      if (which) await letGo();
      else changedPair = pair;
      await follow();
      return which ? { ok: false, which } : { ok: true };
    });

  return {
    replaceShortcuts,
    followSession: () => inTurn(follow),

    registerShortcuts: () =>
      inTurn(async () => {
        if (access === 'none') return;
        isStarted = true;
        await register(sessionShortcut(access === 'darwin'), () => isSessionActive() || onStartSession());
        await follow();
      }),

    unregisterShortcuts(): void {
      isStarted = false;
      held = null;
      hotkeys.releaseAll();
    },
  };
}
