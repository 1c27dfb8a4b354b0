// Links of the program's own scheme, on their way to the main page. One that arrives before the page can
// hear it waits, and a newer one takes its place.

import type { DeepLink } from '../../../shared/requests/shell.ts';
import type { MainWindow } from '../window/main-window.ts';

export const LINK_SCHEME = 'ostrel';

export function parseDeepLink(address: string): DeepLink | null {
  const url = URL.parse(address);
  if (url?.protocol !== `${LINK_SCHEME}:`) return null;
  const [firstSegment = ''] = url.pathname.replace(/^\/+/, '').split('/');
  return { action: url.host || firstSegment, params: Object.fromEntries(url.searchParams) };
}

export const findLinkArg = (args: readonly string[]): string | null =>
  args.find((arg) => arg.startsWith(`${LINK_SCHEME}://`)) ?? null;

export function createDeepLinks(mainWindow: Pick<MainWindow, 'current' | 'raise' | 'send'>) {
  let pending: DeepLink | null = null;

  return {
    dispatch(link: DeepLink | null): void {
      // Pictures share the scheme, and are no business of the page's navigation.
      if (!link || link.action === 'frame') return;
      const page = mainWindow.current()?.page;
      if (!page || page.destroyed || page.loading) {
        pending = link;
        return;
      }
      mainWindow.send('deep-link', link);
      mainWindow.raise();
    },
    flushPending(): void {
      if (pending) mainWindow.send('deep-link', pending);
      pending = null;
    },
  };
}
