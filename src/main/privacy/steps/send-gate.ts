// Holds a capture back until every cover is on it. Each look at a held capture also moves it along.

import type { Clock } from '../../../shared/clock.ts';
import { errorMessage } from '../../../shared/errors.ts';
import { failure } from '../../../shared/reply.ts';
import type { BlurHold } from '../../../shared/requests/capture.ts';
import type { BlurGateReply, BlurGateState } from '../../../shared/requests/step-blur.ts';
import type { BlurTicket, SendGate } from '../../capture/builds/send-gate.ts';
import type { SessionStore } from '../../capture/session/session-store.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { type CaptureCovers, sidOf } from './capture-covers.ts';
import { captureBlurState, framesOfCapture, keyOfFrame } from './capture-record.ts';

/**
 * When the time is up, settleTicket simply ends and reports nothing. Whether the capture may leave
 * has to be asked of ticketHeld again.
 */
const SETTLE_MS = 20_000;
const LOOK_EVERY_MS = 50;
const RETRY_EVERY_MS = 2000;

const CHANGED = failure('The capture changed while it was being sent. Nothing was sent.');
/**
 * Null lets the capture go. The flags matter to the code below: settleTicket goes on waiting only
 * for blurring, and submitTicket makes no exception for blursDamaged.
 */
const HELD: Record<BlurGateState, BlurHold | null> = {
  damaged: { ...failure('Some of this capture’s blurs couldn’t be read back.'), blursDamaged: true },
  blurring: { ...failure('Ostrel is still blurring your screenshots.'), blurring: true },
  unread: { ...failure('Ostrel couldn’t read the text on some of your screenshots.'), blurUnread: true },
  clear: null,
};

export interface SendGateDeps {
  store: Pick<SessionStore, 'read'>;
  /** Of the capture as it is now; never of an earlier one. */
  live(): CaptureCovers | undefined;
  open(): CaptureCovers;
  clock: Clock;
  log: LogLine;
}

export function createSendGate({ store, live, open, clock, log }: SendGateDeps) {
  // With minus infinity the first look that gets as far as a retry makes one at once.
  let retriedAt = Number.NEGATIVE_INFINITY;

  // Each call takes the next step that is possible: open a session, load the frames, wait for the
  // search, then retry and bake. It waits for none of them, so it has to be called again.
  function moveAlong(): void {
    const covers = live() ?? open();
    const { session } = covers;
    if (!covers.hasAllFrames()) return void (session.view().loading || covers.takeFrames());
    if (!session.scanned()) return;
    // Looks may come every 50 ms, so retries are held to one in two seconds.
    if (clock.elapsed() - retriedAt >= RETRY_EVERY_MS) {
      retriedAt = clock.elapsed();
      void session.retry();
    }
    if (!covers.isBaking()) void covers.bakeQuietly();
  }

  function gateState(): BlurGateState {
    const state = captureBlurState(store.read(), live());
    try {
      // The state returned is the one from before the step, and progress shows at the next look.
      // Unread text starts a step only without a live session; with one, its result stands.
      if (state === 'blurring' || (state === 'unread' && !live())) moveAlong();
    } catch (error) {
      log(`[blur] covering the capture failed: ${errorMessage(error).slice(0, 160)}`);
    }
    return state;
  }

  /** Who sends anyway has said so of the frames that were there, not of later ones. */
  function ticketHeld({ sid, anyway, keys }: BlurTicket): BlurHold | null {
    const state = store.read();
    // Sending anyway leaves out the frames listed in the ticket, so a frame added later can still
    // hold it. Damaged blurs hold it in either case.
    return sidOf(state) === sid ? HELD[captureBlurState(state, live(), anyway ? keys : [])] : CHANGED;
  }

  const gate: SendGate = {
    ticketHeld,
    submitTicket({ anyway }) {
      const held = HELD[gateState()];
      if (held && (held.blursDamaged || !anyway)) return { held };
      const state = store.read();
      return { ticket: { anyway, sid: sidOf(state), keys: framesOfCapture(state).map(keyOfFrame), used: new Set() } };
    },
    async settleTicket(ticket) {
      const end = clock.elapsed() + SETTLE_MS;
      // CHANGED has no blurring flag, so a replaced capture ends the wait at once.
      while (clock.elapsed() < end && ticketHeld(ticket)?.blurring) {
        gateState();
        await clock.sleep(LOOK_EVERY_MS);
      }
    },
  };

  function progress(): number {
    const { done = 0, of = 0 } = live()?.session.view().load ?? {};
    // With 3 of 4 loaded this gives 69, or 74 when the covers are clean. It stays below 100, which
    // look gives for a clear capture alone.
    return Math.round((done / (of || 1)) * (live()?.isClean() ? 99 : 92));
  }

  /** For the page's wait dialog. */
  async function look(reread: boolean): Promise<BlurGateReply> {
    // The reread is asked for first, so that the state below already takes it into account.
    const again = reread && { reread: { ok: true, n: live()?.session.reread() ?? 0 } };
    const covers = live();
    // Covers of blurs that are gone hold nothing back, but they should not be sent either.
    if (covers?.session.opened() && !covers.isClean() && gateState() === 'clear') await covers.bakeQuietly();
    const state = gateState();
    return { ok: true, state, pct: state === 'clear' ? 100 : progress(), ...again };
  }

  return { gate, look };
}
