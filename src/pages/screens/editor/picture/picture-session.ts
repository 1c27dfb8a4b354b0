// One picture for as long as it is open in the editor: its edits, the drag that is under way, and its turned copies.

import type { Rect } from '../../../../shared/rects.ts';
import type { BlurOpReply, StepBlurOp } from '../../../../shared/requests/step-blur.ts';
import type { Stores } from '../../../commands/app.ts';
import type { BlurOpPair } from '../../../rules/blur/view.ts';
import type { ViewSize } from '../../../sheet/lightbox/view.ts';
import type { EditorStep } from '../../../state/open-sop/steps.ts';
import { createStore } from '../../../state/store.ts';
import type { MarkGesture } from './gesture.ts';
import { pendingFacts, pictureEditPatch } from './patch.ts';
import {
  type BlurChange,
  finishLabel,
  type PictureChange,
  type PictureEdit,
  startEdit,
  switchTool,
  travel,
  withBlurChange,
  withoutBlurChange,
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

export function createPictureSession(step: EditorStep, { blurs, openSop }: Pick<Stores, 'blurs' | 'openSop'>) {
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

  async function sendBlur(op: StepBlurOp): Promise<BlurOpReply> {
    const reply = await blurs.sop.apply(op);
    change((edit) => ({ ...edit, note: reply.ok ? '' : reply.error }));
    return reply;
  }

  /** It has its place among the marks from the beginning, for the next key may be Undo. */
  async function changeBlurs(op: StepBlurOp, pairOf: (id: string) => BlurOpPair) {
    const blur = sendBlur(op).then((reply) => (reply.ok ? pairOf(reply.id ?? '') : null));
    change((edit) => withBlurChange(edit, blur));
    if ((await blur) === null) change((edit) => withoutBlurChange(edit, blur));
  }

  async function replay(blur: BlurChange, way: 'undo' | 'redo') {
    const pair = await blur;
    if (pair) await sendBlur(way === 'undo' ? pair.undo : pair.do);
  }

  return {
    get,
    subscribe,
    change,
    patch,
    turned,
    drawBlur: (key: string, box: Rect) =>
      changeBlurs({ op: 'box', key, box, mode: blurs.get().where }, (id) => ({
        do: { op: 'unremove', id, whole: true },
        undo: { op: 'remove', id, whole: true },
      })),
    removeBlurHere: (ops: BlurOpPair) => changeBlurs(ops.do, () => ops),

    /** The rest is simply not handed over. */
    takeBlursBack() {
      const changes = get().edit.undo.flatMap(({ blur }) => blur ?? []);
      const takeBack = async () => {
        for (const blur of changes.toReversed()) await replay(blur, 'undo');
      };
      if (changes.length > 0) void openSop.expect(takeBack());
    },

    travel(way: 'undo' | 'redo') {
      const blur = get().edit[way].at(-1)?.blur;
      change((edit) => travel(edit, way));
      // A framing may have gone before it, and ends what could be redone.
      const hasGone = get().edit[way === 'undo' ? 'redo' : 'undo'].at(-1)?.blur === blur;
      if (blur && hasGone) void openSop.expect(replay(blur, way));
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
