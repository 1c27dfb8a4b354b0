/*
 * A fake page is hardened with the real rules for the renderer's pages and assets, then asked to
 * navigate or to open windows. Stops, opened links and log lines all land in one list, so each
 * case checks their order as well as their presence.
 */
import { expect, test } from 'vitest';
import { fakePage } from '../../../../test/support/fake-desktop.ts';
import type { NavigationAsked } from '../../../desktop/desktop.ts';
import { hardenNavigation } from './navigation.ts';
import { isRendererAsset, isRendererPage } from './trusted-pages.ts';

function hardenedPage() {
  const page = fakePage();
  const happened: string[] = [];
  hardenNavigation(page, {
    isTrustedPage: isRendererPage,
    isAppAsset: isRendererAsset,
    openExternal: async (url) => void happened.push(`opened ${url}`),
    log: (line) => happened.push(line),
  });
  return { page, happened };
}

/**
 * The stop comes before the log line, and the line holds the scheme alone: "?secret" in the table
 * must not show up in it.
 */
const refused = (frame: string, scheme: string) => ['stopped', `[nav] refused ${frame}-frame navigation to ${scheme}`];

// An empty list means the navigation went on. A refused top frame hands an https link to the
// system, but a sub-frame does not. Sub-frame redirects and web views are stopped without a log
// line, even when the address is the program's own page.
test.each<[string, NavigationAsked['kind'], string, string[]]>([
  ['top', 'navigation', 'ostrel-app://app/index.html?theme=dark#popout', []],
  ['top', 'navigation', 'ostrel-app://app/intro.html', refused('top', 'ostrel-app:')],
  ['top', 'navigation', 'ostrel-app://setup/index.html', refused('top', 'ostrel-app:')],
  ['top', 'navigation', 'other://app/index.html', refused('top', 'other:')],
  ['top', 'navigation', 'http://example.org/?secret', refused('top', 'http:')],
  ['top', 'navigation', 'nonsense', refused('top', 'an invalid URL')],
  ['top', 'redirect', 'https://example.org/', ['stopped', 'opened https://example.org/']],
  ['sub', 'navigation', 'about:srcdoc', []],
  ['sub', 'navigation', 'ostrel-app://app/intro.html', []],
  ['sub', 'navigation', 'https://example.org/', refused('sub', 'https:')],
  ['sub', 'redirect', 'https://example.org/', ['stopped']],
  ['sub', 'webView', 'ostrel-app://app/index.html', ['stopped']],
])('%s frame, %s to %s', (frame, kind, url, expected) => {
  const { page, happened } = hardenedPage();
  page.emit('navigationAsked', { url, kind, topFrame: frame === 'top', stop: () => happened.push('stopped') });
  expect(happened).toEqual(expected);
});

test('of the new windows a page asks for, only web and mail links go to the system', () => {
  const { page, happened } = hardenedPage();
  // Plain http is not among the external schemes, so it is dropped like the file URL, and neither
  // leaves a log line.
  for (const url of ['mailto:ada@example.org', 'file:///etc/passwd', 'http://example.org/']) page.newWindow(url);
  expect(happened).toEqual(['opened mailto:ada@example.org']);
});
