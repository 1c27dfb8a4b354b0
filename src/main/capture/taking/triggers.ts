// What sets a screenshot off, a shortcut or the page's button: one at a time, with our own window out of the picture.

import type { DeskWindow, ScreenAccess } from '../../../desktop/desktop.ts';
import { type CaptureFrameEvent, type CaptureMode, readCaptureMode } from '../../../shared/capture.ts';
import { textOr } from '../../../shared/plain.ts';
import { type Failure, failure } from '../../../shared/reply.ts';
import type { GuardedHandle } from '../../gate/handle.ts';
import { diskSentenceFor } from '../../kit/disk-sentences.ts';
import { helperError } from '../../kit/log-words.ts';
import type { ScreenshotDeps, Wish } from './take-screenshot.ts';

const CAPTURE_DEBOUNCE_MS = 350;
/** Until the window manager reports the window gone, and then for its animation and for the others to repaint. */
const HIDING = Object.freeze({ looks: 60, lookMs: 25, afterKeyMs: 200, afterClickMs: 300 });

/** The window comes back all the same, though it may then take a letter that was meant for another program. */
const REFUSING_MS = 500;

/** Of a key that was pressed twice, or just after its session has ended. */
const NO_SESSION = failure('no_active_session');
const IN_FLIGHT = failure('capture_in_flight');
const NEEDS_X11 = 'Screenshots need an X11 session. Take one with your system’s own tool and paste it here.';
const NOT_TAKEN = 'The screenshot couldn’t be taken. Try again.';

export interface TriggerDeps extends Pick<ScreenshotDeps, 'grabber' | 'store' | 'preferences' | 'clock' | 'log'> {
  access: ScreenAccess;
  mainWindow(): DeskWindow | null;
  takeScreenshot(wish: Wish): Promise<CaptureFrameEvent | null>;
  /** Whoever pressed a key is at work in another program, and hears of nothing else. */
  tellFailure(failure: Failure): void;
}

export function createTriggers(deps: TriggerDeps) {
  const { grabber, store, preferences, clock, log } = deps;
  let chosenMode: CaptureMode | undefined;
  let uiMode = 'screenshot';
  let inFlight = false;
  let lastTriggerAt = Number.NEGATIVE_INFINITY;

  const survey = () => grabber.ask('survey').catch(() => null);

  function beginCapture(): boolean {
    const isTooSoon = clock.elapsed() - lastTriggerAt < CAPTURE_DEBOUNCE_MS;
    if (inFlight || isTooSoon) {
      log(`capture trigger dropped — ${inFlight ? 'capture already in flight' : 'debounce'}`);
      return false;
    }
    lastTriggerAt = clock.elapsed();
    inFlight = true;
    return true;
  }

  /** A window that the user has minimised is left alone. */
  async function withoutOurWindow<Result>(byKey: boolean, work: () => Promise<Result>): Promise<Result> {
    const window = deps.mainWindow();
    if (!window?.visible || window.minimised || preferences().keepVisibleDuringCaptures === true) return work();
    const before = await survey();
    // It learns of the user's minimising only a moment later, and may stand on another desktop.
    if (before?.ownShown === 0 && deps.access === 'x11') return work();
    window.hide();
    try {
      for (let look = 0; before?.ownShown && look < HIDING.looks; look++) {
        if (((await survey())?.ownShown ?? 0) < before.ownShown) break;
        await clock.sleep(HIDING.lookMs);
      }
      await clock.sleep(byKey ? HIDING.afterKeyMs : HIDING.afterClickMs);
      return await work();
    } finally {
      const inFront = byKey ? before?.activeId : null;
      if (inFront) await Promise.race([grabber.ask('refuseFocus'), clock.sleep(REFUSING_MS)]).catch(() => {});
      if (!window.destroyed) window.show({ activate: !byKey });
      if (inFront) grabber.ask('giveFocusBack', inFront).catch(() => {});
    }
  }

  async function trigger(
    byKey: boolean,
    mode: unknown,
    interactive: boolean,
  ): Promise<CaptureFrameEvent | Failure | null> {
    if (deps.access === 'none') return failure(NEEDS_X11);
    const session = store.read();
    if (!session.active) return NO_SESSION;
    if (!beginCapture()) return IN_FLIGHT;
    const wish = { mode: readCaptureMode(mode, session.mode), interactive, sessionId: session.session_id };
    try {
      return await withoutOurWindow(byKey, () => deps.takeScreenshot(wish));
    } catch (error) {
      log(`[capture] Screenshot failed: ${helperError(error)}`);
      return failure(diskSentenceFor(error) ?? NOT_TAKEN);
    } finally {
      inFlight = false;
    }
  }

  async function byShortcut(): Promise<void> {
    if (uiMode !== 'screenshot') return;
    const taken = await trigger(true, undefined, false);
    if (taken && 'error' in taken && taken !== NO_SESSION && taken !== IN_FLIGHT) deps.tellFailure(taken);
  }

  return {
    byShortcut,
    /** The mode in which the shortcut starts a session. */
    currentMode: () => chosenMode ?? readCaptureMode(preferences().defaultCaptureMode),

    registerRequests(handle: GuardedHandle): void {
      handle('take-screenshot', (_, mode, interactive) => trigger(false, mode, interactive !== false));
      handle('set-capture-mode', (_, given) => {
        const mode = readCaptureMode(given);
        const session = store.read();
        chosenMode = mode;
        if (session.active && session.mode !== mode) store.write({ ...session, mode });
        return { ok: true, mode };
      });
      handle('set-ui-capture-mode', (_, given) => {
        uiMode = textOr(given);
        return { ok: true, uiMode };
      });
    },
  };
}
