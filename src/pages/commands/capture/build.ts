// Sending what was gathered, and what happens once it has become an SOP. After a failure everything stays as it was.

import { counted } from '../../../shared/counted.ts';
import { errorCode, errorMessage } from '../../../shared/errors.ts';
import { type Failure, failure } from '../../../shared/reply.ts';
import type { NewSopReply } from '../../../shared/requests/capture.ts';
import type { App } from '../app.ts';
import { askBlurGate, throughBlurGate } from '../blur/gate.ts';
import { refreshLibrary } from '../library.ts';
import { openSop as openInEditor, selectSop } from '../open.ts';
import { openArrivalsFor } from '../review/hall.ts';
import { draftSources, manualSequence } from './draft-sources.ts';
import { closeDraft, releasePreviews, stopCaptureSession } from './ending.ts';
import { resendFrameOrder } from './frames.ts';
import { draftOfNotes } from './staging.ts';

export type NewSop = Extract<NewSopReply, { ok: true }>;

export const PROCESSING_FAILED = 'Processing failed — check server logs';
const ERROR_TOAST_MS = 8000;

export interface BuildPlan<Built> {
  send(blurAnyway: boolean): Promise<Built | Failure>;
  /** It takes the session's screenshots along, and so passes the blur gate. */
  sendsCapture?: boolean;
  /** The toast when the request itself fails. */
  crashed: string;
  /** A build that waits for the AI shows the cards meanwhile. */
  showsCards: boolean;
  /** The reader opens with what was built. */
  opens?(built: Built): boolean;
}

/** One build at a time. Null after a failure, which has then been told, and when its maker has gone. */
export async function runBuild<Built extends { ok: true }>(app: App, plan: BuildPlan<Built>): Promise<Built | null> {
  const { capture, overlays } = app.stores;
  if (capture.get().processing) return null;
  const answer = plan.sendsCapture && capture.get().frames.length > 0 ? await askBlurGate(app) : 'clear';
  if (!answer || capture.get().processing) return null;
  capture.setProcessing(true);
  const { materialNo } = capture.get();
  if (plan.showsCards) overlays.buildStarted();
  // The click on the button has only just ended the typing of a note.
  const reply = await capture
    .inTurn(async () => {})
    .then(() => throughBlurGate(app, answer, plan.send))
    .catch((error: unknown) => {
      console.error('A build failed:', error);
      return failure(errorCode(error) === 'EUPLOAD' ? errorMessage(error) : plan.crashed);
    });
  const isTheirs = capture.get().materialNo === materialNo;
  capture.setProcessing(false);
  overlays.buildEnded(reply.ok && isTheirs, reply.ok && plan.opens?.(reply));
  if (!isTheirs) return null;
  if (reply.ok) return reply;
  app.toast(reply.error || plan.crashed, ERROR_TOAST_MS);
  return null;
}

/** The build itself answers, with a sentence that says what was kept; or with the SOP, when that was already written. */
export const cancelBuild = ({ bridge }: App): Promise<unknown> => bridge.captureBuildCancel().catch(() => {});

interface NewSopPlan extends BuildPlan<NewSop> {
  /** It was built from the draft. */
  endsDraft?: boolean;
  /** Its text is still to be written, so from Review it goes on into the editor. */
  needsWriting?: boolean;
  /** The toast for an SOP that went into the library. */
  told(sop: NewSop): string;
}

async function showNewSop(app: App, { id, held }: NewSop, { needsWriting }: NewSopPlan): Promise<void> {
  if (!held) await selectSop(app, id);
  else if ((await openArrivalsFor(app, id)) && needsWriting) await openInEditor(app, id, { focusTitle: true });
}

function newSopToast(sop: NewSop, plan: NewSopPlan): string {
  const unmatched =
    sop.imagesUnmatched && `${counted(sop.imagesUnmatched, 'screenshot')} couldn't be matched to a step`;
  return [sop.held ? 'Waiting in Review' : plan.told(sop), unmatched, partsLeftOut(sop)].filter(Boolean).join(' — ');
}

/** The new SOP is shown, unless the user has gone elsewhere meanwhile. */
export async function buildNewSop(app: App, plan: NewSopPlan): Promise<boolean> {
  const { capture, places, openSop } = app.stores;
  const sessionBefore = capture.get().sessionId;
  const isOwn = () => capture.get().sessionId === sessionBefore;
  function isHere() {
    const { screen, aiProcess } = places.get();
    return isOwn() && screen === 'sop' && openSop.get().activeId === null && (plan.endsDraft || !aiProcess);
  }
  const sop = await runBuild(app, { ...plan, opens: ({ held }) => !held && isHere() });
  if (!sop) return false;

  const [isOwnSession, isStillHere] = [isOwn(), isHere()];
  const { aiProcess } = places.get();
  if (plan.endsDraft) {
    releasePreviews(capture.get().setAside ?? { items: [] });
    capture.setDraftAside(sop.failedNotes?.length ? draftOfNotes(sop.failedNotes) : null);
    if (aiProcess?.mode === 'new') closeDraft(app);
  }
  if (isStillHere) places.showScreen('library');
  if (isOwnSession) await stopCaptureSession(app);
  app.toast(newSopToast(sop, plan), sop.failedParts ? ERROR_TOAST_MS : undefined);
  await Promise.all([isStillHere && showNewSop(app, sop, plan), refreshLibrary(app)]);
  return true;
}

export async function submitCaptureSession(app: App): Promise<void> {
  const description = 'Submit this session for processing? Ostrel will analyze your captures and generate the SOP.';
  if ((await app.ask({ title: 'Submit Session', description, confirmLabel: 'Submit' })) !== 'confirm') return;
  await buildNewSop(app, {
    send: (blurAnyway) => app.bridge.captureSubmit({ ...app.profile(), blurAnyway }),
    sendsCapture: true,
    crashed: PROCESSING_FAILED,
    showsCards: true,
    told: ({ folder }) => (folder ? `SOP saved to ${folder}` : 'SOP generated successfully'),
  });
}

/** Empty when all the material went in. */
function partsLeftOut({ failedParts, failedBecause, failedNotes = [] }: NewSop): string {
  if (!failedParts) return '';
  const why = [failedBecause, failedNotes.length > 0 && 'What you typed waits under New SOP.']
    .filter(Boolean)
    .join(' ');
  return `${counted(failedParts, 'item')} could not be added${why && `. ${why}`}`;
}

/** A "new" draft, with the AI. */
export function submitNewDraft(app: App): Promise<boolean> {
  return buildNewSop(app, {
    sendsCapture: true,
    async send(blurAnyway) {
      const draft = app.stores.places.get().aiProcess;
      const { sources = [], frameOrder = [] } = draft ? await draftSources(draft) : {};
      if (sources.length === 0) return failure('Add a screenshot, upload, or note first');
      const ordered = await resendFrameOrder(app, frameOrder);
      return ordered.ok
        ? app.bridge.captureBuildMixed({ ...app.profile(), blurAnyway, sources: sources.map(({ source }) => source) })
        : ordered;
    },
    crashed: PROCESSING_FAILED,
    showsCards: true,
    endsDraft: true,
    told: () => 'SOP generated',
  });
}

export const NO_MANUAL_UPLOADS = "Manual isn't available for uploaded files.";

/** A "new" draft, without the AI. */
export function buildNewDraftManually(app: App): Promise<boolean> {
  return buildNewSop(app, {
    sendsCapture: true,
    async send(blurAnyway) {
      const draft = app.stores.places.get().aiProcess;
      if (draft?.items.some(({ kind }) => kind === 'upload')) return failure(NO_MANUAL_UPLOADS);
      const sequence = draft ? manualSequence(draft) : [];
      if (sequence.length === 0) return failure('Add a screenshot or note first');
      return app.bridge.captureBuildManual({ ...app.profile(), blurAnyway, sequence });
    },
    crashed: 'Could not build the SOP',
    showsCards: false,
    endsDraft: true,
    needsWriting: true,
    told: () => 'SOP created',
  });
}
