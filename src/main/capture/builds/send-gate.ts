// The gate that a capture passes before its screenshots leave the session. A ticket ties a build to the session that
// it began with, and collects the frames that went into it.

import { failure } from '../../../shared/reply.ts';
import type { BlurHold } from '../../../shared/requests/capture.ts';
import { captureKey } from '../../packages/capture-key.ts';
import type { SessionStore } from '../session/session-store.ts';

export interface BlurTicket {
  anyway: boolean;
  sid: string;
  /** The capture keys of the frames that the session held when the ticket was issued. */
  keys: string[];
  /** The `image_path` of each frame that went into the build. */
  used: Set<string>;
}

export interface SendGate {
  submitTicket(options: { anyway: boolean }): { ticket: BlurTicket } | { held: BlurHold };
  /** Waits while the ticket's capture is being blurred. */
  settleTicket(ticket: BlurTicket): Promise<void>;
  ticketHeld(ticket: BlurTicket): BlurHold | null;
}

/** Carries the gate's reply up to the request, which answers with it. */
export class CaptureHeld extends Error {
  readonly blurHold: BlurHold;

  constructor(blurHold: BlurHold) {
    super(blurHold.error);
    this.blurHold = blurHold;
  }
}

const CHANGED = failure('The capture changed while it was being sent. Nothing was sent.');

/** Holds a build back only when its session has been replaced. */
export function createSessionGate(store: Pick<SessionStore, 'read'>): SendGate {
  return {
    submitTicket({ anyway }) {
      const { session_id: sid = '', frames } = store.read();
      return { ticket: { anyway, sid, keys: frames.map((frame) => captureKey(frame.image_path)), used: new Set() } };
    },
    settleTicket: async () => {},
    ticketHeld: ({ sid }) => ((store.read().session_id ?? '') === sid ? null : CHANGED),
  };
}
