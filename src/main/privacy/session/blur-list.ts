// What a user does to the list of blurs. A refusal is one sentence.

import { type Blur, newBlur, refusedText, textBlurFor } from '../../../shared/blurs.ts';
import { collapseSpaces } from '../../../shared/find-words.ts';
import { clampBox, type Rect, same, scaleBox, turnBox } from '../../../shared/rects.ts';
import { failure } from '../../../shared/reply.ts';
import type { BlurMode, BlurOpReply } from '../../../shared/requests/step-blur.ts';
import { type BlurPlacement, UNOPENED } from './placement.ts';
import { MAX_BLURS, type ReadingQueue } from './reading-queue.ts';
import type { Photo, SessionState } from './state.ts';

export const NO_STEP = failure('That step is not here any more.');
const NO_BLUR = failure('That blur is not here any more.');
const TOO_MANY = failure(`No more than ${MAX_BLURS} blurs in one SOP.`);

interface Deps {
  queue: ReadingQueue;
  placement(): BlurPlacement;
  openFirst(photo: Photo): void;
}

/** From fractions of the picture that the key shows now to those of its photo as it lay at first. */
const asAtFirst = (box: Rect, { turns }: Photo): Rect => turnBox(box, UNOPENED, -turns);

export function createBlurList(state: SessionState, { queue, placement, openFirst }: Deps) {
  const find = (id: string) => state.blurs.find((blur) => blur.id === id);
  // A photo can stay in state.photos after its step has left the list, so the key has to be among
  // the current ones too.
  const photoOf = (key: string) => (state.keys.has(key) ? state.photos.get(key) : undefined);

  /** The blur's place that the page has shown there. */
  function placeAt(id: string, key: string, shown: Rect) {
    const [blur, photo] = [find(id), photoOf(key)];
    const { size = null, picture } = photo ?? {};
    if (!blur) return NO_BLUR;
    if (!photo || !size || !picture) return NO_STEP;
    // Places are kept in pixels of the photo as it lay at first, so the turns are undone before
    // scaling: with no turns and a size of 400 by 200, [0.5, 0.5, 0.25, 0.5] becomes [200, 100,
    // 100, 100].
    const near = scaleBox(asAtFirst(shown, photo), size.w, size.h);
    const place = placement()
      .at.get(blur)
      ?.get(key)
      ?.find((box) => same(box, near));
    // An undefined place is no refusal here, because restoreAt looks for one that was taken away
    // and needs just near and off.
    return { blur, sig: picture.sig, near, place, off: blur.off.get(key)?.boxes ?? [] };
  }

  // Successful changes end here, so that listeners hear of them; a refusal returns earlier and
  // announces nothing.
  function done(more: { id?: string; existing?: true; box?: Rect } = {}): BlurOpReply {
    state.changed('blurs');
    return { ok: true, ...more };
  }

  function insert(blur: Blur, position = state.blurs.length): BlurOpReply {
    if (state.blurs.length >= MAX_BLURS) return TOO_MANY;
    state.blurs.splice(position, 0, blur);
    state.removed.delete(blur.id);
    queue.resume();
    return done({ id: blur.id });
  }

  return {
    /** In fractions of the picture that the key shows now. */
    addBox(key: string, drawn: Rect, mode: BlurMode = 'everywhere'): BlurOpReply {
      const photo = photoOf(key);
      // A photo not yet tried still takes a box, since the box is kept in fractions and needs no
      // size. One that was tried and has no picture is refused.
      if (!photo || (photo.isTried && !photo.picture)) return NO_STEP;
      const { size } = photo;
      const box = asAtFirst(drawn, photo);
      if (size && !clampBox(scaleBox(box, size.w, size.h), size)) return failure('Draw a bigger box.');
      const blur: Blur = { ...newBlur(state.nextId()), kind: 'box', mode, key, box, aimed: false, texts: [] };
      // The key may show another photo later; this keeps the one whose pixels the box was drawn
      // over, which carrying it to other photos compares.
      state.under.set(blur, photo);
      if (!photo.picture) openFirst(photo);
      return insert(blur);
    },

    addText(typed: string): BlurOpReply {
      const text = collapseSpaces(typed);
      const refused = refusedText(text);
      if (refused) return refused;
      const existing = textBlurFor(state.blurs, text);
      if (!existing) return insert({ ...newBlur(state.nextId()), kind: 'text', text });
      existing.on = true;
      // Whoever types a text that another blur had brought along makes it a blur in its own right,
      // so removing that other blur as a whole no longer takes this one with it.
      for (const made of state.made.values()) made.delete(existing);
      return done({ id: existing.id, existing: true });
    },

    remove(id: string, whole = false): BlurOpReply {
      const blur = find(id);
      if (!blur) return NO_BLUR;
      const gone = new Set([blur, ...((whole && state.made.get(blur)) || [])]);
      // Positions are noted before the list is filtered. From [A, B, C], removing A with its C
      // notes 0 and 2; bringing back A at 0 and then C at 2 gives the old order again.
      for (const [position, one] of state.blurs.entries())
        if (gone.has(one)) state.removed.set(one.id, { blur: one, position });
      state.blurs = state.blurs.filter((other) => !gone.has(other));
      return done();
    },

    unremove(id: string, whole = false): BlurOpReply {
      const kept = state.removed.get(id);
      if (!kept) return failure('That blur cannot be brought back.');
      // A box needs its photo among the steps, while a text can come back without one.
      if (kept.blur.kind === 'box' && !photoOf(kept.blur.key)) return NO_STEP;
      const reply = insert(kept.blur, kept.position);
      for (const made of (whole && state.made.get(kept.blur)) || []) {
        const line = state.removed.get(made.id);
        if (line) insert(line.blur, line.position);
      }
      return reply;
    },

    setOn(id: string, on: boolean): BlurOpReply {
      const blur = find(id);
      if (!blur) return NO_BLUR;
      blur.on = on;
      return done();
    },

    removeAt(id: string, key: string, shown: Rect): BlurOpReply {
      const found = placeAt(id, key, shown);
      if ('error' in found) return found;
      const { blur, sig, place, off } = found;
      if (!place) return failure('That blur is not there any more.');
      // The picture's sig goes with the boxes, so that intake drops them once the key opens a
      // different picture.
      blur.off.set(key, { sig, boxes: [...off, place] });
      return done({ box: place });
    },

    restoreAt(id: string, key: string, shown: Rect): BlurOpReply {
      const found = placeAt(id, key, shown);
      if ('error' in found) return found;
      const { blur, sig, near, place, off } = found;
      const left = off.filter((box) => !same(box, near));
      // Nothing was taken out, so this place was not switched off: that is fine if the blur still
      // shows there, and a refusal otherwise. Neither changes the state.
      if (left.length === off.length) return place ? { ok: true } : failure('That place cannot be brought back.');
      if (left.length > 0) blur.off.set(key, { sig, boxes: left });
      else blur.off.delete(key);
      return done();
    },
  };
}
