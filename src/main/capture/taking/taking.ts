// Ties the taking of screenshots together, and has its keys and its process follow the session's file.

import type { Desktop, DeskWindow } from '../../../desktop/desktop.ts';
import { errorMessage } from '../../../shared/errors.ts';
import { type Failure, failure } from '../../../shared/reply.ts';
import type { GuardedHandle } from '../../gate/handle.ts';
import { diskSentenceFor } from '../../kit/disk-sentences.ts';
import { createGrabber } from '../grabber/grabber.ts';
import type { Sessions } from '../session/sessions.ts';
import { createShortcuts } from './shortcuts.ts';
import { createScreenshots, type ScreenshotDeps } from './take-screenshot.ts';
import { createTriggers } from './triggers.ts';

const NOT_STARTED = 'The capture session couldn’t be started. Try again.';
const KEYS_TAKEN = failure(
  'Another program uses one of your screenshot keys. Use the button, or choose other keys in Settings.',
);

export interface TakingDeps extends Omit<ScreenshotDeps, 'grabber'> {
  desktop: Desktop;
  sessions: Sessions;
  mainWindow(): DeskWindow | null;
  handleAtOnce: GuardedHandle;
}

/**
 * Wires the parts in the order they need each other: grabber, then triggers, then shortcuts. The
 * callbacks above name triggers before it exists, which works because they run only on a later key
 * press. Nothing is held until registerShortcuts is called on the result.
 */
export function createTaking(deps: TakingDeps) {
  const { desktop, store, sessions, log } = deps;
  const { screens, hotkeys, helpers } = desktop;
  const { access } = screens;
  const isSessionActive = () => store.read().active;

  // Handed over as a function, so displays plugged in or removed later are seen when it is called.
  // The primary display comes first and is filtered from the rest, so it is not listed twice.
  function scene() {
    const primary = screens.primary();
    const displays = [primary, ...screens.all().filter(({ id }) => id !== primary.id)];
    return { displays, own: { name: desktop.life.name, pid: desktop.windows.ownerPid } };
  }

  // Whoever pressed a global key may be in another program, so the window is brought up along with
  // the message.
  function tellFailure(told: Failure): void {
    deps.send('shortcut-failed', told);
    deps.mainWindow()?.show();
  }

  // Starting writes the session to disk, which can fail. A known disk error gets its own sentence,
  // anything else the general one.
  function onStartSession(): void {
    try {
      sessions.startOrResume(triggers.currentMode());
    } catch (error) {
      log(`[capture] Failed to start session: ${errorMessage(error)}`);
      tellFailure(failure(diskSentenceFor(error) ?? NOT_STARTED));
    }
  }

  const grabber = createGrabber({ ...deps, helpers, scene });
  const triggers = createTriggers({
    ...deps,
    access,
    grabber,
    takeScreenshot: createScreenshots({ ...deps, grabber }),
    tellFailure,
  });
  const shortcuts = createShortcuts({
    ...deps,
    hotkeys,
    access,
    isSessionActive,
    onStartSession,
    onCapture: () => void triggers.byShortcut(),
    // Only sends the message and doesn't raise the window, since the session has begun and can go
    // on by the button.
    onRefused: () => deps.send('shortcut-failed', KEYS_TAKEN),
  });
  triggers.registerRequests(deps.handleAtOnce);

  // Runs on each change of the store, also when a frame is added; keys already held are then left
  // as they are. Quick changes are worked off in turn, and each turn reads the state afresh, so
  // the last one decides.
  store.onChange(() => {
    if (access === 'none') return;
    void shortcuts.followSession();
    if (isSessionActive()) grabber.warm();
    else grabber.rest();
  });

  return shortcuts;
}
