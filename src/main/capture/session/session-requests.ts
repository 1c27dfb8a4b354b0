// The page's requests about the session and its frames. None of them takes a screenshot.

import {
  type CaptureFrame,
  capturePurpose,
  type FrameView,
  readCaptureMode,
  type SessionView,
} from '../../../shared/capture.ts';
import { fieldsOf, integerOrNull, textOr } from '../../../shared/plain.ts';
import { failure } from '../../../shared/reply.ts';
import type { GuardedHandle } from '../../gate/handle.ts';
import { orFailure } from '../../shell/or-failure.ts';
import { sanitizeUserCrop } from '../../vision/crop-geometry.ts';
import { readTyped } from './read-state.ts';
import { renumbered, type SessionStore } from './session-store.ts';
import type { Sessions, SessionsDeps } from './sessions.ts';

type Deps = Pick<SessionsDeps, 'store' | 'clock' | 'log'> & { sessions: Sessions };

const OUT_OF_RANGE = failure('Frame index out of range');
const NOT_FOUND = failure('frame_not_found');

/**
 * Picks the fields one by one, so window titles, mouse positions and unknown keys of a frame stay
 * out of the reply. The defaults stand in for undefined alone; a null passes through.
 */
function frameView(frame: CaptureFrame): FrameView {
  const { index, captured_at, image_path, preview_path, capture_mode } = frame;
  const { blurred_image_path = null, blur_strokes = [], annotation = '', crop_hint = null } = frame;
  return {
    index,
    captured_at,
    image_path,
    preview_path,
    capture_mode,
    blurred_image_path,
    blur_strokes,
    annotation,
    crop_hint,
  };
}

/**
 * Reads the session, the offer and the typed text one after the other without waiting, so all
 * three belong to the same moment. With nothing on offer, `kept` is null and so is `recoverable`.
 */
function sessionView(store: SessionStore): SessionView {
  const { active, session_id = '', mode = 'window', purpose = 'new', started_at = '', frames } = store.read();
  const kept = store.offered();
  const recoverable = kept && {
    frame_count: kept.frames.length,
    started_at: kept.started_at ?? '',
    purpose: capturePurpose(kept.purpose),
  };
  return {
    ok: true,
    active,
    session_id,
    mode,
    purpose,
    started_at,
    frame_count: frames.length,
    frames: frames.map(frameView),
    recoverable,
    typed: store.typed(),
  };
}

export function registerSessionRequests(handle: GuardedHandle, { store, sessions, clock, log }: Deps): void {
  // For work whose result the page doesn't need: whatever it returns is dropped.
  const done = (work: () => void) =>
    orFailure(() => {
      work();
      return { ok: true };
    });

  handle('capture-start', (_, mode, options) =>
    orFailure(() => {
      const { force, purpose } = fieldsOf(options);
      const frame_count = store.read().frames.length;
      // Nothing is opened yet. The page gets the count to ask the user with, and calls again with
      // `force` to replace the frames.
      if (frame_count > 0 && !force) return { ok: false, needsConfirm: true, frame_count };
      return { ok: true, session_id: sessions.open(readCaptureMode(mode), capturePurpose(purpose)) };
    }),
  );
  handle('start-session', (_, mode, options) =>
    orFailure(() => ({
      ok: true,
      session_id: sessions.startSession(readCaptureMode(mode), capturePurpose(fieldsOf(options).purpose)),
    })),
  );
  handle('capture-stop', () => done(() => sessions.setActive(false)));
  // Handed over bare, so stopSession is called without its object and must not use `this`.
  handle('stop-session', () => done(sessions.stopSession));
  handle('capture-discard', () => orFailure(() => ({ ok: true, ...sessions.discard() })));
  handle('capture-status', () => sessionView(store));

  handle('capture-keep-typed', (_, typed) => done(() => store.keepTyped(readTyped(typed))));
  handle('capture-mode-set', (_, given) =>
    orFailure(() => {
      const mode = readCaptureMode(given);
      // The session id and the frames stay the same, so this write makes no backup.
      store.write({ ...store.read(), mode });
      return { ok: true, mode };
    }),
  );
  handle('capture-decline-backup', () =>
    orFailure(
      () => {
        // No backup to decline is not a failure: the reply is still ok, with `marked` false.
        const marked = store.markCaptureBackupDeclined(new Date(clock.now()).toISOString());
        if (marked) log('[capture] previous-session offer declined; backup kept, prompt silenced');
        return { ok: true, marked };
      },
      { marked: false },
    ),
  );
  handle('capture-restore-backup', () =>
    orFailure(() => {
      const frame_count = sessions.restoreBackup();
      return frame_count > 0 ? { ok: true, frame_count } : failure('There is no previous session to restore.');
    }),
  );
  handle('capture-resume', () =>
    orFailure(
      () => {
        const frame_count = store.read().frames.length;
        // Thrown rather than returned, so that an empty session takes the same way out as a
        // failing store, with the extra fields below.
        if (frame_count === 0) throw new Error('There is no session to resume.');
        sessions.setActive(true);
        return { ok: true, resumed: true, frame_count };
      },
      { resumed: false, frame_count: 0 },
    ),
  );
  registerFrameRequests(handle, store);
}

function registerFrameRequests(handle: GuardedHandle, store: SessionStore): void {
  // Strict equality on an unchecked value: '1', 1.5 and null match no frame, so the callers need
  // no check of their own.
  const frameAt = (index: unknown) => store.read().frames.find((frame) => frame.index === index);

  // Reads the state again after frameAt. Both run without waiting in between, so the index found
  // there still fits. When the last frame goes, the store's write first puts the previous state
  // among the backups.
  function rewrite(change: (frames: CaptureFrame[]) => CaptureFrame[]) {
    const state = store.read();
    const frames = renumbered(change(state.frames));
    store.write({ ...state, frames });
    return { ok: true, frame_count: frames.length } as const;
  }

  handle('capture-frame-delete', (_, index) =>
    orFailure(() => {
      const frame = frameAt(index);
      return frame ? rewrite((frames) => frames.toSpliced(frame.index - 1, 1)) : OUT_OF_RANGE;
    }),
  );
  handle('capture-frame-reorder', (_, from, to) =>
    orFailure(() => {
      const [moved, place] = [frameAt(from), frameAt(to)];
      if (!moved || !place) return OUT_OF_RANGE;
      // Both places count in the list as it was. With a, b, c, d, moving 3 to 1 takes out c and
      // puts it at 0: c, a, b, d. Moving 1 to 3 takes out a and puts it at 2: b, c, a, d. The
      // moved frame thus ends at the number asked for, in either direction.
      return rewrite((frames) => frames.toSpliced(moved.index - 1, 1).toSpliced(place.index - 1, 0, moved));
    }),
  );
  handle('capture-frame-annotate', (_, index, text) =>
    orFailure(() => {
      const frame = frameAt(index);
      if (!frame) return NOT_FOUND;
      rewrite((frames) => frames.with(frame.index - 1, { ...frame, annotation: textOr(text) }));
      return { ok: true };
    }),
  );
  handle('capture-frame-set-crop', (_, index, crop) =>
    orFailure(() => {
      // The order decides which error the page sees: a bad index first, then a bad crop, and a
      // missing frame last. Frame 9 with a crop of no width is answered with invalid_crop.
      if (integerOrNull(index) === null) return failure('invalid_frame');
      const crop_hint = sanitizeUserCrop(crop);
      if (!crop_hint) return failure('invalid_crop');
      const frame = frameAt(index);
      if (!frame) return NOT_FOUND;
      rewrite((frames) => frames.with(frame.index - 1, { ...frame, crop_hint }));
      // Answers the crop as stored, which may hold more than was sent, such as its source.
      return { ok: true, crop_hint };
    }),
  );
}
