// The one chain through which every request of a page runs: guard, organisation pin, write guard, handler.

import type { Messages } from '../../desktop/desktop.ts';
import { CHANNELS, type ChannelName } from '../../shared/channels.ts';
import { refusal } from '../../shared/write-refusal.ts';
import type { GuardedHandle } from './handle.ts';
import { createIpcGuard, type Listener, type Register } from './ipc-guard.ts';
import { type ActiveOrg, pinActiveOrg } from './org-pin.ts';
import { createRunningWrites } from './running-writes.ts';
import { createWindowRegistry } from './window-registry.ts';
import { decide, type WriteGuardDeps, withWriteGuard } from './write-guard.ts';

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
  const writes = createRunningWrites(deps.log);
  const guardedHandle: GuardedHandle = withWriteGuard(pinning, deps, writes);

  return {
    windows,
    guardedHandle,
    /** One-way messages pass the guard alone. */
    guardedOn: (channel: ChannelName, listener: Listener): void => guard.guardedOn(channel, listener),
    decide: async (channel: ChannelName, payload: unknown) =>
      writes.areRefused() ? refusal('library-moving', { channel }) : decide(channel, payload, deps),
    /** Every work that writes to the library runs through it, unless a page's request has begun it. */
    asWrite: writes.asWrite,
    withoutWrites: writes.withoutWrites,
    finishWrites: writes.finishWrites,
    report: guard.report,
    /** The declared channels that no room has registered. */
    unanswered: (): string[] => Object.keys(CHANNELS).filter((channel) => !guard.isRegistered(channel)),
  };
}
