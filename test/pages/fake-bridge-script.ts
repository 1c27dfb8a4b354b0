// Runs in the page before its own scripts: the real bridge object, on a line to the fake main process in Node.

import type { BridgeKit } from '../../src/shared/bridge-kit.ts';
import { createAppBridge, createCaptureBridge, createPopoutBridges } from '../../src/shared/bridge-objects.ts';

declare global {
  function askFakeMain(channel: string, args: unknown[]): Promise<unknown>;
}

const kit: BridgeKit = {
  ask: (channel, ...args) => askFakeMain(channel, args),
  tell: (channel, ...args) => void askFakeMain(channel, args),
  listen(channel, run) {
    const hear = (event: Event) => event instanceof CustomEvent && run(event.detail);
    addEventListener(`fake-main:${channel}`, hear);
    return () => removeEventListener(`fake-main:${channel}`, hear);
  },
  publish() {},
  pathOfFile: async () => '',
};
globalThis.ostrelApp = createAppBridge(kit);
globalThis.ostrel = createCaptureBridge(kit);
Object.assign(globalThis, { ostrelPopout: createPopoutBridges(kit).ostrelPopout });
