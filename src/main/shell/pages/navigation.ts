// A window stays on its own page, its sub-frames on the program's own assets, and it never opens another window.
// Web and mail links go to the system instead. A log line names only the scheme: a URL may hold a secret.

import type { NavigationAsked, Page } from '../../../desktop/desktop.ts';
import type { LogLine } from '../../kit/log-file.ts';

const EXTERNAL_SCHEMES = ['https:', 'mailto:'];
const EMPTY_FRAMES = ['about:blank', 'about:srcdoc'];

export const isExternalLink = (url: URL): boolean => EXTERNAL_SCHEMES.includes(url.protocol);

export interface NavigationRules {
  isTrustedPage(url: string): boolean;
  /** Without it, sub-frames stay empty. */
  isAppAsset?: (url: string) => boolean;
  openExternal(url: string): Promise<void>;
  log: LogLine;
}

export function hardenNavigation(page: Page, { isTrustedPage, isAppAsset, openExternal, log }: NavigationRules): void {
  function handedToSystem(address: string): boolean {
    const url = URL.parse(address);
    if (!url || !isExternalLink(url)) return false;
    openExternal(url.href).catch(() => {});
    return true;
  }

  function mayGoOn({ url, kind, topFrame }: NavigationAsked): boolean {
    try {
      if (kind === 'webView') return false;
      return topFrame ? isTrustedPage(url) : EMPTY_FRAMES.includes(url) || isAppAsset?.(url) === true;
    } catch {
      return false;
    }
  }

  page.onNewWindow(handedToSystem);
  page.on('navigationAsked', (ask) => {
    if (mayGoOn(ask)) return;
    ask.stop();
    if (ask.kind === 'webView') return;
    const scheme = URL.parse(ask.url)?.protocol ?? 'an invalid URL';
    if (ask.topFrame) {
      if (!handedToSystem(ask.url)) log(`[nav] refused top-frame navigation to ${scheme}`);
    } else if (ask.kind === 'navigation') {
      log(`[nav] refused sub-frame navigation to ${scheme}`);
    }
  });
}
