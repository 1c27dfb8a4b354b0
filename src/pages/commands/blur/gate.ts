// Before screenshots are sent: when their blurs are not finished, the user says whether to wait or to send anyway.
// Before the blurs of the open SOP are written: its pictures must be read, and the user may go back to the editor.

import { type Failure, failure } from '../../../shared/reply.ts';
import type { BlurHold } from '../../../shared/requests/capture.ts';
import { hasUnreadPictures, isReadingBlurs } from '../../rules/blur/view.ts';
import { hasUnsavedChanges } from '../../rules/save.ts';
import type { BlurGateQuestion, GateAnswer } from '../../state/blurs.ts';
import { untilStore } from '../../state/store.ts';
import type { App } from '../app.ts';

/** `isClear`: answers by itself. */
function ask({ stores: { blurs } }: App, start: BlurGateQuestion['start'], isClear?: Promise<void>) {
  const { promise, resolve } = Promise.withResolvers<GateAnswer>();
  blurs.get().gateQuestion?.answer(null);
  const question: BlurGateQuestion = {
    start,
    answer(answer) {
      if (blurs.get().gateQuestion === question) blurs.setGateQuestion(null);
      resolve(answer);
    },
  };
  blurs.setGateQuestion(question);
  void isClear?.then(() => question.answer('clear'));
  return promise;
}

export async function askBlurGate(app: App): Promise<GateAnswer> {
  const { stores, bridge } = app;
  const { blurs } = stores;
  await Promise.all(blurs.capture.operations());
  const reply = await bridge.stepBlurGate().catch(() => null);
  // Without an answer the request itself still meets the gate.
  if (!reply?.ok || reply.state === 'clear') return 'clear';
  return ask(app, reply.state);
}

/** "anyway": without the pictures that nobody could read. Null: the user goes back to the editor, where nothing is lost. */
export async function untilStepsAreRead(app: App): Promise<GateAnswer> {
  const { blurs } = app.stores;
  const isRead = () => !isReadingBlurs(blurs.sop.get().view) && !hasUnreadPictures(blurs.sop.get().view);
  await blurs.sop.refresh();
  if (isRead()) return 'clear';
  // It can take minutes, in which no timer saves what was typed just before.
  if (hasUnsavedChanges(app.stores.openSop.get())) void app.saver.save({ refreshLib: false });
  return ask(app, 'steps', untilStore(blurs.sop, isRead));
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
