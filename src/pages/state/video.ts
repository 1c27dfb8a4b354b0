// The page's copy of the one video import, and what has been seen and heard of it. The page only follows.

import type { TimeRange } from '../../shared/recording.ts';
import type { ImportJob, LivePreview, VideoLiveEvent } from '../../shared/video-import.ts';
import type { DrawnBox } from './privacy-review/edits.ts';
import { createStore } from './store.ts';

const KEPT = Object.freeze({ lines: 200, shots: 120 });

export interface StartForm {
  hint: string;
  check: boolean;
  removeFaces: boolean;
}

export interface VideoState {
  job: ImportJob | null;
  /** As the user has filled it in. It outlasts the screen: whoever wants to check what is sent must not find that off. */
  form: StartForm;
  /** The user knows how it ended. */
  isSeen: boolean;
  choosingSource: boolean;
  /** In time order. */
  heard: { t: number; text: string }[];
  /** In the order in which they came. */
  shots: { t: number; src: string }[];
}

export interface PreviewState {
  frame: LivePreview | null;
  /** By slice: what has been read. */
  reads: Record<number, TimeRange>;
}

const NEW_FORM: StartForm = Object.freeze({ hint: '', check: false, removeFaces: true });
const NOTHING: VideoState = { job: null, form: NEW_FORM, isSeen: false, choosingSource: false, heard: [], shots: [] };
const NO_PREVIEW: PreviewState = { frame: null, reads: {} };

export type VideoStore = ReturnType<typeof createVideoStore>;

export function createVideoStore() {
  const { set, ...store } = createStore(NOTHING);
  // A store of its own: previews come four times a second, and only the canvas follows them.
  const { set: setPreview, ...preview } = createStore(NO_PREVIEW);

  let drawnAside: { importId: string; boxes: DrawnBox[] } | null = null;

  function showPreview(frame: LivePreview): void {
    const { t, slice, w, h, rgba } = frame;
    if (!(w > 0 && h > 0) || rgba.length !== w * h * 4) return;
    const { reads } = preview.get();
    const { start = t, end = t } = reads[slice] ?? {};
    setPreview({ frame, reads: { ...reads, [slice]: { start: Math.min(start, t), end: Math.max(end, t) } } });
  }

  function applyLiveEvent(event: VideoLiveEvent): void {
    const { heard, shots } = store.get();
    if (event.kind === 'preview') showPreview(event);
    if (event.kind === 'heard') {
      const lines = event.lines.map(({ t, text }) => ({ t, text: text.trim() })).filter(({ text }) => text);
      if (lines.length > 0) set({ heard: [...heard, ...lines].sort((a, b) => a.t - b.t).slice(-KEPT.lines) });
    }
    if (event.kind === 'frame') {
      // A second try sends the same screens again.
      const others = shots.filter(({ t }) => t !== event.t);
      set({ shots: [...others, { t: event.t, src: `data:image/jpeg;base64,${event.thumb}` }].slice(-KEPT.shots) });
    }
  }

  return {
    ...store,
    preview,
    applyLiveEvent,
    setJob(job: ImportJob): void {
      const before = store.get().job;
      const isAnother = before !== null && before.id !== job.id;
      if (isAnother) setPreview(NO_PREVIEW);
      set({
        job,
        ...(job.state === 'running' && { isSeen: false }),
        ...(isAnother && { form: NEW_FORM, heard: [], shots: [] }),
      });
    },
    clear(): void {
      drawnAside = null;
      set(NOTHING);
      setPreview(NO_PREVIEW);
    },
    /** What was drawn in the privacy review and not taken yet, from one visit of its screen to the next. */
    keepDrawn(importId: string, boxes: DrawnBox[]): void {
      drawnAside = { importId, boxes };
    },
    takeDrawn(importId: string): DrawnBox[] {
      const boxes = drawnAside?.importId === importId ? drawnAside.boxes : [];
      drawnAside = null;
      return boxes;
    },
    fillIn: (form: StartForm) => set({ form }),
    markSeen: () => set({ isSeen: true }),
    setChoosingSource: (choosingSource: boolean) => set({ choosingSource }),
  };
}
