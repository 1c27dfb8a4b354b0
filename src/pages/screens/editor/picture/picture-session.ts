// One picture for as long as it is open in the editor: its edits, the drag that is under way, and its turned copies.

import type { StepBlurOp } from '../../../../shared/requests/step-blur.ts';
import type { BlurOpPair } from '../../../rules/blur/view.ts';
import type { ViewSize } from '../../../sheet/lightbox/view.ts';
import type { BlursStore } from '../../../state/blurs.ts';
import type { EditorStep } from '../../../state/open-sop/steps.ts';
import { createStore } from '../../../state/store.ts';
import type { MarkGesture } from './gesture.ts';
import { pendingFacts, pictureEditPatch } from './patch.ts';
import {
  finishLabel,
  type PictureChange,
  type PictureEdit,
  startEdit,
  switchTool,
  travel,
  withBlurRemoved,
  withTurn,
} from './picture-edit.ts';
import { quarterTurns } from './turn.ts';
import { createTurnedPictures } from './turned-pictures.ts';

const NOT_TURNED = 'This picture could not be turned.';

interface SessionState {
  edit: PictureEdit;
  gesture: MarkGesture | null;
  turning: boolean;
}

export type PictureSession = ReturnType<typeof createPictureSession>;

export function createPictureSession(step: EditorStep, blurs: BlursStore) {
  const { set, get, subscribe } = createStore<SessionState>({ edit: startEdit(step), gesture: null, turning: false });
  const turned = createTurnedPictures();
  const { turns: turnsBefore = 0 } = step;

  function patch(): Partial<EditorStep> | null {
    const { edit } = get();
    const pending = pictureEditPatch(edit, (turns) => turned.get(turns)?.dataUrl);
    return pending?.image_data ? { ...pending, turns: quarterTurns(turnsBefore + edit.turns) } : pending;
  }

  function change(to: PictureChange) {
    const edit = to(get().edit);
    // A drag that began on the picture as it lay before has lost its meaning.
    set({ edit, ...(edit.turns !== get().edit.turns && { gesture: null }) });
  }

  async function sendBlur(op: StepBlurOp): Promise<boolean> {
    const reply = await blurs.sop.apply(op);
    change((edit) => ({ ...edit, note: reply.ok ? '' : reply.error }));
    return reply.ok;
  }

  return {
    get,
    subscribe,
    change,
    patch,
    turned,
    sendBlur,
    async removeBlurHere(ops: BlurOpPair) {
      if (await sendBlur(ops.do)) change((edit) => withBlurRemoved(edit, ops));
    },

    travel(way: 'undo' | 'redo') {
      const before = get().edit[way];
      change((edit) => travel(edit, way));
      const blur = get().edit[way].length === before.length - 1 && before.at(-1)?.blur;
      if (blur) void sendBlur(way === 'undo' ? blur.undo : blur.do);
    },

    setGesture: (gesture: MarkGesture | null) => set({ gesture }),

    /** Hands the pending patch to `toStep`. True when that changed the SOP. */
    commit(toStep: (patch: Partial<EditorStep>) => boolean): boolean {
      const pending = patch();
      if (!pending || !toStep(pending)) return false;
      change((edit) => ({ ...edit, base: pendingFacts(edit) }));
      return true;
    },

    /** Other edits stay possible meanwhile, and the turn takes the marks as they are when it is ready. */
    async rotate(src: string, unturned: ViewSize): Promise<void> {
      if (get().turning) return;
      change((edit) => ({ ...switchTool(finishLabel(edit), 'select'), note: '' }));
      const from = get().edit.turns;
      const to = quarterTurns(from + 1);
      set({ turning: true });
      const size = to === 0 ? unturned : await turned.make(src, to);
      if (get().edit.turns === from) change((edit) => (size ? withTurn(edit) : { ...edit, note: NOT_TURNED }));
      set({ turning: false });
    },
  };
}
