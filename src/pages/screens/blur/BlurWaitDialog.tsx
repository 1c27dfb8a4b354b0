// Holds a send back while the capture's blurs are not finished, could not be checked, or are damaged; and whatever makes
// something lasting of the open SOP, until its pictures are read.

import { useEffect, useState } from 'react';
import { failure } from '../../../shared/reply.ts';
import { stepNumberIn } from '../../commands/blur/write.ts';
import { useApp } from '../../commands/context.ts';
import { blurGateMessage, blurGateStep, type GateCase, readerNote } from '../../rules/blur/sentences.ts';
import { isReadingBlurs, photoLoadProgress } from '../../rules/blur/view.ts';
import type { BlurGateQuestion } from '../../state/blurs.ts';
import { useStore } from '../../state/store.ts';
import { Button } from '../../ui/Button.tsx';
import { Dialog } from '../../ui/Dialog.tsx';
import { Progress } from '../../ui/Progress.tsx';

/**
 * Asks the user what to do when blurs stand in the way of going on, and passes the choice to
 * `answer`: null to stay, 'anyway' to go on regardless, 'clear' when polling finds the gate open.
 * `start` picks the dialog. 'steps' follows the SOP's blur session in the store, and other values
 * open a case that talks to the bridge. There the case can change while the dialog is open,
 * because each gate reply is turned into the next step by `blurGateStep`.
 */
const BLUR_GATE_POLL_MS = 400;
/** Without any progress. */
const LONG_MS = 30_000;
const READING = 'Reading the pictures for your blurs';
/**
 * Turns a rejected bridge call into an ordinary reply that is not ok, so polling and discarding
 * handle it like a refusal.
 */
const noReply = () => failure('No reply.');

export default function BlurWaitDialog({ start, answer }: BlurGateQuestion) {
  return start === 'steps' ? <StepsWait answer={answer} /> : <CaptureWait start={start} answer={answer} />;
}

function StepsWait({ answer }: Pick<BlurGateQuestion, 'answer'>) {
  const { clock, stores } = useApp();
  const view = useStore(stores.blurs.sop, (state) => state.view);
  const progress = photoLoadProgress(view);
  const [isStuck, setStuck] = useState(false);
  // Each change of `progress` clears the flag and starts the wait afresh. A move from 0.4 to 0.5
  // after 29 seconds gives the reader another full 30. What `clock.after` returns is the effect's
  // cleanup, so the old timer must end through it.
  useEffect(() => {
    setStuck(false);
    return clock.after(LONG_MS, () => setStuck(true));
  }, [clock, progress]);

  const isReading = isReadingBlurs(view);
  // Stays null while reading, which is why a stuck read falls back to the sentence about taking
  // unusually long. The document is read at render time, without a subscription, just to turn keys
  // into step numbers.
  const unread = isReading
    ? null
    : readerNote(view, 'step', (key) => stepNumberIn(stores.openSop.get().activeDoc, key));
  return (
    <Dialog
      title={isReading ? READING : 'Some pictures couldn’t be read'}
      description={
        isReading && !isStuck
          ? 'Ostrel goes on by itself once it knows where to blur.'
          : `${unread ?? 'This takes unusually long.'} Go back and draw a box on what must be hidden, or go on: then those pictures stay as they are.`
      }
      buttons={
        <>
          <Button data-autofocus onClick={() => answer(null)}>
            {isReading && !isStuck ? 'Cancel' : 'Keep editing'}
          </Button>
          {!isReading && <Button onClick={() => void stores.blurs.sop.apply({ op: 'reread' })}>Read again</Button>}
          {(!isReading || isStuck) && <Button onClick={() => answer('anyway')}>Go on anyway</Button>}
        </>
      }
      onCancel={() => answer(null)}
    >
      {isReading && <Progress value={progress} label={READING} />}
    </Dialog>
  );
}

function CaptureWait({ start, answer }: BlurGateQuestion & { start: GateCase }) {
  const { bridge, clock } = useApp();
  // The case and the waiting flag share one state, so a poll that ends in another case swaps the
  // text and stops the waiting in the same render.
  const [{ shown, waiting }, setCase] = useState<{ shown: GateCase; waiting: boolean }>({
    shown: start,
    waiting: false,
  });
  const [percent, setPercent] = useState(0);
  const [discarding, setDiscarding] = useState(false);

  // Polling begins when Wait sets `waiting`, and it runs as a chain: the next request is scheduled
  // only after the last reply has been judged, so two requests of one run never overlap.
  useEffect(() => {
    if (!waiting) return;
    // Stays the same for the whole run, while `asked` is true at most in its first round. Waiting
    // from 'unread' sends `reread: true` once, and then `reread: false` every 400 ms after a
    // reply.
    const tried = shown === 'unread';
    let isOver = false;
    async function poll(asked: boolean) {
      const reply = isOver ? null : await bridge.stepBlurGate({ reread: asked }).catch(noReply);
      // Checked again after the await, since the dialog may have closed or changed its case
      // meanwhile. Without this a late reply could still answer a question that is already
      // settled.
      if (!reply || isOver) return;
      const step = blurGateStep(reply, { asked, tried });
      if (step === 'send') return answer('clear');
      if (step !== 'poll') return setCase({ shown: step, waiting: false });
      // The bar never runs backwards: a reply of 35 after one of 40 leaves it at 40. A failed
      // reply carries no percentage and leaves it alone.
      if (reply.ok) setPercent((before) => Math.max(before, reply.pct));
      clock.after(BLUR_GATE_POLL_MS, () => void poll(false));
    }
    void poll(tried);
    return () => {
      // A timer that is already set still fires after this, but `poll` then sees the flag and
      // returns without calling the bridge.
      isOver = true;
    };
  }, [waiting, shown, bridge, clock, answer]);

  // Success answers null, so discarding does not itself let the send through. After a failure the
  // dialog stays open and its buttons work again.
  async function discard() {
    setDiscarding(true);
    const reply = await bridge.stepBlurDiscardLost().catch(noReply);
    setDiscarding(false);
    if (reply.ok) answer(null);
  }

  const { title, text } = blurGateMessage(shown, waiting);
  // Decides which button takes the first focus. Where waiting is offered, Wait has it and there is
  // no Cancel button, though dismissing the dialog still answers null. While waiting, or for
  // 'damaged', Cancel has it.
  const mayWait = !waiting && (shown === 'blurring' || shown === 'unread');
  const buttons = (
    <>
      {!mayWait && (
        <Button data-autofocus disabled={discarding} onClick={() => answer(null)}>
          Cancel
        </Button>
      )}
      {!waiting && shown !== 'damaged' && <Button onClick={() => answer('anyway')}>Send anyway</Button>}
      {mayWait && (
        <Button kind="ink" data-autofocus onClick={() => setCase({ shown, waiting: true })}>
          Wait
        </Button>
      )}
      {shown === 'damaged' && (
        <Button kind="destroy" disabled={discarding} onClick={discard}>
          Discard those blurs
        </Button>
      )}
    </>
  );
  return (
    // A dialog of its own for each case, so that the focus starts on the safe button again.
    <Dialog
      key={text}
      role="alertdialog"
      title={title}
      description={text}
      buttons={buttons}
      onCancel={() => answer(null)}
    >
      {waiting && (
        <Progress
          value={percent / 100}
          label={shown === 'unread' ? 'Reading your screenshots again' : 'Blurring your screenshots'}
        />
      )}
    </Dialog>
  );
}
