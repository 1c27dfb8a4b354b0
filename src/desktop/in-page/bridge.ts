// The page's end of the bridge. It runs first in every document, takes the DevTools binding out of sight and
// gives the bridge script its kit. It shares the built-in objects with the page, so the channel of a message is
// joined to it as plain text, which no page can tamper with.

import type { BridgeKit } from '../../shared/bridge-kit.ts';
import { needsParcel, openParcel, type Packed, pack, parcelPieces, unpack } from '../pages/wire.ts';

export function openBridge({ binding, parcels }: { binding: string; parcels: string }) {
  const post: (letter: string) => void = Reflect.get(globalThis, binding);
  Reflect.deleteProperty(globalThis, binding);
  const fetchParcel = fetch.bind(globalThis);
  // Missing on pages that the browser does not count as secure, such as a window's empty one.
  const newName = crypto.randomUUID?.bind(crypto);
  const waiting = new Map<number, PromiseWithResolvers<unknown>>();
  const files = new Map<number, unknown>();
  const listeners = new Set<{ channel: string; run(payload: unknown): void }>();
  let backlog: Promise<unknown> = Promise.resolve();
  let lastId = 0;

  function send(kind: string, id: number, channel: string, args: unknown[]): void {
    const packed = pack(args);
    const head = `${kind}\t${id}\t${channel}`;
    if (needsParcel(packed)) sendParcel(head, packed);
    else post(`${head}\t\t${packed.json}`);
  }

  function sendParcel(head: string, packed: Packed): void {
    const name = newName();
    // The browser uploads a blob more than twice as fast as an array.
    const body = new Blob(parcelPieces(packed));
    post(`${head}\t${name}`);
    const lost = () => post(`lost\t\t\t${name}`);
    fetchParcel(location.origin + parcels + name, { method: 'POST', body }).then(({ ok }) => ok || lost(), lost);
  }

  async function request(start: (id: number) => void): Promise<unknown> {
    const id = ++lastId;
    const answer = Promise.withResolvers<unknown>();
    start(id);
    waiting.set(id, answer);
    return answer.promise.finally(() => waiting.delete(id));
  }

  async function pickUp(name: string): Promise<Packed> {
    const response = await fetchParcel(location.origin + parcels + name);
    return openParcel(new Uint8Array(await response.arrayBuffer()));
  }

  function announce(channel: string, payload: unknown): void {
    for (const listener of [...listeners]) {
      try {
        if (listener.channel === channel && listeners.has(listener)) listener.run(payload);
      } catch (error) {
        reportError(error);
      }
    }
  }

  const kit: BridgeKit = {
    publish: (name, members) =>
      void Object.defineProperty(globalThis, name, { value: Object.freeze({ ...members }), enumerable: true }),
    ask: (channel, ...args) => request((id) => send('ask', id, channel, args)),
    tell: (channel, ...args) => send('tell', 0, channel, args),
    listen(channel, run) {
      const listener = { channel, run };
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    pathOfFile: (file) =>
      request((id) => {
        files.set(id, file);
        post(`path\t${id}`);
      }).then(String, () => ''),
  };

  return {
    start: (script: (kit: BridgeKit) => void) => script(kit),
    file(id: number): unknown {
      const file = files.get(id);
      files.delete(id);
      return file;
    },
    receive(kind: 'reply' | 'failure' | 'event', key: string, parcel: string, json: string): void {
      const content = parcel ? pickUp(parcel) : { json, bytes: [] };
      const asker = kind === 'event' ? undefined : waiting.get(Number(key));
      backlog = Promise.allSettled([backlog, content])
        .then(async () => {
          const value = unpack(await content);
          if (kind === 'event') announce(key, value);
          else if (kind === 'reply') asker?.resolve(value);
          else asker?.reject(new Error(String(value)));
        })
        .catch((error) => (asker ? asker.reject(error) : reportError(error)));
    },
  };
}
