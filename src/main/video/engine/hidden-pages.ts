// The sandboxed pages that do the heavy work. They can fetch their own build, the inference runtime, and the routes
// that each was opened with; nothing else. A closed page's routes are gone, so what it still sends changes nothing.

import { randomUUID } from 'node:crypto';
import path from 'node:path';
import type { Page, PageRules, Profiles } from '../../../desktop/desktop.ts';
import { errorMessage } from '../../../shared/errors.ts';
import { fieldsOf, type PlainRecord } from '../../../shared/plain.ts';
import { PAGE_KEY } from '../../../shared/video-engine.ts';
import { builtFile, fileReply, RESOURCE_SCHEME, runtimeFile } from '../../shell/pages/resource-scheme.ts';
import { empty, readBytes } from './replies.ts';

export const PARTITION = 'ostrel-video';
const HOST = 'video';
const ALLOWED = [`${RESOURCE_SCHEME.name}:`, 'blob:', 'data:'];
const SMALL_BODY_BYTES = 4096;

const HEADERS = Object.freeze({
  // Isolation is what lets the speech workers run on several threads.
  'cross-origin-opener-policy': 'same-origin',
  'cross-origin-embedder-policy': 'require-corp',
  'cross-origin-resource-policy': 'same-origin',
  'content-security-policy':
    "default-src 'none'; script-src 'self' blob: 'wasm-unsafe-eval'; worker-src 'self' blob:; " +
    "connect-src 'self' blob: data:; media-src 'self'; style-src 'self' 'unsafe-inline'",
  'cache-control': 'no-store',
});

/** One request of a page. Reading its body fails when the page was closed meanwhile. */
export interface PageCall {
  headers: Headers;
  /** Fires when the page no longer waits for the answer. */
  signal: AbortSignal;
  text(name: string): string;
  /** NaN when it is missing. */
  number(name: string): number;
  bytes(cap: number): Promise<Buffer>;
  json(cap?: number): Promise<PlainRecord>;
}

/** By name. One that gives no `Response` is answered with 204; one that throws, with 400. */
export type Routes = Record<string, (call: PageCall) => unknown>;

export interface PageOrder {
  name: 'still' | 'decode' | 'audio' | 'asr';
  routes: Routes;
  /** Files that may be fetched while the page is open, by their paths in an address. */
  files?: ReadonlyMap<string, string>;
  /** Closes the page. */
  signal: AbortSignal;
  /** It crashed, did not load, or was closed by somebody else. Called once, and never from inside `open`. */
  onLost(reason: string): void;
}

export interface HiddenPages {
  /** Gives the function that closes the page. */
  open(order: PageOrder): () => void;
}

export interface HiddenPagesDeps {
  desktop: {
    profiles: Pick<Profiles, 'temporary'>;
    windows: { openPage(rules: PageRules): Pick<Page, 'close' | 'load' | 'on'> };
  };
  buildDir: string;
  log(line: string): void;
}

function callOf(request: Request, query: URLSearchParams, isOpen: () => boolean): PageCall {
  async function bytes(cap: number): Promise<Buffer> {
    const body = await readBytes(request, cap);
    if (!isOpen()) throw new Error('the page is closed');
    return body;
  }
  return {
    headers: request.headers,
    signal: request.signal,
    text: (name) => query.get(name) ?? '',
    number: (name) => Number(query.get(name) || Number.NaN),
    bytes,
    json: async (cap = SMALL_BODY_BYTES) => fieldsOf(JSON.parse(String(await bytes(cap)))),
  };
}

export function createHiddenPages({ desktop, buildDir, log }: HiddenPagesDeps): HiddenPages {
  const orders = new Map<string, PageOrder>();

  async function answerRoute(name: string, request: Request, query: URLSearchParams): Promise<Response> {
    const key = query.get(PAGE_KEY) ?? '';
    const routes = orders.get(key)?.routes;
    if (!routes) return empty(name === 'media' ? 404 : 410);
    if (!Object.hasOwn(routes, name)) return empty(404);
    try {
      const answer = await routes[name]?.(callOf(request, query, () => orders.has(key)));
      return answer instanceof Response ? answer : empty();
    } catch (error) {
      if (orders.has(key)) log(`api ${name}: ${errorMessage(error)}`);
      return empty(400);
    }
  }

  function handle(request: Request): Promise<Response> | Response {
    const { host, pathname, searchParams } = new URL(request.url);
    if (host !== HOST) return empty(404);
    if (pathname === '/media' || pathname.startsWith('/api/')) {
      return answerRoute(path.posix.basename(pathname), request, searchParams);
    }
    const offered = [...orders.values()].map(({ files }) => files?.get(pathname)).find(Boolean);
    return fileReply(offered ?? runtimeFile(pathname) ?? builtFile(buildDir, pathname));
  }

  const profile = desktop.profiles.temporary(PARTITION);
  profile.refusePermissions();
  profile.replaceHeaders(HEADERS);
  profile.serve(RESOURCE_SCHEME.name, async (request) => handle(request));
  profile.allowRequests(({ url }) => ALLOWED.some((start) => url.startsWith(start)));

  function open(order: PageOrder): () => void {
    if (order.signal.aborted) return () => {};
    const key = randomUUID();
    const page = desktop.windows.openPage({ profile });

    function close(): void {
      order.signal.removeEventListener('abort', close);
      if (orders.delete(key)) page.close();
    }

    function lose(reason: string): void {
      if (!orders.has(key)) return;
      close();
      order.onLost(reason);
    }

    orders.set(key, order);
    order.signal.addEventListener('abort', close);
    page.on('gone', lose);
    page.on('destroyed', () => lose('closed'));
    page.on('navigationAsked', (ask) => ask.stop());
    page
      .load(`${RESOURCE_SCHEME.name}://${HOST}/${order.name}.html?${PAGE_KEY}=${key}`)
      .catch(() => lose('not loaded'));
    return close;
  }

  return { open };
}
