// The account service: a small HTTP server over one data folder.
// `npm start` runs it for this computer alone; a team runs it on a computer of its own with `npm run service`.

import { once } from 'node:events';
import http, { type IncomingMessage, type ServerResponse } from 'node:http';
import https from 'node:https';
import { isLoopbackHost, LOCAL_SERVICE } from '../shared/account-rules.ts';
import { type Clock, systemClock } from '../shared/clock.ts';
import { codedError, errorMessage } from '../shared/errors.ts';
import { type Answer, refusal } from './call.ts';
import { dispatch } from './dispatch.ts';
import { hostnameOf, isForeign, ownNames } from './own-names.ts';
import { openRecords, type RecordsOptions } from './records.ts';
import { type FoundRoute, findRoute } from './route-table.ts';

const TIME_LIMITS = Object.freeze({
  headersTimeout: 10_000,
  /** A dozen screenshots on a slow line take minutes. */
  requestTimeout: 15 * 60_000,
  connectionsCheckingInterval: 5000,
});

/** The service's few web pages are text with a style, and nothing else. */
const PAGE_POLICY = "default-src 'none'; style-src 'unsafe-inline'; frame-ancestors 'none'";

export interface ServiceOptions extends Omit<RecordsOptions, 'clock'> {
  clock?: Clock;
  /** One line for each request: method, route, status and time. Never a header, a body or a query. */
  log?: (line: string) => void;
  host?: string;
  /** 0 takes a free one. */
  port?: number;
  /** Further names under which people call this computer. */
  names?: readonly string[];
  tls?: { cert: string | Buffer; key: string | Buffer };
  /** Allows another address than loopback without `tls`, although passwords then travel readable. */
  plainHttp?: boolean;
}

export interface Service {
  url: string;
  close(): Promise<void>;
}

export async function createService(options: ServiceOptions): Promise<Service> {
  const { clock = systemClock, host = LOCAL_SERVICE.host, port = LOCAL_SERVICE.port, tls, print, log } = options;
  if (!isLoopbackHost(hostnameOf(host)) && !tls && !options.plainHttp) {
    throw codedError(
      'EPLAIN',
      `Passwords would cross the network readable. To listen on ${host}, give --cert and --key, or say --plain-http.`,
    );
  }
  const scheme = tls ? 'https' : 'http';
  const names = ownNames(host, options.names ?? []);
  const server = tls ? https.createServer({ ...TIME_LIMITS, ...tls }) : http.createServer(TIME_LIMITS);
  const records = openRecords({ ...options, clock });
  const underWay = new Set<Promise<void>>();

  async function answerTo(request: IncomingMessage, found: FoundRoute | null, hungUp: AbortSignal): Promise<Answer> {
    if (isForeign(request.headers, scheme, names)) {
      return refusal(421, 'The service doesn’t answer under this name, and never to web pages.');
    }
    if (!found) return refusal(404, 'The service doesn’t know this request.');
    try {
      return await dispatch(records, found, request, hungUp);
    } catch (error) {
      if (request.complete) print(`${found.name} failed: ${errorMessage(error)}`);
      return refusal(500, 'The service ran into a problem. Try again in a moment.');
    }
  }

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const startedAt = clock.elapsed();
    const found = findRoute(request.method ?? '', request.url?.split('?')[0] ?? '');
    const caller = new AbortController();
    response.on('close', () => caller.abort());
    const answer = await answerTo(request, found, caller.signal);
    request.resume();
    writeAnswer(response, answer);
    const route = found?.name ?? `${request.method} (unknown)`;
    log?.(`${route} ${answer.status} ${Math.round(clock.elapsed() - startedAt)} ms`);
  }

  server.on('request', (request, response) => {
    const serving = serve(request, response).finally(() => underWay.delete(serving));
    underWay.add(serving);
  });

  async function close(): Promise<void> {
    const closed = new Promise((resolve) => server.close(resolve));
    server.closeAllConnections();
    await Promise.allSettled([closed, ...underWay]);
    records.close();
  }

  try {
    await once(server.listen(port, host), 'listening');
  } catch (error) {
    records.close();
    throw error;
  }
  const address = server.address();
  return { url: `${scheme}://${hostnameOf(host)}:${typeof address === 'object' ? address?.port : port}`, close };
}

function writeAnswer(response: ServerResponse, { status, body, headers }: Answer): void {
  const isPage = typeof body === 'string';
  response.writeHead(status, {
    'content-type': `${isPage ? 'text/html' : 'application/json'}; charset=utf-8`,
    ...(isPage && { 'content-security-policy': PAGE_POLICY }),
    'cache-control': 'no-store',
    'x-content-type-options': 'nosniff',
    ...headers,
  });
  response.end(isPage ? body : JSON.stringify(body));
}
