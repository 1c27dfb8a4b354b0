// Keeps a review's blurs up to date while screens are read: a drawn box is aimed at the text under it, every text is
// looked for on each screen and in the speech, and a box over no text follows its pixels to the other screens.

import { errorMessage } from '../../../shared/errors.ts';
import { countLettersAndDigits } from '../../../shared/find-words.ts';
import type { FoundItem, ReviewBlur } from '../../../shared/privacy-review.ts';
import type { SpeechSegment } from '../../../shared/recording.ts';
import { clampBox, type Rect } from '../../../shared/rects.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { type BoxText, boxTexts } from '../../privacy/box-texts.ts';
import { collectItems, type SearchedMaterial } from '../../privacy/sensitive-values.ts';
import { type Carry, type GreyPatch, patchOf, samePatch } from '../../privacy/spot-carry.ts';
import { valuesOf } from './decision.ts';
import type { ScannedScreen } from './frame-scanner.ts';
import { clipsText } from './read-box.ts';
import { createReviewState } from './review-state.ts';

const MAX_BOX_LINES = 8;
const LINE_MARGIN = 3;
const isUsable = (text: string) => countLettersAndDigits(text) >= 3;

export interface MatcherDeps {
  frames: readonly number[];
  segments: readonly SpeechSegment[];
  carry: Pick<Carry, 'add' | 'copy'>;
  /** Has this screen read next. */
  need(t: number): Promise<ScannedScreen | undefined>;
  readAgain(t: number, box: Rect): Promise<string[]>;
  log: LogLine;
}

const itemsOf = (blur: ReviewBlur, material: SearchedMaterial): FoundItem[] =>
  collectItems({ ...material, custom: valuesOf(blur) }).map(({ id, text, frames, spans }) => ({
    id,
    text,
    frames,
    spans,
  }));

function withHits(items: FoundItem[], hits: FoundItem[]): FoundItem[] {
  const byId = new Map(items.map((item) => [item.id, item]));
  for (const hit of hits) {
    const old = byId.get(hit.id);
    byId.set(hit.id, old ? { ...old, frames: [...old.frames, ...hit.frames].sort((a, b) => a.t - b.t) } : hit);
  }
  return [...byId.values()];
}

export function createMatcher({ frames, segments, carry, need, readAgain, log }: MatcherDeps) {
  const state = createReviewState({ frames, log, hooks: { added, view: (t) => void need(t).catch(() => {}) } });
  /** Every aimed blur has been held against exactly these. */
  const matched: ScannedScreen[] = [];
  /** What lies under each box that has no text. */
  const patches = new Map<ReviewBlur, GreyPatch | null>();
  /** The boxes made here, one for each further line under a box of the user's. */
  const lineBoxes = new Set<string>();
  const underWay = new Set<Promise<void>>();
  const aiming = new Map<ReviewBlur, Promise<void>>();
  let readings = Promise.resolve();
  let isEnding = false;

  function progress(): Pick<ReviewBlur, 'checked' | 'status'> {
    const checked = state.isDown() ? frames.length : matched.length;
    return { checked, status: checked >= frames.length ? 'done' : 'matching' };
  }

  function track(work: Promise<void>): void {
    underWay.add(work);
    void work.then(() => underWay.delete(work));
  }

  const looksTheSame = (blur: ReviewBlur, t: number) =>
    blur.box !== null && samePatch(patches.get(blur) ?? null, patchOf(carry.copy(t), blur.box));

  function findTexts(blur: ReviewBlur): void {
    state.update(blur, { items: itemsOf(blur, { screens: matched, segments }), ...progress() });
  }

  function keepWhereDrawn(blur: ReviewBlur): void {
    if (blur.t === null) findTexts(blur);
    else state.update(blur, { aimed: true, spots: [blur.t], texts: [], items: [], unclear: true, ...progress() });
  }

  function matchScreen(screen: ScannedScreen): void {
    const { t, error, level, clarity } = screen;
    state.markRead(t, { unread: !!error, fast: level === 'fast', unclear: !error && !clarity.clear });
    if (state.isDown()) return;
    // Once the user has gone on they can't be told any more, so what was found stays.
    if (screen.down && !isEnding) {
      state.markDown();
      for (const blur of state.all()) keepWhereDrawn(blur);
      return;
    }
    matched.push(screen);
    for (const blur of state.all().filter(({ aimed }) => aimed !== false)) {
      const hits = itemsOf(blur, { screens: [screen] });
      if (hits.length > 0) state.update(blur, { items: withHits(blur.items, hits) });
      if (patches.has(blur) && !blur.spots.includes(t) && looksTheSame(blur, t)) {
        state.update(blur, { spots: [...blur.spots, t].sort((a, b) => a - b) });
      }
      state.update(blur, progress(), true);
    }
  }

  function onScreen(screen: ScannedScreen): void {
    readings = readings
      .then(() => carry.add(screen.t))
      .then(() => matchScreen(screen))
      .catch((error) => log(`[video] a screen could not be matched: ${errorMessage(error).slice(0, 120)}`))
      .then(() => void state.flush());
    track(readings);
  }

  /** Each further line becomes a blur of its own, to be switched alone. Answers the texts that stay with the box. */
  function splitLines(lines: BoxText[], { t, w = Infinity, h = Infinity }: ScannedScreen): BoxText[] {
    return lines.filter(({ box: [x, y, width, height] }, at) => {
      if (at === 0 || at >= MAX_BOX_LINES) return true;
      const grown: Rect = [x - LINE_MARGIN, y - LINE_MARGIN, width + 2 * LINE_MARGIN, height + 2 * LINE_MARGIN];
      const reply = state.op({ op: 'add-box', t, box: clampBox(grown, { w, h }) ?? undefined });
      if (reply.ok && reply.blur) lineBoxes.add(reply.blur.id);
      return !reply.ok;
    });
  }

  async function textsUnder(blur: ReviewBlur, screen: ScannedScreen, box: Rect): Promise<string[]> {
    const lines = boxTexts(screen, box, isUsable);
    // A box that was removed meanwhile must leave no boxes behind.
    const staysWhole = lineBoxes.has(blur.id) || blur.gone;
    if (lines.length > 0) return (staysWhole ? lines : splitLines(lines, screen)).map(({ text }) => text);
    return clipsText(screen, box) ? [] : (await readAgain(screen.t, box).catch(() => [])).filter(isUsable);
  }

  async function aim(blur: ReviewBlur, t: number, box: Rect): Promise<void> {
    const screen = await need(t).catch(() => undefined);
    if (state.isDown()) return;
    const isClear = screen !== undefined && !screen.error && screen.clarity.clear;
    const texts = isClear ? await textsUnder(blur, screen, box) : [];
    const copy = texts.length > 0 ? null : await carry.add(t);
    if (state.isDown()) return;
    if (texts.length > 0) {
      state.update(blur, { aimed: true, texts, text: texts.join(' ') });
      return findTexts(blur);
    }
    patches.set(blur, patchOf(copy, box));
    const alike = matched.map((each) => each.t).filter((other) => other !== t && looksTheSame(blur, other));
    state.update(blur, { aimed: true, unclear: !isClear, spots: [t, ...alike].sort((a, b) => a - b), ...progress() });
  }

  function startAiming(blur: ReviewBlur, t: number, box: Rect): void {
    const work = aim(blur, t, box)
      .catch((error) => {
        log(`[video] a drawn blur could not be matched: ${errorMessage(error).slice(0, 160)}`);
        state.update(blur, { aimed: true, unclear: true, ...progress() });
      })
      .then(() => {
        aiming.delete(blur);
        state.flush();
      });
    aiming.set(blur, work);
    track(work);
  }

  function added(blur: ReviewBlur): void {
    if (state.isDown()) keepWhereDrawn(blur);
    else if (blur.t === null || blur.box === null) findTexts(blur);
    else startAiming(blur, blur.t, blur.box);
  }

  return {
    state,
    onScreen,
    /** The user has gone on. */
    end() {
      isEnding = true;
    },
    async aimBoxes(): Promise<number> {
      const aimed = new Set<ReviewBlur>();
      while (aiming.size > 0) {
        for (const blur of aiming.keys()) aimed.add(blur);
        await Promise.all(aiming.values());
      }
      return [...aimed].filter(({ gone, on, unclear }) => on && !gone && unclear).length;
    },
    /** Resolves when no reading waits to be matched and no box to be aimed. */
    async settled(): Promise<void> {
      while (underWay.size > 0) await Promise.all(underWay);
    },
  };
}
