import { once } from 'node:events';
import http from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { fakeClock } from '../test/support/fake-clock.ts';
import { tempFolder } from '../test/support/temp-folder.ts';
import { startTestService } from '../test/support/test-service.ts';
import { keepLocalService } from './local-service.ts';

async function keepOn(port: number, dataDir: string) {
  const clock = fakeClock();
  const printed: string[] = [];
  const kept = await keepLocalService({ dataDir, port, clock, print: (line) => printed.push(line) });
  onTestFinished(kept.close);
  return { clock, printed };
}

test('a second start leaves the running service alone, and takes over when that one ends', async () => {
  const first = await startTestService();
  const token = await first.signUp();
  const { clock, printed } = await keepOn(Number(new URL(first.url).port), first.dataDir);
  expect(printed).toEqual([]);

  await first.stop();
  await clock.advance(3000);
  await expect.poll(() => first.knows(token), { timeout: 10_000 }).toBe(true);
});

test('another program on the port is named', async () => {
  const stranger = http.createServer((_, response) => response.end('hello')).listen(0, '127.0.0.1');
  await once(stranger, 'listening');
  onTestFinished(() => stranger.close().closeAllConnections());
  const { printed } = await keepOn((stranger.address() as AddressInfo).port, tempFolder());
  expect(printed).toEqual([expect.stringContaining('Another program')]);
});
