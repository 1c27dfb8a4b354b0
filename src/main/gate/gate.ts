// The one chain through which every request of a page runs: guard, organisation pin, write guard, handler.

import type { Messages } from '../../desktop/desktop.ts';
import { CHANNELS, type ChannelName } from '../../shared/channels.ts';
import { failure } from '../../shared/reply.ts';
import { refusal } from '../../shared/write-refusal.ts';
import type { GuardedHandle } from './handle.ts';
import { createIpcGuard, type Listener, type Register } from './ipc-guard.ts';
import { type ActiveOrg, pinActiveOrg } from './org-pin.ts';
import { createWindowRegistry } from './window-registry.ts';
import { decide, type WriteGuardDeps, withWriteGuard } from './write-guard.ts';
import { createWritePause } from './write-pause.ts';

export const NOT_BUILT = failure('This part of Ostrel isn’t built yet.');

export interface GateDeps extends WriteGuardDeps {
  messages: Messages;
  activeOrg: ActiveOrg;
}

export type Gate = ReturnType<typeof createGate>;

export function createGate(deps: GateDeps) {
  const windows = createWindowRegistry();
  const guard = createIpcGuard(deps.messages, windows, deps.log);
  const pinning: Register = (channel, listener) =>
    guard.guardedHandle(channel, (...call) => pinActiveOrg(deps.activeOrg, () => listener(...call)));
  const pause = createWritePause();
  const chain = withWriteGuard(pinning, deps, pause);
  const guardedHandle: GuardedHandle = chain;

  return {
    windows,
    guardedHandle,
    /** One-way messages pass the guard alone. */
    guardedOn: (channel: ChannelName, listener: Listener): void => guard.guardedOn(channel, listener),
    decide: async (channel: ChannelName, payload: unknown) =>
      pause.isPaused() ? refusal('library-moving', { channel }) : decide(channel, payload, deps),
    withoutWrites: pause.withoutWrites,
    report: guard.report,

    /** Call it after every room has registered: the channels that are left refuse in plain words. Returns them. */
    refuseUnbuilt(): string[] {
      const unbuilt = Object.entries(CHANNELS).filter(([channel]) => !guard.isRegistered(channel));
      for (const [channel, { kind }] of unbuilt) {
        (kind === 'handle' ? chain : guard.guardedOn)(channel, () => NOT_BUILT);
      }
      return unbuilt.map(([channel]) => channel);
    },
  };
}
