// What a user does to the list of blurs. A refusal is one sentence.

import { type Blur, newBlur, refusedText, textBlurFor } from '../../../shared/blurs.ts';
import { collapseSpaces } from '../../../shared/find-words.ts';
import { clampBox, type Rect, same, scaleBox } from '../../../shared/rects.ts';
import { failure } from '../../../shared/reply.ts';
import type { BlurMode, BlurOpReply } from '../../../shared/requests/step-blur.ts';
import { type BlurPlacement, offBoxes } from './placement.ts';
import { MAX_BLURS, type ReadingQueue } from './reading-queue.ts';
import type { GivenPhoto, SessionState } from './state.ts';

export const NO_STEP = failure('That step is not here any more.');
const NO_BLUR = failure('That blur is not here any more.');
const TOO_MANY = failure(`No more than ${MAX_BLURS} blurs in one SOP.`);

interface Deps {
  queue: ReadingQueue;
  placement(): BlurPlacement;
  openFirst(given: GivenPhoto): void;
}

export function createBlurList(state: SessionState, { queue, placement, openFirst }: Deps) {
  const find = (id: string) => state.blurs.find((blur) => blur.id === id);
  const placeOf = (blur: Blur, key: string, box: Rect) =>
    placement()
      .at.get(blur)
      ?.get(key)
      ?.find((place) => same(place, box));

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
    /** In fractions of the photo that the key has now. */
    addBox(key: string, drawn: Rect, mode: BlurMode = 'everywhere'): BlurOpReply {
      const given = state.given.get(key);
      if (!given || (given.isTried && !given.photo)) return NO_STEP;
      const common = { ...newBlur(state.nextId()), kind: 'box', mode, key, aimed: false, texts: [] } as const;
      if (!given.photo) {
        openFirst(given);
        return insert({ ...common, texts: [], of: given.token, box: [0, 0, 0, 0], drawn });
      }
      const { w, h, id } = given.photo;
      const box = clampBox(scaleBox(drawn, w, h), given.photo);
      return box ? insert({ ...common, texts: [], of: id, box }) : failure('Draw a bigger box.');
    },

    addText(typed: string): BlurOpReply {
      const text = collapseSpaces(typed);
      const refused = refusedText(text);
      if (refused) return refused;
      const existing = textBlurFor(state.blurs, text);
      if (!existing) return insert({ ...newBlur(state.nextId()), kind: 'text', text });
      existing.on = true;
      return done({ id: existing.id, existing: true });
    },

    remove(id: string): BlurOpReply {
      const blur = find(id);
      if (!blur) return NO_BLUR;
      state.removed.set(id, { blur, position: state.blurs.indexOf(blur) });
      state.blurs = state.blurs.filter((other) => other !== blur);
      if (blur.kind === 'box') state.reaim.delete(blur);
      return done();
    },

    unremove(id: string): BlurOpReply {
      const kept = state.removed.get(id);
      if (!kept) return failure('That blur cannot be brought back.');
      return kept.blur.kind === 'box' && !state.photos.has(kept.blur.key) ? NO_STEP : insert(kept.blur, kept.position);
    },

    setOn(id: string, on: boolean): BlurOpReply {
      const blur = find(id);
      if (!blur) return NO_BLUR;
      blur.on = on;
      return done();
    },

    removeAt(id: string, key: string, near: Rect): BlurOpReply {
      const [blur, photo] = [find(id), state.photos.get(key)];
      if (!blur) return NO_BLUR;
      const box = placeOf(blur, key, near);
      if (!box || !photo) return failure('That blur is not there any more.');
      blur.off.set(key, { sig: photo.sig, boxes: [...offBoxes(state, blur, key), box] });
      return done({ box });
    },

    restoreAt(id: string, key: string, near: Rect): BlurOpReply {
      const [blur, photo] = [find(id), state.photos.get(key)];
      const boxes = blur ? offBoxes(state, blur, key) : [];
      const at = boxes.findIndex((box) => same(box, near));
      if (at === -1)
        return blur && placeOf(blur, key, near) ? { ok: true } : failure('That place cannot be brought back.');
      const left = boxes.toSpliced(at, 1);
      if (left.length === 0 || !photo) blur?.off.delete(key);
      else blur?.off.set(key, { sig: photo.sig, boxes: left });
      return done();
    },
  };
}
