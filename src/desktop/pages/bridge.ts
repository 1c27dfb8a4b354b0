// The main process's end of the bridge; in-page/bridge.ts is the other. Each message is a DevTools call. A large
// value follows as a parcel over the page server, and later messages wait for it, so that the order is kept.

import { randomUUID } from 'node:crypto';
import { errorMessage } from '../../shared/errors.ts';
import { listOf } from '../../shared/plain.ts';
import type { Target } from '../browser/targets.ts';
import type { Message, Messages, Page, Plain } from '../desktop.ts';
import { apart } from '../emitter.ts';
import type { Context, Frames } from './frames.ts';
import { callInPage } from './page-scripts.ts';
import { createParcelDesk } from './parcel-desk.ts';
import { PARCEL_PATH, type ProfileHost } from './profile.ts';
import { needsParcel, type Packed, pack, unpack } from './wire.ts';

type Handler = Parameters<Messages['answer']>[1];

export interface Channels extends Messages {
  answerers: Map<string, Handler>;
  hearers: Map<string, Handler[]>;
}

export function createChannels(): Channels {
  const answerers = new Map<string, Handler>();
  const hearers = new Map<string, Handler[]>();
  return {
    answerers,
    hearers,
    answer(channel, run) {
      if (answerers.has(channel)) throw new Error(`The channel "${channel}" has a handler already.`);
      answerers.set(channel, run);
    },
    hear: (channel, run) => void hearers.set(channel, [...(hearers.get(channel) ?? []), run]),
  };
}

export interface Bridge {
  /** Settles when the next document will find the bridge. */
  installed: Promise<unknown>;
  send(channel: string, payload: Plain): void;
  /** Settles when the program has been handed all that the top frame has sent so far. */
  caughtUp(): Promise<void>;
}

export function connectBridge(deps: {
  page: Page;
  target: Target;
  frames: Frames;
  profile: ProfileHost;
  channels: Channels;
  script: string;
}): Bridge {
  const { page, target, frames, profile, channels } = deps;
  const { session } = target;
  const binding = secretName();
  // A top-level constant is no property of the window: without its name, no page can find it.
  const door = secretName();
  const parcels = createParcelDesk();
  const backlogs = new WeakMap<Context, Promise<void>>();

  function deliver(context: Context, kind: 'reply' | 'failure' | 'event', key: string, value: Plain): void {
    const packed = pack(value);
    const [parcel, json] = needsParcel(packed) ? [parcels.offer(packed, context.life), ''] : ['', packed.json];
    session.post('Runtime.callFunctionOn', {
      functionDeclaration: `(...letter) => ${door}.receive(...letter)`,
      arguments: [kind, key, parcel, json].map((part) => ({ value: part })),
      uniqueContextId: context.uniqueId,
    });
  }

  async function reply(context: Context, id: string, work: () => Plain): Promise<void> {
    try {
      deliver(context, 'reply', id, await work());
    } catch (error) {
      deliver(context, 'failure', id, errorMessage(error));
    }
  }

  async function pathOfFile({ uniqueId }: Context, id: string): Promise<string> {
    const expression = `${door}.file(${Number(id)})`;
    const { result } = await session.send('Runtime.evaluate', { expression, uniqueContextId: uniqueId });
    return (await session.send('DOM.getFileInfo', { objectId: result.objectId ?? '' })).path;
  }

  function receive(context: Context, letter: string): void {
    const [kind, id = '', channel = '', parcel = '', json = ''] = letter.split('\t');
    if (kind === 'lost') return void parcels.giveUp(parcel);
    if (kind === 'path') return void reply(context, id, () => pathOfFile(context, id));
    const message: Message = { page, frame: frames.frame(context.frameId) };

    function dispatch(packed: Packed): void {
      const args = listOf(unpack(packed));
      if (kind === 'tell') {
        for (const hear of channels.hearers.get(channel) ?? []) apart(() => hear(message, ...args));
        return;
      }
      const answer = channels.answerers.get(channel);
      if (!answer) throw new Error(`Nothing answers "${channel}".`);
      void reply(context, id, () => answer(message, ...args));
    }

    const content = parcel ? parcels.expect(parcel, context.life) : { json, bytes: [] };
    const turn = Promise.allSettled([backlogs.get(context), content])
      .then(async () => dispatch(await content))
      .catch((error) => deliver(context, 'failure', id, errorMessage(error)));
    backlogs.set(context, turn);
  }

  session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    const context = frames.context(executionContextId);
    if (name === binding && context?.isPages) receive(context, payload);
  });
  profile.parcelDesks.set(String(page.id), parcels.route);
  target.on('closed', () => profile.parcelDesks.delete(String(page.id)));

  const settings = JSON.stringify({ binding, parcels: `${PARCEL_PATH}${page.id}/` });
  const source = `const ${door} = ${callInPage('bridge.ts', 'openBridge', settings)};
    ${door}.start((bridgeKit) => {\n${deps.script}\n});`;
  return {
    installed: Promise.all([
      session.send('Runtime.addBinding', { name: binding }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source }),
    ]),
    async caughtUp() {
      const context = frames.topContext(true);
      if (context) await backlogs.get(context);
    },
    send(channel, payload) {
      const context = frames.topContext(true);
      if (context) deliver(context, 'event', channel, payload);
    },
  };
}

function secretName(): string {
  return `d${randomUUID().replaceAll('-', '')}`;
}
