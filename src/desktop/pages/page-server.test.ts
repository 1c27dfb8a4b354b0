/*
 * Runs a real page server and requests pages without its password, so only an unspent offer gets
 * past the 407.
 */
import { get, type IncomingMessage } from 'node:http';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test } from 'vitest';
import { startPageServer } from './page-server.ts';

test('a ticket opens its own page once, and nothing else', async () => {
  const server = await startPageServer(
    async (_, response) => void response.end('secret'),
    () => {},
  );
  onTestFinished(server.close);
  async function ask(path: string) {
    // `path` carries the whole URL, as in a proxy request, because the server looks offers up by
    // it.
    const response = await new Promise<IncomingMessage>((resolve) =>
      get(`http://${server.address}`, { path }, resolve),
    );
    return `${response.statusCode} ${await text(response)}`.trim();
  }

  const ticketed = server.offerOnce('http://empty.site.localhost/', 'empty');
  expect(await ask('http://empty.site.localhost/')).toBe('407');
  // The changed host matches no stored offer, so the real one stays unspent for the next request.
  expect(await ask(ticketed.replace('empty.', 'app.'))).toBe('407');
  expect(await ask(ticketed)).toBe('200 empty');
  expect(await ask(ticketed)).toBe('407');
});
