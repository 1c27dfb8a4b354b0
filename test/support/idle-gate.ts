// The real send gate, for captures in which nobody blurs.

import type { SessionStore } from '../../src/main/capture/session/session-store.ts';
import { createSendGate } from '../../src/main/privacy/steps/send-gate.ts';
import { systemClock } from '../../src/shared/clock.ts';

export function idleGate(store: Pick<SessionStore, 'read'>) {
  function open(): never {
    throw new Error('This test has no blurs.');
  }
  return createSendGate({ store, live: () => undefined, open, clock: systemClock, log() {} }).gate;
}
