// The gate that a capture passes before its screenshots leave the session. A ticket ties a build to the session that
// it began with, and collects the frames that went into it.

import type { BlurHold } from '../../../shared/requests/capture.ts';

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
