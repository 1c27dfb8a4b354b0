// What the user does to single screenshots. Each is named by its `image_path`, which unlike its number never changes.

import type { FrameView } from '../../../shared/capture.ts';
import type { CropHint } from '../../../shared/manifest.ts';
import { failure, type Reply } from '../../../shared/reply.ts';
import { frameKey, reorderMoves } from '../../rules/capture/staged-order.ts';
import type { App } from '../app.ts';

const NOT_REORDERED = 'Failed to reorder capture';

/** Whatever changes the frames calls this, so that a status from before the change is dropped. */
export const outdateStatus = (app: App) => app.latest('capture-status');

export async function refreshFrames(app: App): Promise<void> {
  const isLatest = outdateStatus(app);
  const status = await app.bridge.captureStatus().catch(() => null);
  if (status?.ok && isLatest()) app.stores.capture.setFrames(status.frames);
}

function changeFrame(
  app: App,
  key: string,
  failed: string,
  send: (index: number, count: number) => Promise<Reply> | null,
  written: Partial<FrameView> = {},
): Promise<boolean> {
  const { capture } = app.stores;
  return capture.inTurn(async () => {
    const { frames } = capture.get();
    const frame = frames.find((known) => frameKey(known) === key);
    const sent = frame && send(frame.index, frames.length);
    if (!sent) return false;
    outdateStatus(app);
    const reply = await sent.catch(() => null);
    // The status that says so may still be on its way.
    if (reply?.ok) capture.changeFrame(key, written);
    else app.toast(failed);
    await refreshFrames(app);
    return reply?.ok === true;
  });
}

export const deleteCaptureFrame = (app: App, key: string) =>
  changeFrame(app, key, 'Failed to delete capture', (index) => app.bridge.captureFrameDelete(index));

/** One place up (-1) or down (1). */
export const reorderCaptureFrame = (app: App, key: string, by: -1 | 1) =>
  changeFrame(app, key, NOT_REORDERED, (index, count) =>
    index + by < 1 || index + by > count ? null : app.bridge.captureFrameReorder(index, index + by),
  );

export const annotateCaptureFrame = (app: App, key: string, text: string) =>
  changeFrame(app, key, 'Failed to save note', (index) => app.bridge.captureFrameAnnotate(index, text), {
    annotation: text,
  });

export const setCaptureFraming = (app: App, key: string, hint: CropHint) =>
  changeFrame(app, key, 'Could not save the framing', (index) => app.bridge.captureFrameSetCrop(index, hint));

/** Brings the session's frames into a draft's order. After a failure nothing may be built. */
export function resendFrameOrder(app: App, keys: readonly string[]): Promise<Reply> {
  return app.stores.capture.inTurn(async () => {
    if (keys.length < 2) return { ok: true };
    const status = await app.bridge.captureStatus();
    if (!status.ok) return failure(NOT_REORDERED);
    let reply: Reply = { ok: true };
    for (const [from, to] of reorderMoves(status.frames.map(frameKey), keys)) {
      if (reply.ok) reply = await app.bridge.captureFrameReorder(from, to);
    }
    await refreshFrames(app);
    return reply;
  });
}
