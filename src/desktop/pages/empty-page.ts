// What a window shows until its page is loaded. The browser remembers a window's place under this page's address,
// so with the size in it, each kind of window appears in its own shape from the next run on (first-places.ts).

import { loadableUrl } from '../../shared/page-address.ts';
import type { Target } from '../browser/targets.ts';
import type { Size } from '../desktop.ts';
import { within } from '../within.ts';
import type { ProfileHost } from './profile.ts';

export interface EmptyWindow extends Size {
  title: string;
  background: string;
  scheme?: string;
}

const LONGEST_WAIT_MS = 500;
/** It would call off the page that is on its way. */
const HOLD_ESCAPE = "event.key === 'Escape' && event.preventDefault()";

/** Safe between tags and in an attribute. */
export const text = (value: string) => value.replace(/[<&"]/g, (sign) => `&#${sign.charCodeAt(0)};`);

export async function emptyPageOf(window: EmptyWindow, profile: ProfileHost): Promise<string> {
  const size = `${window.width}x${window.height}`;
  const html =
    `<html style="color-scheme:light dark;background:${text(window.background)}" id="${size}" onkeydown="${HOLD_ESCAPE}">` +
    `<title>${text(window.title)}</title><link rel="icon" href="data:,">`;
  if (!window.scheme) return `data:text/html;charset=utf-8,${encodeURIComponent(html)}`;
  // The site of the page to come, which then takes over a warm process; another origin, so they share nothing else.
  return (await profile.server()).offerOnce(loadableUrl(`${window.scheme}://empty/${size}`), html);
}

/** Only for speed: scripts installed earlier would also run here, and an earlier load sets the frame up twice. */
export async function emptyPageStands({ session, firstUrl }: Target): Promise<void> {
  const stands = Promise.withResolvers<unknown>();
  const stopListening = session.on('Page.frameNavigated', stands.resolve);
  session.post('Page.enable', {});
  session
    .send('Page.getFrameTree')
    .then(({ frameTree }) => frameTree.frame.url === firstUrl && stands.resolve(null), stands.resolve);
  await within(LONGEST_WAIT_MS, stands.promise);
  stopListening();
}
