// What only a page can time: its first paint, and the way from a key to the screen.

import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';

export const BURSTS = 16;
const KEY_GAP_MS = 60;
const AUTOSAVE_MS = 600;

export function paintedAt(): Promise<number> {
  return new Promise((resolve) => {
    new PerformanceObserver((list) => {
      const [paint] = list.getEntriesByName('first-contentful-paint');
      if (paint) resolve(performance.timeOrigin + paint.startTime);
    }).observe({ type: 'paint', buffered: true });
  });
}

/** Each key's time until its frame is painted. Each burst begins while the autosave of the last is on its way. */
export async function keyToScreenMs(page: Page, pauseMs = AUTOSAVE_MS): Promise<number[]> {
  const listening = await page.evaluateHandle(() => {
    const times: number[] = [];
    const onKey = ({ timeStamp }: Event) =>
      requestAnimationFrame(() => {
        // A message posted from within a frame arrives once that frame has been painted.
        const { port1, port2 } = new MessageChannel();
        port1.onmessage = () => times.push(performance.now() - timeStamp);
        port2.postMessage(null);
      });
    addEventListener('keydown', onKey);
    return { times, stop: () => removeEventListener('keydown', onKey) };
  });
  for (let burst = 0; burst < BURSTS; burst++) {
    const presses = [];
    // A person does not wait for a key to be taken before pressing the next.
    for (const key of 'andrinse') presses.push(page.keyboard.press(key), await sleep(KEY_GAP_MS));
    await Promise.all(presses);
    await sleep(pauseMs - KEY_GAP_MS + burst * 10);
  }
  return listening.evaluate(({ times, stop }) => stop() ?? times);
}
