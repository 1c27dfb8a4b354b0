// The page's requests to the review that an import waits for.

import { errorMessage } from '../../../shared/errors.ts';
import { fieldsOf, integerOrNull, isOneOf } from '../../../shared/plain.ts';
import { DRAWN_NOTES, PRIVACY_OPS, type PrivacyOp } from '../../../shared/privacy-review.ts';
import { failure, type Reply } from '../../../shared/reply.ts';
import type { FrameReply, PrivacyOpReply } from '../../../shared/requests/video-privacy.ts';
import type { GuardedHandle } from '../../gate/handle.ts';
import { isCancelled } from '../../kit/cancelled.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { loadSharp } from '../../pictures/load-sharp.ts';
import { STILL_PRI } from '../engine/door.ts';
import type { OpenReview } from './audit.ts';
import { NOT_AN_OPERATION } from './review-state.ts';

const NOT_OPEN = failure('The review is not open.');
const UNREADABLE =
  'What lies under a box of yours couldn’t be read, so it’s hidden on that screen alone. Type its words too, or continue.';
/**
 * Far above the limit for one blur, so that a text of 201 characters still reaches the review
 * state and gets its sentence about the length.
 */
const MAX_SENT_TEXT = 10_000;
const MAX_ID_LENGTH = 40;
const DRAWN_LOG_MAX = 200;
const THUMB = { edge: 320, quality: 70, pri: STILL_PRI.soon };
const FULL = { edge: 3840, quality: 85, pri: STILL_PRI.now };

export interface PrivacyRequestDeps {
  guardedHandle: GuardedHandle;
  /** Null unless an import waits for it. */
  openReview(): OpenReview | null;
  privacyDone(): Reply;
  log: LogLine;
}

/**
 * Anything else becomes NaN, since Number(null) would pass as 0. NaN fails the later range and
 * screen tests.
 */
const numberOf = (value: unknown) =>
  typeof value === 'number' || typeof value === 'string' ? Number(value) : Number.NaN;

/**
 * Copies the known fields one by one, so nothing else that the page sends gets further. Only an
 * unknown operation or an overlong text gives null; another unusable field is dropped or becomes
 * NaN, and the review state answers with the fitting sentence.
 */
export function cleanOp(payload: unknown): PrivacyOp | null {
  const { op, t, box, text, id, on, k, item, seg, start, words, why } = fieldsOf<PrivacyOp>(payload);
  if (!isOneOf(PRIVACY_OPS, op) || (typeof text === 'string' && text.length > MAX_SENT_TEXT)) return null;
  const idOf = (value: unknown) => (typeof value === 'string' && value.length <= MAX_ID_LENGTH ? value : undefined);
  const wholeOf = (value: unknown) => integerOrNull(value) ?? undefined;
  return {
    op,
    id: idOf(id),
    item: idOf(item),
    k: wholeOf(k),
    seg: wholeOf(seg),
    start: wholeOf(start),
    t: t === undefined ? undefined : numberOf(t),
    box: Array.isArray(box) && box.length === 4 ? box.map(numberOf) : undefined,
    text: typeof text === 'string' ? text : undefined,
    on: typeof on === 'boolean' ? on : undefined,
    words: words === true || undefined,
    why: isOneOf(DRAWN_NOTES, why) ? why : undefined,
  };
}

/** What became of a box that somebody drew, for the day on which they ask why it is not there. */
function drawnLine({ op, t, why }: PrivacyOp, reply: PrivacyOpReply, review: OpenReview | null): string {
  // Called after the operation was carried out, so the count of drawn boxes includes the new one.
  // With frames at 0, 5 and 9, a box at 5 is on "screen 2 of 3".
  const frames = review?.material.frames ?? [];
  const at = t === undefined ? -1 : frames.indexOf(t);
  const where = at < 0 ? `a screen not in the review (${t})` : `screen ${at + 1} of ${frames.length}`;
  function what(): string {
    if (!review) return 'refused (the privacy review is not open)';
    if (!reply.ok) return `refused (${reply.error})`;
    const drawn = review.state.list().filter(({ kind }) => kind === 'box');
    if (op === 'add-box') return `added as ${reply.blur?.id} (${drawn.length} drawn in all)`;
    if (why === 'waits-for-picture') return "waiting in the review for its screen's picture, then sent";
    return `dropped in the review (${why ?? 'no reason given'})`;
  }
  return `[video] drawn blur on ${where}: ${what()}`;
}

async function framePreview(png: Buffer, { edge, quality }: typeof THUMB | typeof FULL) {
  const picture = (await loadSharp())(png);
  // The size of the picture as it came in, not of the JPEG: a screen of 3840 by 2160 reports that
  // size with a thumbnail of 320 by 180 too.
  const { width: w, height: h } = await picture.metadata();
  const jpeg = await picture
    .resize(edge, edge, { fit: 'inside', withoutEnlargement: true })
    .jpeg({ quality })
    .toBuffer();
  return { w, h, image: jpeg.toString('base64') };
}

export function registerPrivacyRequests({ guardedHandle, openReview, privacyDone, log }: PrivacyRequestDeps): void {
  // Outlives a single review; a new review id starts the count again.
  let drawnLog = { id: '', lines: 0 };

  function logDrawn(line: string, id = drawnLog.id): void {
    drawnLog = { id, lines: id === drawnLog.id ? drawnLog.lines + 1 : 1 };
    if (drawnLog.lines <= DRAWN_LOG_MAX) log(line);
    if (drawnLog.lines === DRAWN_LOG_MAX + 1) {
      log(`[video] more than ${DRAWN_LOG_MAX} drawn blurs in this import: the rest are not logged`);
    }
  }

  // A drawn note changes no blur and is only there for the log, so it never reaches the state. An
  // exception becomes a plain refusal for the page, with its message kept to the log.
  function carryOut(op: PrivacyOp, { state }: OpenReview): PrivacyOpReply {
    try {
      return op.op === 'drawn-note' ? { ok: true } : state.op(op);
    } catch (error) {
      log(`[video] review operation ${op.op} failed: ${errorMessage(error).slice(0, 160)}`);
      return failure('That could not be done.');
    }
  }

  guardedHandle('video-import-privacy-review', () => {
    const open = openReview();
    return open ? { ok: true, id: open.id, review: open.material, state: open.state.snapshot() } : NOT_OPEN;
  });

  guardedHandle('video-import-privacy-op', (_message, payload) => {
    const op = cleanOp(payload);
    if (!op) return NOT_AN_OPERATION;
    const open = openReview();
    const reply = open ? carryOut(op, open) : NOT_OPEN;
    // Refused boxes are logged too, also when no review is open.
    if (op.op === 'add-box' || op.op === 'drawn-note') logDrawn(drawnLine(op, reply, open), open?.id);
    return reply;
  });

  guardedHandle('video-import-privacy-frame', async (_message, payload): Promise<FrameReply> => {
    const fields = fieldsOf(payload);
    const [t, sent, kind] = [numberOf(fields.t), fields.sent === true, fields.thumb === true ? THUMB : FULL];
    const review = openReview();
    // Covers a missing review as well as a time that isn't among its screens.
    if (!review?.material.frames.includes(t)) return { ok: false };
    try {
      const preview = await framePreview(await review.frame(t, { sent, pri: kind.pri }), kind);
      return { ok: true, t, sent, rev: review.state.contentRev(), ...preview };
    } catch (error) {
      // A frame that fails because its review was closed, replaced or cancelled meanwhile is no
      // news for the log.
      if (openReview() === review && !isCancelled(error)) {
        log(`[video] review frame at ${t}s could not be made: ${errorMessage(error).slice(0, 200)}`);
      }
      return { ok: false };
    }
  });

  guardedHandle('video-import-privacy-done', async (): Promise<Reply> => {
    const review = openReview();
    // Waits until the drawn boxes have been looked under. The number counts those where that
    // failed, and above 0 the review stays open, so that the words can be typed instead.
    const blind = (await review?.aimBoxes()) ?? 0;
    // The wait leaves time for a cancel or another import, and this answer must not finish a
    // review that it wasn't given for.
    if (review && openReview() !== review) return NOT_OPEN;
    if (blind > 0) return failure(UNREADABLE);
    // Hands on the updates still waiting before the review is finished.
    review?.state.flush();
    return privacyDone();
  });
}
