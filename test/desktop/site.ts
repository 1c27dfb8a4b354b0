// A small program on the runtime, for the tests and the bench: a few pages from memory and a bridge that passes
// the whole kit to the page as `probe`.

import path from 'node:path';
import type { Desktop, DeskWindow, SchemeGrant, WindowSpec } from '../../src/desktop/desktop.ts';

export const APP = { name: 'Ostrel', version: '1.2.3', appFolder: path.join(import.meta.dirname, '..', '..') };
export const BRIDGE = path.join(import.meta.dirname, 'probe-bridge.js');
export const HOME_PAGE = 'site://app/index.html';

export type Pages = Record<string, string | ((request: Request) => Response | Promise<Response>)>;

export function serveSite(desktop: Desktop, pages: Pages, schemes: SchemeGrant[] = []): void {
  desktop.schemes.declare([{ name: 'site', fetchable: true }, { name: 'picture', cors: true }, ...schemes]);
  desktop.profiles.standard.serve('site', async (request) => {
    const page = pages[new URL(request.url).pathname];
    if (typeof page === 'function') return page(request);
    if (page === undefined) return new Response(null, { status: 404 });
    return new Response(`<!doctype html>${page}`, { headers: { 'content-type': 'text/html; charset=utf-8' } });
  });
  desktop.messages.answer('echo', (_message, value) => value);
}

export async function openWindow(
  desktop: Desktop,
  spec: Partial<WindowSpec> = {},
  url = HOME_PAGE,
): Promise<DeskWindow> {
  const window = desktop.windows.open({ width: 900, height: 600, page: { bridge: BRIDGE }, ...spec });
  await window.page.load(url);
  return window;
}
