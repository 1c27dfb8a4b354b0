/*
 * Checks `waitingFor` against a local server that holds its answer back until the test releases
 * it.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import { expect, onTestFinished, test } from 'vitest';
import { waitingFor } from './patient-fetch.ts';
import { fieldsOf } from './plain.ts';

test('an answer may take as long to begin as it is given, and no longer', async () => {
  const begin = Promise.withResolvers<void>();
  const server = createServer((_, response) => void begin.promise.then(() => response.end('late')));
  onTestFinished(() => server.close().closeAllConnections());
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const ask = (ms: number) => fetch(`http://127.0.0.1:${fieldsOf(server.address()).port}`, waitingFor(ms));
  // Sent first and left pending, so it outlasts the request that gives up after 500 ms.
  const patient = ask(60_000).then((response) => response.text());
  // `fetch` rejects with a general error; the timeout's own code is in its `cause`.
  await expect(ask(500)).rejects.toMatchObject({ cause: { code: 'UND_ERR_HEADERS_TIMEOUT' } });
  begin.resolve();
  expect(await patient).toBe('late');
});
