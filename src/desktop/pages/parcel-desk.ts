// Where one page hands in and picks up the values that are too large for a DevTools message.
// A parcel counts only once the bridge has announced its name, and is forgotten with its document.

import { randomUUID } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import type { Route } from './page-server.ts';
import { openParcel, type Packed, parcelPieces } from './wire.ts';

export interface ParcelDesk {
  route: Route;
  /** Keeps a copy for the page to pick up, and returns its name. */
  offer(packed: Packed, life: AbortSignal): string;
  expect(name: string, life: AbortSignal): Promise<Packed>;
  giveUp(name: string): void;
}

export function createParcelDesk(): ParcelDesk {
  const outgoing = new Map<string, { parcel: Buffer; forget(): void }>();
  // A parcel and its announcement take different roads; whichever comes first makes the entry.
  const incoming = new Map<string, PromiseWithResolvers<Buffer | null>>();

  function arrival(name: string): PromiseWithResolvers<Buffer | null> {
    const entry = incoming.get(name) ?? Promise.withResolvers();
    incoming.set(name, entry);
    return entry;
  }

  return {
    async route(request, response) {
      const name = request.url?.split('/').at(-1) ?? '';
      response.setHeader('cache-control', 'no-store');
      if (request.method === 'POST') {
        arrival(name).resolve(await bodyOf(request));
        return void response.writeHead(204).end();
      }
      const offered = outgoing.get(name);
      offered?.forget();
      response.statusCode = offered ? 200 : 404;
      response.setHeader('content-type', 'application/octet-stream').end(offered?.parcel);
    },
    offer(packed, life) {
      const name = randomUUID();
      if (life.aborted) return name;
      const forget = () => {
        outgoing.delete(name);
        life.removeEventListener('abort', forget);
      };
      outgoing.set(name, { parcel: Buffer.concat(parcelPieces(packed)), forget });
      life.addEventListener('abort', forget);
      return name;
    },
    async expect(name, life) {
      const { promise, resolve } = arrival(name);
      const giveUp = () => resolve(null);
      life.addEventListener('abort', giveUp);
      const parcel = await promise;
      life.removeEventListener('abort', giveUp);
      incoming.delete(name);
      if (!parcel) throw new Error('The message did not reach the program.');
      return openParcel(parcel);
    },
    giveUp: (name) => incoming.get(name)?.resolve(null),
  };
}

async function bodyOf(request: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk);
  return Buffer.concat(chunks);
}
