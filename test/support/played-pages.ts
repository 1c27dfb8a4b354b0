// The video engine on a runtime without a browser: the test itself plays the hidden pages.

import path from 'node:path';
import { vi } from 'vitest';
import type { Page, PageEvents } from '../../src/desktop/desktop.ts';
import { createEmitter } from '../../src/desktop/emitter.ts';
import type { EngineDeps } from '../../src/main/video/engine/engine.ts';

/**
 * Stands in for the desktop that the engine is given: it keeps the handler registered with `serve`
 * and records each page that is opened. A test finds a page with `open` or `pageNamed` and then
 * acts as that page through `call`, which hands a Request straight to the kept handler. Until
 * `serve` has run, such a call rejects.
 */
type Answer = (request: Request) => Promise<Response>;

function playedPage(answer: Answer) {
  const events = createEmitter<PageEvents>();
  // The returned object is this very one, so tests see what `load` and `close` change in it. A
  // copy would stay nameless and open.
  const state = { name: '', search: '', isOpen: true };
  const page: Pick<Page, 'close' | 'load' | 'on'> = {
    on: events.on,
    async load(url) {
      const { pathname, search } = new URL(url);
      Object.assign(state, { name: path.posix.basename(pathname, '.html'), search });
    },
    close: () => void Object.assign(state, { isOpen: false }),
  };

  /** `route` may carry a query. Bytes are posted as they are, any other body as JSON. */
  function call(route: string, body?: object, headers: Record<string, string> = {}): Promise<Response> {
    const [name = '', query = ''] = route.split('?');
    // `state.search` brings the question mark, so the page must have been loaded with a query.
    // After a load with `?job=1`, `call('done?x=2')` asks for `api/done?job=1&x=2`.
    const url = `ostrel-res://video/${name === 'media' ? name : `api/${name}`}${state.search}&${query}`;
    const sent = body instanceof Uint8Array ? new Uint8Array(body) : JSON.stringify(body);
    return answer(new Request(url, { method: body ? 'POST' : 'GET', body: sent, headers }));
  }

  const status = async (...args: Parameters<typeof call>) => (await call(...args)).status;
  return Object.assign(state, { page, call, status, crash: (reason = 'crashed') => events.emit('gone', reason) });
}

export type PlayedPage = ReturnType<typeof playedPage>;

export function playedPages() {
  const pages: PlayedPage[] = [];
  let answer: Answer = () => Promise.reject(new Error('Nothing is served.'));
  const desktop: EngineDeps['desktop'] = {
    life: { videoDecoding: () => 'unknown' },
    profiles: {
      temporary: () => ({
        allowRequests() {},
        refusePermissions() {},
        replaceHeaders() {},
        serveFiles() {},
        serve(_scheme, given) {
          answer = given;
        },
      }),
    },
    windows: {
      openPage() {
        // The handler is looked up at each call, so a page opened before `serve` still reaches the
        // one registered later.
        const played = playedPage((request) => answer(request));
        pages.push(played);
        return played.page;
      },
    },
  };

  const open = (name?: string) => pages.filter((page) => page.isOpen && page.name === (name ?? page.name));
  /** The newest open page of that name, as soon as there is one. */
  const pageNamed = (name: string) => vi.waitUntil(() => open(name).at(-1), { interval: 2 });
  return { desktop, open, pageNamed };
}
