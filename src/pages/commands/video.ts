// Starting, steering and following the one video import. What a request changes arrives with the next snapshot.

import { counted } from '../../shared/counted.ts';
import type { Reply } from '../../shared/reply.ts';
import type { ImportJob } from '../../shared/video-import.ts';
import { addedSentence, isVideoBusy, sopsOf, videoJobNotice } from '../rules/video/phases.ts';
import type { StartForm } from '../state/video.ts';
import { answerOf } from './answer-of.ts';
import type { App } from './app.ts';
import { goToPlace } from './leave.ts';
import { openArrivalsFor, reloadReview } from './review/hall.ts';

const NOTICE_MS = 6000;
const NO_RECORDING =
  'Only a screen recording can be dropped here. For pictures and documents, press SOP under New, then Upload.';

export const openVideoScreen = (app: App): Promise<boolean> => goToPlace(app, 'video');

/**
 * Leaves the screen alone when another place is showing, so a late answer or snapshot can't close
 * what the user has gone to since.
 */
export function closeVideoScreen({ stores: { places } }: App): void {
  if (places.get().place === 'video') places.showPlace(null);
}

/** Whether it was done. */
async function tellIfRefused(app: App, request: Promise<Reply>, fallback: string): Promise<boolean> {
  const reply = await answerOf(request, fallback);
  if (!reply.ok) app.toast(reply.error, NOTICE_MS);
  return reply.ok;
}

export async function newVideoFromLibrary(app: App): Promise<void> {
  // There is one import at a time, so a busy one is shown instead of the choice of a source.
  if (isVideoBusy(app.stores.video.get().job)) await openVideoScreen(app);
  else app.stores.video.setChoosingSource(true);
}

/** Without a file the main process asks for one. */
export async function startVideoImport(app: App, file?: File): Promise<void> {
  const { video } = app.stores;
  video.setChoosingSource(false);
  // Refuses by the type the browser reports, so `image/png` stops here. A file whose type the
  // browser can't tell goes on, and the main process answers for it.
  if (file && /^(image|text|application)\//.test(file.type)) return app.toast(NO_RECORDING, NOTICE_MS);
  if (!isVideoBusy(video.get().job)) {
    // A call that rejects becomes null and ends in the general message below, like a refusal
    // without words.
    const reply = await (file ? app.bridge.videoImportDropped(file) : app.bridge.videoImportPick()).catch(() => null);
    // Comes before the test of `ok`, so that closing the picker is not reported as a failure.
    // Nothing is said, and the user stays where they are.
    if (reply && 'cancelled' in reply) return;
    if (!reply?.ok) return app.toast(reply?.error || 'That video could not be imported.', NOTICE_MS);
  } else if (file) {
    // The dropped file is not taken, but the screen still opens below, on the import that is in
    // the way.
    app.toast('One recording at a time: finish this import, or put it away.', NOTICE_MS);
  }
  await openVideoScreen(app);
}

export function goWithVideo(app: App, { hint, check, removeFaces }: StartForm): Promise<boolean> {
  // The third argument is the reverse of the form's field: ticking `removeFaces` sends false.
  const request = app.bridge.videoImportGo(hint.trim(), check ? 'manual' : 'off', !removeFaces, app.profile());
  return tellIfRefused(app, request, 'The import could not start.');
}

export const retryVideo = (app: App): Promise<boolean> =>
  tellIfRefused(app, app.bridge.videoImportRetry(), 'The import could not be tried again.');

export const writeMoreOfVideo = (app: App, indices: number[]): Promise<boolean> =>
  tellIfRefused(app, app.bridge.videoImportMore(indices), 'Those could not be written.');

export const chooseInVideo = (app: App, indices: number[]): Promise<boolean> =>
  tellIfRefused(app, app.bridge.videoImportChoose(indices), 'Those could not be written.');

export const leaveRestOfVideo = (app: App): Promise<boolean> =>
  tellIfRefused(app, app.bridge.videoImportDismissRest(), 'That could not be done.');

export const cancelVideo = (app: App): Promise<boolean> =>
  tellIfRefused(app, app.bridge.videoImportCancel(), 'The import could not be cancelled.');

/** Blurs are the user's own work, and there is no way back to them. */
export async function cancelVideoReview(app: App, blurs: number): Promise<void> {
  const description = `${counted(blurs, 'blur')} and all that was read of the recording will be lost. Your video is not touched.`;
  const labels = { confirmLabel: 'Cancel import', cancelLabel: 'Go on checking' };
  const question = { title: 'Cancel this import?', description, ...labels, danger: true };
  // With no blurs the question is skipped. Otherwise, any answer but `confirm` leaves the import
  // as it is.
  if (blurs === 0 || (await app.ask(question)) === 'confirm') await cancelVideo(app);
}

export async function putVideoAway(app: App, job: ImportJob): Promise<void> {
  const description =
    sopsOf(job).length > 0
      ? `What was read and checked for it is let go. Your video is not touched. ${addedSentence(job)}`
      : 'What was read and checked for it is let go. Your video is not touched, and nothing was added to your library.';
  if ((await app.ask({ title: 'Put this import away?', description, confirmLabel: 'Put away' })) !== 'confirm') return;
  // The screen closes only once the main process has agreed. After a refusal the job stays unseen
  // and on view, so the user can try again.
  if (!(await tellIfRefused(app, app.bridge.videoImportRetryDismiss(), 'The import could not be put away.'))) return;
  app.stores.video.markSeen();
  closeVideoScreen(app);
}

export async function reviewVideo(app: App, job: ImportJob): Promise<void> {
  app.stores.video.markSeen();
  // Opens at the first SOP the job has made. Without one the id is undefined.
  await openArrivalsFor(app, sopsOf(job)[0]?.id);
}

function importGone(app: App): void {
  app.stores.video.clear();
  closeVideoScreen(app);
}

function jobChanged(app: App, job: ImportJob): void {
  const { video, places, reader } = app.stores;
  // Must be read before `setJob` below: the notice and the test for a finished run both compare
  // the old job with the new.
  const before = video.get().job;
  const notice = videoJobNotice(before, job);
  // The video place can be chosen while an SOP lies open in the reader. The user is then not
  // watching, and gets the toast.
  const isWatched = places.get().place === 'video' && reader.get().nav.entries.length === 0;
  video.setJob(job);
  if (notice && !isWatched) app.toast(notice, NOTICE_MS);
  if (job.state === 'cancelled') closeVideoScreen(app);
  // True only for the snapshot in which the run ends, since the next one finds a job that is no
  // longer running. The review is therefore not reloaded again for each later snapshot.
  if (before?.state === 'running' && job.state !== 'running' && sopsOf(job).length > 0) void reloadReview(app);
}

export function followVideoImport(app: App): void {
  const { video } = app.stores;
  // Listening starts before the status is asked for, so no change can fall between the two. The
  // status goes straight to `setJob`, not through `jobChanged`, so an import that was already
  // there raises no toast.
  app.bridge.onVideoImportProgress((job) => (job.state === 'idle' ? importGone(app) : jobChanged(app, job)));
  app.bridge.onVideoImportLive(video.applyLiveEvent);
  void answerOf(app.bridge.videoImportStatus(), 'The video import could not be followed.').then((reply) => {
    // A snapshot that came meanwhile is newer.
    if (reply.ok && reply.job.state !== 'idle' && !video.get().job) video.setJob(reply.job);
  });
}
