// The review before anything is sent, from the first reading to the covers. The screens are read while the user looks
// and blurs; once they go on, the rest is read, and what comes back is all that the import may send.

import { readFile } from 'node:fs/promises';
import { roundTo } from '../../../shared/numbers.ts';
import type { PrivacyReviewMaterial } from '../../../shared/privacy-review.ts';
import { stopIfCancelled } from '../../kit/cancelled.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { redactText } from '../../privacy/sensitive-values.ts';
import { createCarry } from '../../privacy/spot-carry.ts';
import type { TextReader } from '../../text-reading/reader.ts';
import { STILL_PRI, type StillPriority } from '../engine/door.ts';
import type { ReviewOrder, ReviewOutcome } from '../import/reviewer.ts';
import { applyCover, coverFor } from './cover-plan.ts';
import { decide, decisionOf, hiddenValues } from './decision.ts';
import { createFrameScanner, type FrameScanner } from './frame-scanner.ts';
import { createMatcher } from './matcher.ts';
import { readBox } from './read-box.ts';
import type { ReviewState } from './review-state.ts';

/** A review that waits for the user. */
export interface OpenReview {
  /** The import's. */
  id: string;
  material: PrivacyReviewMaterial;
  state: ReviewState;
  /**
   * Waits for the look under every drawn box, and gives how many of these lie on a screen that can't be read: what they
   * hide is then hidden nowhere else.
   */
  aimBoxes(): Promise<number>;
  /** One of its screens as PNG; with `sent`, covered as it would be sent now. */
  frame(t: number, options: { sent: boolean; pri: StillPriority }): Promise<Buffer>;
}

interface CheckDeps {
  reader: TextReader;
  /** Resolves when the user goes on, and fails at a cancel. */
  show(review: OpenReview): Promise<void>;
  log: LogLine;
}

function startReview(order: ReviewOrder, { reader, log }: CheckDeps) {
  const { frames, segments, duration, size, outPath, signal } = order;
  const stillPath = (t: number) => outPath(t, STILL_PRI.soon);
  const carry = createCarry({ load: async (t) => readFile(await stillPath(t)), log });
  const matcher = createMatcher({
    frames,
    segments,
    carry,
    log,
    need: async (t) => (await scanner.need([t])).get(t),
    readAgain: async (t, box) => readBox(reader, await stillPath(t), box),
  });
  const { state, onScreen } = matcher;
  const scanner: FrameScanner = createFrameScanner({
    ocr: reader,
    stillPath,
    signal,
    onScreen,
    onProgress: order.onScan,
  });

  let last: { key: string; decided: ReturnType<typeof decide> } | undefined;
  function decided() {
    const screens = scanner.screens();
    const key = `${state.contentRev()}|${screens.length}`;
    if (last?.key !== key) last = { key, decided: decide(decisionOf(state.all()), screens, segments) };
    return last.decided;
  }

  const review: OpenReview = {
    id: order.importId,
    material: { frames, duration, size, transcript: segments.map(({ start, end, text }) => ({ start, end, text })) },
    state,
    aimBoxes: matcher.aimBoxes,
    async frame(t, { sent, pri }) {
      const png = await readFile(await outPath(t, pri));
      return sent ? applyCover(png, decided().planFor(t)) : png;
    },
  };
  scanner.add(frames);
  return { review, scanner, matcher, carry, decided };
}

export async function audit(order: ReviewOrder, deps: CheckDeps): Promise<ReviewOutcome> {
  const { frames, signal } = order;
  const { show, log } = deps;
  const began = performance.now();
  const { review, scanner, matcher, carry, decided } = startReview(order, deps);
  try {
    await show(review);
    matcher.end();
    const warnedOf = new Set(review.state.snapshot().unread);
    await scanner.need(frames);
    const seconds = roundTo((performance.now() - began) / 1000, 1);
    await matcher.settled();
    stopIfCancelled(signal);

    const decision = decisionOf(review.state.all());
    const { items, planFor, segments } = decided();
    // Nobody was asked to look at a screen that failed after they went on, and a blurred text may stand on it.
    const isUnchecked = (t: number) => decision.custom.length > 0 && !!scanner.screen(t)?.error && !warnedOf.has(t);
    const plans = new Map(frames.map((t) => [t, isUnchecked(t) ? coverFor() : planFor(t)]));
    const values = hiddenValues(decision, items);
    const redacted = items.filter(({ redact }) => redact).length;
    const { blurs } = review.state.counts();
    log(
      `[video] audit: ${frames.length} frame(s) read in ${seconds} s, ${items.length} item(s), ` +
        `${redacted} blurred or removed, ${blurs} blur(s) of the person's, ${decision.boxes.length} drawn`,
    );
    return {
      segments,
      figures: { redacted, kept: items.length - redacted },
      cover: (t, png) => applyCover(png, plans.get(t) ?? coverFor()),
      redact: (text) => redactText(text, values),
    };
  } finally {
    void scanner.stop();
    carry.clear();
  }
}
