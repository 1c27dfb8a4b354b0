// Builds a piece of SOP, with its pictures in a working folder, from the session or from uploaded pictures.
// A builder changes nothing in the session, and after a failure it leaves no folder.

import { rm } from 'node:fs/promises';
import { maskBlurPhrases } from '../../../shared/blur-phrases.ts';
import { savedBlurs, textsOf } from '../../../shared/blurs.ts';
import type { CaptureFrame, CaptureState } from '../../../shared/capture.ts';
import type { SequenceItem, UploadedFile } from '../../../shared/content-sources.ts';
import { type Failure, failure } from '../../../shared/reply.ts';
import { unlessCancelled } from '../../kit/cancelled.ts';
import type { KnownFacts } from '../../shell/ai/model-sop.ts';
import type { DraftDocument, ManualItem, VisionProcessor } from '../../vision/processor.ts';
import { buildSubmitFrames, type SubmitFrame, type SubmitSetting } from '../../vision/submit-frames.ts';
import type { SessionStore } from '../session/session-store.ts';
import { type BlurTicket, CaptureHeld, type SendGate } from './send-gate.ts';

export interface BuildContext extends Omit<KnownFacts, 'createdAt'> {
  /** Of a request that uses the session. Without one the frames are read and nothing is noted as used. */
  blurTicket?: BlurTicket;
  /** The user calls the build off. Nothing is written to the library after that. */
  signal?: AbortSignal;
}

export interface CaptureFragment {
  ok: true;
  document: DraftDocument;
  /** Holds the pictures. The caller removes it once they are in a package, or given up. */
  wd?: string;
  /** Of a capture: for each step its place in `frameKeyOrder`, or null. */
  stepFrameIdx?: (number | null)[];
  /** Of a capture: the `image_path` of each frame that was sent. */
  frameKeyOrder?: string[];
}

export interface FragmentDeps {
  store: Pick<SessionStore, 'read'>;
  gate: SendGate;
  vision: VisionProcessor;
  submitSetting(): SubmitSetting;
  makeNewWorkingDir(): Promise<string>;
}

/** What a builder says when it has no material, by where the steps were to go. */
const NOTHING = Object.freeze({
  new: { frames: 'No frames to submit', items: 'Nothing to build — add a screenshot or note first' },
  add: { frames: 'No frames to add', items: 'Nothing to add — add a screenshot or note first' },
});
type Aim = keyof typeof NOTHING;

export type Fragments = ReturnType<typeof createFragments>;

/** What stays behind is cleared at the next start. */
export async function removeWorkingDir(wd: string | undefined): Promise<void> {
  if (wd) await rm(wd, { recursive: true, force: true }).catch(() => {});
}

function orderUploadedImages(files: readonly UploadedFile[], ordered: boolean): UploadedFile[] {
  return ordered ? [...files] : files.toSorted((a, b) => a.filename.localeCompare(b.filename));
}

/** A window's title goes to the model as text, and must not tell what a cover hides. */
function withoutBlurredTitles({ frames, blurs }: CaptureState): CaptureFrame[] {
  const hidden = savedBlurs(blurs).blurs.flatMap((blur) => (blur.on ? textsOf(blur) : []));
  const masked = (text?: string) => text && maskBlurPhrases(text, hidden).masked;
  return frames.map((frame) => ({
    ...frame,
    app_name: masked(frame.app_name),
    window_title: frame.blurred_image_path ? undefined : masked(frame.window_title),
  }));
}

export function createFragments({ store, gate, vision, submitSetting, makeNewWorkingDir }: FragmentDeps) {
  async function inWorkingDir(
    build: (outputDir: string) => Promise<Omit<CaptureFragment, 'ok'>>,
  ): Promise<CaptureFragment> {
    const wd = await makeNewWorkingDir();
    try {
      return { ok: true, ...(await build(wd)), wd };
    } catch (error) {
      await removeWorkingDir(wd);
      throw error;
    }
  }

  /** The frames whose pictures are there, by their keys and in order. Throws `CaptureHeld`. */
  async function captureToSend({
    blurTicket: given,
    signal,
  }: BuildContext): Promise<{ count: number; byKey: Map<string, SubmitFrame> }> {
    const issued = given ? { ticket: given } : gate.submitTicket({ anyway: false });
    if ('held' in issued) throw new CaptureHeld(issued.held);
    await unlessCancelled(signal, gate.settleTicket(issued.ticket));
    const held = gate.ticketHeld(issued.ticket);
    if (held) throw new CaptureHeld(held);

    const frames = withoutBlurredTitles(store.read());
    const submitted = await buildSubmitFrames(frames, submitSetting());
    const byKey = new Map(submitted.map((frame) => [frames[frame.index - 1]?.image_path ?? '', frame]));
    return { count: frames.length, byKey };
  }

  async function buildCaptureFragment(context: BuildContext, aim: Aim = 'add'): Promise<CaptureFragment | Failure> {
    const { count, byKey } = await captureToSend(context);
    if (count === 0) return failure(NOTHING[aim].frames);
    if (byKey.size === 0) return failure('No frame files found on disk');
    const frames = [...byKey.values()];
    const fragment = await inWorkingDir((outputDir) => vision.processSession({ ...context, outputDir, frames }));
    // Only now: a build of several sources may go on without this one, and must then leave its frames alone.
    for (const key of byKey.keys()) context.blurTicket?.used.add(key);
    return { ...fragment, frameKeyOrder: [...byKey.keys()] };
  }

  /** Without a sequence, every frame in the session's order. */
  async function buildManualFragment(
    sequence: SequenceItem[],
    context: BuildContext,
    aim: Aim = 'add',
  ): Promise<CaptureFragment | Failure> {
    const { byKey } = await captureToSend(context);
    const wanted =
      sequence.length > 0 ? sequence : [...byKey.keys()].map((key): SequenceItem => ({ kind: 'frame', key }));
    const items = wanted.flatMap((item): ManualItem[] => {
      if (item.kind === 'note') return [{ type: 'note', text: item.text }];
      const frame = byKey.get(item.key);
      return frame ? [{ type: 'frame', frame }] : [];
    });
    if (items.length === 0) return failure(NOTHING[aim].items);
    const fragment = await inWorkingDir(async (outputDir) => ({
      document: await vision.assembleManualSession({ ...context, outputDir, items }),
    }));
    for (const item of wanted) if (item.kind === 'frame' && byKey.has(item.key)) context.blurTicket?.used.add(item.key);
    return fragment;
  }

  async function buildImagesFragment(
    files: UploadedFile[],
    context: BuildContext,
    ordered: boolean,
  ): Promise<CaptureFragment | Failure> {
    if (files.length === 0) return failure('No images supplied');
    const frames = orderUploadedImages(files, ordered).map(
      ({ buffer, filename, note }, at): SubmitFrame => ({
        index: at + 1,
        png_bytes: buffer,
        name: filename,
        annotation: note,
      }),
    );
    return inWorkingDir(async (outputDir) => {
      const { document } = await vision.processSession({ ...context, outputDir, frames });
      return { document };
    });
  }

  return { buildCaptureFragment, buildManualFragment, buildImagesFragment };
}
