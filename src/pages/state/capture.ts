// The capture session as the page knows it, and whether a build is running. The main process's file is the truth.

import type { CaptureFrameEvent, CaptureMode, FrameView } from '../../shared/capture.ts';
import { createQueue } from '../../shared/queue.ts';
import type { AiProcessDraft } from '../rules/capture/draft.ts';
import { frameKey } from '../rules/capture/staged-order.ts';
import { createStore } from './store.ts';

export interface CaptureState {
  /** "file" while text or files are being handed in instead of screenshots. */
  captureMode: 'screenshot' | 'file';
  captureType: CaptureMode;
  sessionActive: boolean;
  /** Of the session that runs, or ran last. */
  sessionId: string;
  frames: FrameView[];
  /** A frame's `image_path` → the draft's `insertIdx` when the frame arrived. */
  frameAnchors: Record<string, number>;
  processing: boolean;
  /** What the text capture holds. It outlasts the panel. */
  textValue: string;
  textFiles: readonly File[];
  /** A draft that the user left while it was being built. New SOP brings back what of it was not built. */
  setAside: AiProcessDraft | null;
  /** What was typed, as it stands in the session's file; null until it has come back from there. */
  keptTyped: string | null;
  /** Grows when the material is somebody else's from now on: what was built of the old is not theirs to see. */
  materialNo: number;
}

export type CaptureStore = ReturnType<typeof createCaptureStore>;

export function createCaptureStore() {
  const { set, ...store } = createStore<CaptureState>({
    captureMode: 'screenshot',
    captureType: 'window',
    sessionActive: false,
    sessionId: '',
    frames: [],
    frameAnchors: {},
    processing: false,
    textValue: '',
    textFiles: [],
    setAside: null,
    keptTyped: null,
    materialNo: 0,
  });

  return {
    ...store,
    setCaptureMode: (captureMode: CaptureState['captureMode']) => set({ captureMode }),
    setCaptureType: (captureType: CaptureMode) => set({ captureType }),
    setProcessing: (processing: boolean) => set({ processing }),
    setTextValue: (textValue: string) => set({ textValue }),
    setTextFiles: (textFiles: readonly File[]) => set({ textFiles }),
    forgetAnchors: () => set({ frameAnchors: {} }),
    setDraftAside: (setAside: AiProcessDraft | null) => set({ setAside }),
    /** Somebody may have begun to write before it came. */
    typedCameBack(text: string, setAside: AiProcessDraft | null) {
      const now = store.get();
      set({ textValue: [text, now.textValue].filter(Boolean).join('\n'), setAside: now.setAside ?? setAside });
    },
    typedKept: (keptTyped: string) => set({ keptTyped }),
    /** What was typed stays in the session's file. */
    forgetMaterial: () =>
      set({
        textValue: '',
        textFiles: [],
        setAside: null,
        keptTyped: null,
        materialNo: store.get().materialNo + 1,
      }),

    sessionRuns(sessionId: string, captureType: CaptureMode, frames: FrameView[] = []) {
      const isSame = sessionId === store.get().sessionId;
      set({
        sessionActive: true,
        captureMode: 'screenshot',
        sessionId,
        captureType,
        frames,
        ...(!isSame && { frameAnchors: {} }),
      });
    },
    sessionStopped: () => set({ sessionActive: false }),
    /** The page lets go of the session; what the main process keeps of it is its own affair. */
    forgetSession: () => set({ sessionActive: false, captureMode: 'screenshot', frames: [], frameAnchors: {} }),

    /** The status is asked for again and again, and mostly says the same. */
    setFrames(frames: FrameView[]) {
      if (JSON.stringify(frames) !== JSON.stringify(store.get().frames)) set({ frames });
    },
    changeFrame(key: string, fields: Partial<FrameView>) {
      set({ frames: store.get().frames.map((frame) => (frameKey(frame) === key ? { ...frame, ...fields } : frame)) });
    },
    /** The status may have brought it already. */
    frameArrived({ frame_count, app_name, ...arrived }: CaptureFrameEvent, anchor: number | null) {
      const { frames, frameAnchors } = store.get();
      const at = frames.findIndex((frame) => frame.image_path === arrived.image_path);
      const frame = { blurred_image_path: null, blur_strokes: [], annotation: '', ...frames[at], ...arrived };
      if (at >= 0) return set({ frames: frames.with(at, frame) });
      set({
        frames: [...frames, frame],
        ...(anchor !== null && { frameAnchors: { ...frameAnchors, [frame.image_path]: anchor } }),
      });
    },

    /** Commands name frames by their number, which the one before may change: so they run one after another. */
    inTurn: createQueue(),
  };
}
