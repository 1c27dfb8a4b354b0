// A request from a page to the main process and its answer, small and with 8 MB of bytes. The limit is a page in a
// bare browser that sends the same over a plain socket, in the quickest way it has, to a server that only counts.

import { once } from 'node:events';
import { connect, createServer } from 'node:net';
import type { BridgeKit } from '../src/shared/bridge-kit.ts';
import { type Line, median, medianMs } from './line.ts';
import { openStage, type Running } from './support/subjects.ts';

declare const probe: BridgeKit;

const LARGE = 8_000_000;
const ROUNDS = 7;

/** Runs in the page. Its clock is too coarse for one small request, so it times a row of them. */
async function timeRequests({ size, bridge }: { size: number; bridge: boolean }): Promise<number> {
  const value = size > 0 ? new Uint8Array(size).fill(7) : 'small';
  const count = size > 0 ? 2 : 200;
  const start = performance.now();
  for (let sent = 0; sent < count; sent++) {
    if (bridge) await probe.ask('take', value);
    else await (await fetch('/', { method: 'POST', body: new Blob([value]) })).text();
  }
  return (performance.now() - start) / count;
}

/** The floor under everything: the same bytes through a socket, with no browser at either end. */
async function socketMs(size: number): Promise<number> {
  const server = createServer({ noDelay: true }, (socket) => {
    let received = 0;
    socket.on('data', ({ length }) => {
      received += length;
      if (received % size === 0) socket.write('.');
    });
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = server.address();
  const socket = connect({ host: '127.0.0.1', port: typeof address === 'object' && address ? address.port : 0 });
  const bytes = Buffer.alloc(size, 7);
  const ms = await medianMs(ROUNDS, () => Promise.all([once(socket, 'data'), socket.write(bytes)]));
  socket.end();
  server.close();
  return ms;
}

async function compare(size: number, ours: Running, bare: Running): Promise<Pick<Line, 'ours' | 'limit' | 'against'>> {
  const times = { ours: [] as number[], bare: [] as number[] };
  for (let round = 0; round < ROUNDS; round++) {
    times.ours.push(await ours.page.evaluate(timeRequests, { size, bridge: true }));
    times.bare.push(await bare.page.evaluate(timeRequests, { size, bridge: false }));
  }
  return { ours: median(times.ours), limit: median(times.bare), against: 'a page’s plain socket' };
}

export async function measure(): Promise<Line[]> {
  const stage = await openStage();
  const [ours, bare] = await Promise.all([stage.start('runtime'), stage.start('bare')]);
  try {
    const small = await compare(0, ours, bare);
    const large = await compare(LARGE, ours, bare);
    return [
      { name: 'a small request', ...small },
      { name: 'a small request', ours: small.ours, limit: 2, against: 'the time we allow it', aim: 1 },
      { name: 'a request with 8 MB', ...large, aim: 3 },
      {
        name: 'a request with 8 MB',
        ours: large.ours,
        limit: await socketMs(LARGE),
        against: 'a socket without a browser',
      },
    ];
  } finally {
    await Promise.all([ours.stop(), bare.stop()]);
    stage.close();
  }
}
