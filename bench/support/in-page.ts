// What only a page can measure: its first paint, the way from a key or the pointer to the screen, and its memory.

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

/** For each event of this type during `act`, the time until its frame is painted. */
export async function eventToScreenMs(page: Page, type: string, act: () => Promise<void>): Promise<number[]> {
  const listening = await page.evaluateHandle((type) => {
    const times: number[] = [];
    const onEvent = ({ timeStamp }: Event) =>
      requestAnimationFrame(() => {
        // A message posted from within a frame arrives once that frame has been painted.
        const { port1, port2 } = new MessageChannel();
        port1.onmessage = () => times.push(performance.now() - timeStamp);
        port2.postMessage(null);
      });
    addEventListener(type, onEvent, true);
    return { times, stop: () => removeEventListener(type, onEvent, true) };
  }, type);
  await act();
  return listening.evaluate(({ times, stop }) => stop() ?? times);
}

/** Each burst begins while the autosave of the last is on its way. */
export function keyToScreenMs(page: Page, pauseMs = AUTOSAVE_MS): Promise<number[]> {
  return eventToScreenMs(page, 'keydown', async () => {
    for (let burst = 0; burst < BURSTS; burst++) {
      const presses = [];
      // A person does not wait for a key to be taken before pressing the next.
      for (const key of 'andrinse') presses.push(page.keyboard.press(key), await sleep(KEY_GAP_MS));
      await Promise.all(presses);
      await sleep(pauseMs - KEY_GAP_MS + burst * 10);
    }
  });
}

export async function heapMegabytes(page: Page): Promise<number> {
  const tools = await page.context().newCDPSession(page);
  for (let pass = 0; pass < 3; pass++) await tools.send('HeapProfiler.collectGarbage');
  const { usedSize, embedderHeapUsedSize, backingStorageSize } = await tools.send('Runtime.getHeapUsage');
  return (usedSize + embedderHeapUsedSize + backingStorageSize) / 2 ** 20;
}
