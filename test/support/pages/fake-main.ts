// A main process in memory, behind the real bridge. A test can change its answers, hold them back and let them go
// in any order, and push events. It serves a page in the browser as well as commands that run in Node.

import type { BridgeKit } from '../../../src/shared/bridge-kit.ts';
import { createAppBridge, createCaptureBridge } from '../../../src/shared/bridge-objects.ts';
import { failure } from '../../../src/shared/reply.ts';
import type { ArgsOf, EventName, Events, ReplyOf, RequestName } from '../../../src/shared/requests/declared.ts';
import { PATIENCE_MS } from '../patience.ts';
import { fakeCapture } from './fake-capture.ts';
import { accountHandlers, deviceHandlers, sampleDevice } from './fake-device.ts';
import { documentHandlers, folderHandlers } from './fake-library.ts';
import { sampleLibrary } from './sample-library.ts';

type Handler<Name extends RequestName> = (...args: ArgsOf<Name>) => ReplyOf<Name> | Promise<ReplyOf<Name>>;
export type Handlers<Names extends RequestName = RequestName> = { [Name in Names]?: Handler<Name> };

/** A request that has been carried out, and whose reply waits. */
export interface HeldCall<Name extends RequestName> {
  args: ArgsOf<Name>;
  /** Lets the reply go, or another in its place. */
  release(reply?: ReplyOf<Name>): void;
  /** The request fails without a reply. */
  fail(): void;
}

export interface Hold<Name extends RequestName> {
  /** The held calls one by one, in the order they came; waits for one that has not come yet. */
  next(): Promise<HeldCall<Name>>;
  /** Lets every waiting reply go and holds no more. */
  end(): void;
}

export type FakeMain = ReturnType<typeof createFakeMain>;

export function createFakeMain() {
  const library = sampleLibrary();
  const device = sampleDevice();
  const capture = fakeCapture(emit);
  const handlers: Handlers = {
    ...capture.handlers,
    ...folderHandlers(library),
    ...documentHandlers(library),
    ...accountHandlers(device),
    ...deviceHandlers(device),
    'video-import-status': () => ({ ok: true, job: { state: 'idle', elapsedMs: 0 } }),
    'arrivals-status': () => ({
      ok: true,
      review: { see: 'own', land: true, send: false, shared: false, managed: false },
    }),
    'arrivals-list': () => ({ ok: true, items: [], processes: [] }),
  };
  const log: { channel: string; args: unknown[] }[] = [];
  const listeners = new Set<(event: string, payload: unknown) => void>();

  function onEvent(listener: (event: string, payload: unknown) => void) {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  }

  function emit<Name extends EventName>(event: Name, payload?: Events[Name]) {
    for (const listener of [...listeners]) listener(event, payload);
  }

  const kit: BridgeKit = {
    async ask(channel, ...args) {
      log.push({ channel, args: structuredClone(args) });
      const handler = Reflect.get(handlers, channel) ?? (() => failure('This part of Ostrel isn’t built yet.'));
      return structuredClone(await handler(...structuredClone(args)));
    },
    tell: (channel, ...args) => void log.push({ channel, args }),
    listen: (channel, run) => onEvent((event, payload) => event === channel && run(payload)),
    publish() {},
    pathOfFile: async () => '',
  };

  /** Answers `channel` with `handler` until the returned function is called. */
  function answer<Name extends RequestName>(channel: Name, handler: Handler<Name>) {
    const before = handlers[channel];
    Object.assign(handlers, { [channel]: handler });
    return () => void Object.assign(handlers, { [channel]: before });
  }

  function hold<Name extends RequestName>(channel: Name): Hold<Name> {
    const known: Handlers<Name> = handlers;
    const carryOut = known[channel];
    if (!carryOut) throw new Error(`The fake has no answer to "${channel}" that it could hold.`);
    const slots: PromiseWithResolvers<HeldCall<Name>>[] = [];
    const slot = (index: number) => (slots[index] ??= Promise.withResolvers());
    let [came, taken] = [0, 0];
    const restore = answer(channel, async (...args) => {
      const mine = slot(came++);
      const made = structuredClone(await carryOut(...args));
      return new Promise<ReplyOf<Name>>((resolve, reject) => {
        mine.resolve({ args, release: (reply = made) => resolve(reply), fail: () => reject(new Error('No reply')) });
      });
    });
    return {
      next() {
        const late = Promise.withResolvers<never>();
        const giveUp = setTimeout(late.reject, PATIENCE_MS, new Error(`Nobody has asked for "${channel}".`));
        return Promise.race([slot(taken++).promise, late.promise]).finally(() => clearTimeout(giveUp));
      },
      end() {
        restore();
        for (const { promise } of slots) void promise.then((call) => call.release());
      },
    };
  }

  function calls<Name extends RequestName>(channel: Name): ArgsOf<Name>[];
  function calls(channel: string): unknown[][];
  function calls(channel: string) {
    return log.filter((call) => call.channel === channel).map((call) => call.args);
  }

  return {
    library,
    device,
    kit,
    capture,
    bridge: createAppBridge(kit),
    captureBridge: createCaptureBridge(kit),
    answer,
    hold,
    /** The arguments of every request or message on a channel so far. */
    calls,
    onEvent,
    emit,
  };
}
