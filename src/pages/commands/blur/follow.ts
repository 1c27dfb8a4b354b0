// Keeps one blur session on the capture's screenshots and one on the pictures of the SOP in the editor. That edit
// lasts under Capture Mode, so its session serves there too.

import type { BlurPhoto } from '../../../shared/requests/step-blur.ts';
import { hasAppliedBlurs, isReadingBlurs } from '../../rules/blur/view.ts';
import { versionEditRight } from '../../rules/rights.ts';
import { stepPictureSource } from '../../sheet/picture.ts';
import { type EditorStep, pictureOf } from '../../state/open-sop/steps.ts';
import { watchStore } from '../../state/store.ts';
import type { App } from '../app.ts';
import { refreshFrames } from '../capture/frames.ts';
import { applyAndTell } from './panel.ts';

const RESTORED = 'Your last blurs are back. They had not been written into this SOP when Ostrel ended.';
const NOTICE_MS = 12_000;

/** Runs at every key, so it compares and builds nothing. */
export function haveSamePictures(a: readonly EditorStep[], b: readonly EditorStep[]): boolean {
  // An untouched step object passes on identity alone. A changed one still counts as the same
  // while its id and picture match, so typing in a step's text makes no difference here. Steps are
  // compared by position: [a, b] against [b, a] is false, and so is any difference in length.
  const isSame = (step: EditorStep, other?: EditorStep) =>
    step === other || (step.id === other?.id && pictureOf(step) === pictureOf(other));
  return a === b || (a.length === b.length && a.every((step, at) => isSame(step, b[at])));
}

/**
 * A step without a picture source is left out, so the list can be shorter than the steps. With no
 * open document it is empty.
 */
function photosOf({ stores }: App): BlurPhoto[] {
  const { activeDoc, pictureStamp } = stores.openSop.get();
  return (activeDoc?.steps ?? []).flatMap((step) => {
    const src = stepPictureSource(step, pictureStamp);
    return src ? [{ key: step.id, src, turns: step.turns }] : [];
  });
}

async function openBlurs(app: App, id: string): Promise<void> {
  const restored = await app.stores.blurs.sop.open(photosOf(app), id);
  if (restored > 0) app.toast(RESTORED, NOTICE_MS);
}

function followOpenSop(app: App): void {
  const { openSop, blurs, library, versions } = app.stores;
  let before = openSop.get();
  openSop.subscribe(() => {
    const [was, now] = [before, openSop.get()];
    // Moved on before any of the returns below, so each call compares with the state of the call
    // just before it, even when that one did nothing.
    before = now;
    // A new openNo means another opening, possibly of the same SOP, so the session is opened or
    // closed outright instead of being given new photos.
    if (now.openNo !== was.openNo) {
      const mayEdit = now.activeDoc && !now.isViewOnly && versionEditRight(library.get().rights, now.activeDoc);
      blurs.forgetRows(false);
      return mayEdit ? void openBlurs(app, now.activeId ?? '') : blurs.sop.close();
    }
    // To open them all again would only keep whoever leaves waiting.
    if (now.isClosing && blurs.isWriting()) return;
    const isSame = haveSamePictures(was.activeDoc?.steps ?? [], now.activeDoc?.steps ?? []);
    // Picture changes that came during closing may have been skipped above, and `before` has moved
    // past them. When the closing is called off, the photos are therefore set again even if
    // nothing differs now.
    const staysOpen = was.isClosing && !now.isClosing;
    // The stamp goes into the picture sources, so a new one calls for new photos though the steps
    // are the same.
    const isOther = now.activeId !== was.activeId || now.pictureStamp !== was.pictureStamp;
    if (!isSame || staysOpen || isOther) blurs.sop.setPhotos(photosOf(app), now.activeId ?? undefined);
  });

  let rowCount = 0;
  function tell(): void {
    const { view, coming } = blurs.sop.get();
    const isShown = hasAppliedBlurs(view) || isReadingBlurs(view) || blurs.get().masks.size > 0;
    // What is on its way already covers on the screen: a window that closes now must wait for it.
    openSop.setUnwrittenBlurs(isShown || coming.length > 0);
    // The tab comes forward only when rows are added: from 2 to 3 shows it, from 3 to 2 just
    // lowers the count.
    if ((view?.rows.length ?? 0) > rowCount) versions.showRailTab('blurs');
    rowCount = view?.rows.length ?? 0;
  }
  blurs.sop.subscribe(tell);
  blurs.subscribe(tell);
}

function sendQueued(app: App): void {
  const { blurs } = app.stores;
  const { queued } = blurs.get();
  if (queued.length === 0 || !blurs.capture.get().view) return;
  // Emptied before sending, since this runs at every change of the capture's session and a change
  // made by the first text would otherwise send the queue again.
  blurs.setQueued([]);
  for (const text of queued) void applyAndTell(app, blurs.capture, { op: 'text', text });
}

function followCaptureSession(app: App): void {
  const { capture, blurs, places } = app.stores;
  // The session outlives the capture while frames remain: ended with 3 frames left it still gives
  // its id, and with none left it gives null, which closes the blurs.
  watchStore(
    capture,
    ({ sessionActive, sessionId, frames }) => (sessionActive || frames.length > 0 ? sessionId : null),
    (sessionId) => {
      blurs.forgetRows(true);
      if (sessionId === null) blurs.capture.close();
      else void blurs.capture.open(null);
    },
  );
  // Joined into one string, which compares by value, where a fresh array would differ every time.
  watchStore(
    capture,
    ({ frames }) => frames.map((frame) => frame.image_path).join('|'),
    () => blurs.capture.setPhotos(null),
  );
  watchStore(
    blurs.capture,
    ({ view }) => view?.baked,
    (baked) => baked && void refreshFrames(app),
  );
  blurs.capture.subscribe(() => sendQueued(app));
  // Texts still queued when the process ends are dropped, so they don't reach a later capture.
  watchStore(
    places,
    ({ aiProcess }) => aiProcess === null,
    (hasEnded) => hasEnded && blurs.setQueued([]),
  );
}

export function followBlurs(app: App): void {
  followOpenSop(app);
  followCaptureSession(app);
}
