// How the fake main process keeps a capture session.

import type { CapturePurpose, FrameView, RestoreOffer, TypedTexts } from '../../../src/shared/capture.ts';
import { DEFAULT_SHORTCUTS } from '../../../src/shared/preferences.ts';
import { failure } from '../../../src/shared/reply.ts';
import type { Events } from '../../../src/shared/requests/declared.ts';
import type { Handlers } from './fake-main.ts';

/**
 * Keeps one session object that the handlers and the returned `start`, `resume` and `shoot` all
 * change, so a test reading `session` sees what the page has caused. Starting, stopping and
 * shooting report through the `emit` that is passed in. A frame's `index` is one-based and matches
 * its place in `frames`; deleting, reordering and editing go through `setFrames`, which restores
 * that rule.
 */
export interface FakeSession {
  active: boolean;
  session_id: string;
  purpose: CapturePurpose;
  frames: FrameView[];
  recoverable: RestoreOffer | null;
  typed: TypedTexts;
}

type Emit = <Name extends 'capture-frame' | 'session-started' | 'session-stopped'>(
  event: Name,
  payload: Events[Name],
) => void;

export function fakeCapture(emit: Emit) {
  const typed = { text: '', staged: [], files: [] };
  const session: FakeSession = { active: false, session_id: '', purpose: 'new', frames: [], recoverable: null, typed };
  // Neither counter goes back to zero, so session ids and picture paths stay distinct after a new
  // start or a discard.
  let [started, taken] = [0, 0];

  function setFrames(frames: FrameView[]) {
    // Numbers the frames afresh from 1: after the second of three is deleted, the old third gets
    // index 2.
    session.frames = frames.map((frame, at) => ({ ...frame, index: at + 1 }));
    return { ok: true, frame_count: frames.length } as const;
  }
  // An index that no frame has changes nothing, and the reply is still ok.
  const change = (index: number, fields: Partial<FrameView>) =>
    setFrames(session.frames.map((frame) => (frame.index === index ? { ...frame, ...fields } : frame)));

  /** As the global shortcut does. */
  function start(purpose: CapturePurpose = 'new') {
    // Empties the frames but leaves `recoverable` and `typed` as they were.
    Object.assign(session, { active: true, session_id: `session-${++started}`, purpose, frames: [] });
    emit('session-started', { session_id: session.session_id, mode: 'window' });
    return { ok: true, session_id: session.session_id } as const;
  }

  /** As the global shortcut does when screenshots wait. */
  function resume() {
    session.active = true;
    emit('session-started', { session_id: session.session_id, mode: 'window' });
  }

  function stop() {
    session.active = false;
    emit('session-stopped', {});
    return { ok: true } as const;
  }

  /** Its `image_path` is "shot-1.png", "shot-2.png" and so on. */
  function shoot() {
    // The index counts the frames present, the path counts every shot taken: after two shots and
    // one deletion, the next is index 2 with "shot-3.png".
    const index = session.frames.length + 1;
    const known = { index, image_path: `shot-${++taken}.png`, preview_path: null, captured_at: '', crop_hint: null };
    const frame = { ...known, capture_mode: 'window' } as const;
    session.frames.push({ ...frame, annotation: '', blurred_image_path: null, blur_strokes: [] });
    const event = { ...frame, frame_count: index, app_name: '' };
    emit('capture-frame', event);
    return event;
  }

  // Positions from the page are one-based, hence the `- 1`. Reordering takes the frame out before
  // inserting it: moving 1 to 3 in A, B, C gives B, C, A.
  const handlers: Handlers = {
    'start-session': (_mode, options) => start(options?.purpose),
    'stop-session': stop,
    'take-screenshot': () => (session.active ? shoot() : failure('no_active_session')),
    'get-shortcuts': () => ({ ok: true, ...DEFAULT_SHORTCUTS }),
    'set-capture-mode': (mode) => ({ ok: true, mode }),
    'set-ui-capture-mode': (uiMode) => ({ ok: true, uiMode }),
    'capture-status': () => ({
      ok: true,
      ...session,
      mode: 'window',
      started_at: '',
      frame_count: session.frames.length,
    }),
    'capture-resume': () => {
      // Unlike `resume`, this emits no event; the caller learns of it from the reply.
      session.active = true;
      return { ok: true, resumed: true, frame_count: session.frames.length };
    },
    'capture-discard': () => {
      // Empties the array in place and counts what was in it.
      const framesCleared = session.frames.splice(0).length;
      // The offer goes only when there were no frames to clear, so with frames present it takes a
      // second discard.
      if (framesCleared === 0) session.recoverable = null;
      return { ...stop(), framesCleared, filesDeleted: framesCleared };
    },
    'capture-frame-delete': (index) => setFrames(session.frames.toSpliced(index - 1, 1)),
    'capture-frame-reorder': (from, to) =>
      setFrames(session.frames.toSpliced(from - 1, 1).toSpliced(to - 1, 0, ...session.frames.slice(from - 1, from))),
    'capture-frame-annotate': (index, annotation) => change(index, { annotation }),
    'capture-keep-typed': (texts) => {
      session.typed = texts;
      return { ok: true };
    },
    'capture-frame-set-crop': (index, crop_hint) => ({ ...change(index, { crop_hint }), crop_hint }),
  };

  return { session, handlers, start, resume, shoot };
}
