// What a user does to the list of blurs. A refusal is one sentence.

import { type Blur, newBlur, refusedText, textBlurFor } from '../../../shared/blurs.ts';
import { collapseSpaces } from '../../../shared/find-words.ts';
import { clampBox, type Rect, same, scaleBox, turnBox } from '../../../shared/rects.ts';
import { failure } from '../../../shared/reply.ts';
import type { BlurMode, BlurOpReply } from '../../../shared/requests/step-blur.ts';
import { offBoxes, type Placement } from './placement.ts';
import { MAX_BLURS, type ReadingQueue } from './reading-queue.ts';
import type { GivenPhoto, SessionState, StepPhoto } from './state.ts';

export const NO_STEP = failure('That step is not here any more.');
const NO_BLUR = failure('That blur is not here any more.');
const TOO_MANY = failure(`No more than ${MAX_BLURS} blurs in one SOP.`);

interface Deps {
  queue: ReadingQueue;
  placement(): Placement;
  openFirst(given: GivenPhoto): Promise<StepPhoto | null>;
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

  async function placed(given: GivenPhoto, drawn: Rect) {
    const photo = await openFirst(given);
    return photo && { photo, box: scaleBox(drawn, photo.w, photo.h) };
  }

  /** A save may have removed the file of a photo that was turned at once. */
  async function placedAfterTurn({ item, token }: GivenPhoto, drawn: Rect) {
    const now = state.given.get(item.key);
    const quarters = now && state.kin.turnsBetween(token, now.token);
    return now && typeof quarters === 'number' ? placed(now, turnBox(drawn, { w: 1, h: 1 }, quarters)) : null;
  }

  return {
    /** In fractions of the photo that the key has at the call. */
    async addBox(key: string, drawn: Rect, mode: BlurMode = 'everywhere'): Promise<BlurOpReply> {
      const given = state.given.get(key);
      const under = given && ((await placed(given, drawn)) ?? (await placedAfterTurn(given, drawn)));
      if (!under) return NO_STEP;
      const box = clampBox(under.box, under.photo);
      if (!box) return failure('Draw a bigger box.');
      const { id: of } = under.photo;
      return insert({ ...newBlur(state.nextId()), kind: 'box', mode, key, of, box, aimed: false, texts: [] });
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
