// Before screenshots are sent: when their blurs are not finished, the user says whether to wait or to send anyway.

import { type Failure, failure } from '../../../shared/reply.ts';
import type { BlurHold } from '../../../shared/requests/capture.ts';
import type { GateAnswer } from '../../state/blurs.ts';
import type { App } from '../app.ts';

export async function askBlurGate({ stores: { blurs }, bridge }: App): Promise<GateAnswer> {
  await Promise.all(blurs.capture.operations());
  const reply = await bridge.stepBlurGate().catch(() => null);
  // Without an answer the request itself still meets the gate.
  if (!reply?.ok || reply.state === 'clear') return 'clear';
  const { promise, resolve } = Promise.withResolvers<GateAnswer>();
  blurs.get().gateQuestion?.answer(null);
  blurs.setGateQuestion({
    start: reply.state,
    answer(answer) {
      blurs.setGateQuestion(null);
      resolve(answer);
    },
  });
  return promise;
}

const isHeld = (reply: { ok: true } | BlurHold) =>
  !reply.ok && (reply.blurring || reply.blursDamaged || reply.blurUnread);

/** Sends again for as long as the gate holds the request back and the user wants it sent. */
export async function throughBlurGate<Sent extends { ok: true }>(
  app: App,
  first: GateAnswer,
  send: (blurAnyway: boolean) => Promise<Sent | Failure>,
): Promise<Sent | Failure> {
  for (let answer = first; answer; answer = await askBlurGate(app)) {
    const reply = await send(answer === 'anyway');
    if (!isHeld(reply)) return reply;
  }
  return failure('Not sent.');
}
