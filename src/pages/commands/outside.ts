// What opens outside Ostrel: a page in the browser, or a letter in the mail program.

import type { App } from './app.ts';

const LONG_TOAST_MS = 6000;

/** `failed` says what the user can do instead. */
export async function openOutside({ bridge, toast }: App, url: string, failed: string): Promise<void> {
  const reply = await bridge.openExternal(url).catch(() => null);
  if (!reply?.ok) toast(failed, LONG_TOAST_MS);
}
