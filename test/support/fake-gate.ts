import type { Message } from '../../src/desktop/desktop.ts';
import type { GuardedHandle, SendEvent } from '../../src/main/gate/handle.ts';
import type { ReplyOf, RequestName } from '../../src/shared/requests/declared.ts';

/** Stands in for the request chain, so that a test can call a room's handlers as a page would. */
export function fakeGate() {
  const handlers = new Map<string, (message: Message, ...args: unknown[]) => unknown>();
  const events: [name: string, ...payload: unknown[]][] = [];
  const guardedHandle: GuardedHandle = (channel, handler) => void handlers.set(channel, handler);
  const send: SendEvent = (name, ...payload) => void events.push([name, ...payload]);

  async function ask<Name extends RequestName>(channel: Name, ...args: unknown[]): Promise<ReplyOf<Name>> {
    const handler = handlers.get(channel);
    if (!handler) throw new Error(`nobody answers ${channel}`);
    return (await handler({ frame: null } as Message, ...args)) as ReplyOf<Name>;
  }

  return { guardedHandle, send, events, ask };
}
