// The one address a browser profile may talk to: an HTTP proxy on the loopback address that forwards nothing.
// It answers only whoever knows its password, which the browser is told over the DevTools pipe,
// or the one-time ticket of a new window's empty page.

import { randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { PassThrough, Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { loadableUrl } from '../../shared/page-address.ts';

// An import would also load Node's whole fetch machinery, and the browser waits for this server.
const { createServer } = process.getBuiltinModule('node:http');

export interface PageServer {
  /** host:port */
  address: string;
  login: { username: string; password: string };
  /** `url` with a ticket for one request: a new window asks for its first page before it can be told the password. */
  offerOnce(url: string, html: string): string;
  close(): void;
}

export type Route = (request: IncomingMessage, response: ServerResponse) => Promise<void>;

export async function startPageServer(route: Route, failed: (error: unknown) => void): Promise<PageServer> {
  const login = { username: 'page', password: randomBytes(24).toString('hex') };
  const expected = Buffer.from(`Basic ${btoa(`${login.username}:${login.password}`)}`);
  const offers = new Map<string, string>();

  // No time limits: a page may hold a request open for as long as it likes.
  const server = createServer({ requestTimeout: 0, keepAliveTimeout: 0 }, (request, response) => {
    const offered = offers.get(request.url ?? '');
    if (offers.delete(request.url ?? '')) {
      response.writeHead(200, { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' }).end(offered);
      return;
    }
    const given = Buffer.from(request.headers['proxy-authorization'] ?? '');
    if (given.length !== expected.length || !timingSafeEqual(given, expected)) {
      response.writeHead(407, { 'proxy-authenticate': 'Basic realm="pages"', 'content-length': 0 }).end();
      return;
    }
    route(request, response).catch((error) => {
      if (response.destroyed) return;
      failed(error);
      if (response.headersSent) response.destroy();
      else response.writeHead(500).end();
    });
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = server.address();
  if (typeof address !== 'object' || !address) throw new Error('The page server has no port.');

  return {
    address: `127.0.0.1:${address.port}`,
    login,
    offerOnce(url, html) {
      const ticketed = `${url}?${randomBytes(16).toString('hex')}`;
      offers.set(ticketed, html);
      return ticketed;
    },
    close: () => server.close().closeAllConnections(),
  };
}

/** Node loads its `Request` and `Response` on first use; this is for a moment when no page is waiting for that. */
export async function prepareWebRequests(): Promise<void> {
  const { body } = new Response(new Request('http://localhost/').url);
  if (body) await pipeline(Readable.from(body), new PassThrough());
}

export function toWebRequest(url: string, request: IncomingMessage, response: ServerResponse): Request {
  const { method = 'GET' } = request;
  const headers = new Headers();
  for (const [name, value] of Object.entries(request.headers)) {
    if (typeof value === 'string' && name !== 'host' && !name.startsWith('proxy-')) headers.set(name, value);
  }
  const left = new AbortController();
  response.on('close', () => response.writableFinished || left.abort());
  const body = method === 'GET' || method === 'HEAD' ? null : webStreamOf(request);
  const init = { method, headers, body, duplex: 'half', signal: left.signal } as const;
  return new Request(url, init);
}

function webStreamOf(request: IncomingMessage): ReadableStream<Uint8Array> {
  const chunks = request[Symbol.asyncIterator]();
  return new ReadableStream({
    async pull(stream) {
      const { done, value } = await chunks.next();
      if (done) stream.close();
      else stream.enqueue(value);
    },
    cancel: () => void request.destroy(),
  });
}

export async function sendWebResponse(answer: Response, response: ServerResponse, over: Record<string, string>) {
  for (const [name, value] of answer.headers)
    response.setHeader(name, name === 'location' ? loadableUrl(value) : value);
  response.writeHead(answer.status, over);
  if (answer.body) await pipeline(Readable.from(answer.body), response);
  else response.end();
}
