// What a window shows until its page is loaded. The browser remembers a window's place under this page's address,
// so with the size in it, each kind of window appears in its own shape from its second time on.

import { loadableUrl } from '../../shared/page-address.ts';
import type { Size } from '../desktop.ts';
import type { ProfileHost } from '../pages/profile.ts';

export interface EmptyWindow extends Size {
  title: string;
  background: string;
  scheme?: string;
}

const text = (value: string) => value.replace(/[<&"]/g, (sign) => `&#${sign.charCodeAt(0)};`);

export async function emptyPageOf(window: EmptyWindow, profile: ProfileHost): Promise<string> {
  const size = `${window.width}x${window.height}`;
  const html =
    `<html style="color-scheme:light dark;background:${text(window.background)}" id="${size}">` +
    `<title>${text(window.title)}</title><link rel="icon" href="data:,">`;
  if (!window.scheme) return `data:text/html;charset=utf-8,${encodeURIComponent(html)}`;
  // The site of the page to come, which then takes over a warm process; another origin, so they share nothing else.
  return (await profile.server()).offerOnce(loadableUrl(`${window.scheme}://empty/${size}`), html);
}
