// Moves a window, or changes its shape, and waits for the window manager to follow.

import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import type { Target } from '../browser/targets.ts';

export type Shape = Protocol.Browser.WindowState;

/** A window manager may also decline, so the wait has an end. */
const FOLLOW = Object.freeze({ looks: 50, pauseMs: 30 });

export function placeOf({ browser, id }: Target): Promise<Protocol.Browser.GetWindowForTargetResponse> {
  return browser.send('Browser.getWindowForTarget', { targetId: id });
}

export async function placeWindow(target: Target, change: Protocol.Browser.Bounds): Promise<void> {
  const { windowId, bounds } = await placeOf(target);
  async function set(next: Protocol.Browser.Bounds): Promise<void> {
    await target.browser.send('Browser.setWindowBounds', { windowId, bounds: next });
    for (let look = 0; next.windowState && look < FOLLOW.looks; look++) {
      if ((await placeOf(target)).bounds.windowState === next.windowState) return;
      await sleep(FOLLOW.pauseMs);
    }
  }

  if (bounds.windowState === change.windowState) return;
  // The browser goes from one shape to another only by way of the normal one; a maximised window may be minimised.
  const direct =
    change.windowState === 'normal' || (change.windowState === 'minimized' && bounds.windowState === 'maximized');
  if (bounds.windowState !== 'normal' && !direct) await set({ windowState: 'normal' });
  await set(change);
}
