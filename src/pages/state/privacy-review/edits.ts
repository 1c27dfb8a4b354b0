// What the user does to the review, on its way to the main process. A drawn box is hatched at once and stays in sight
// until the review holds it; and Continue never overtakes anything that the user has done.

import type { AppBridge } from '../../../shared/bridge-objects.ts';
import type { DrawnNote, PrivacyOp } from '../../../shared/privacy-review.ts';
import { type Rect, scaleBox } from '../../../shared/rects.ts';
import { failure } from '../../../shared/reply.ts';
import type { PrivacyOpReply } from '../../../shared/requests/video-privacy.ts';
import { notAddedSentence } from '../../rules/privacy-review/texts.ts';
import type { ToastAction } from '../../ui/Toast.tsx';
import { createStore } from '../store.ts';
import { reviewPictureOf, type ScreenPictures } from './pictures.ts';

const NO_ANSWER = failure('The import did not answer.');
const NO_PICTURE = failure('Its screen has not loaded yet.');

/** A box that the page's copy of the review does not hold yet. */
export interface DrawnBox {
  k: number;
  t: number;
  /** In fractions of the picture. */
  rect: Rect;
  /** For its screen's picture. */
  waits?: boolean;
  /** Of its blur, once the main process has added it. */
  id?: string;
  /** Why it is held back. */
  error?: string;
}

interface EditsDeps {
  bridge: Pick<AppBridge, 'videoImportPrivacyOp' | 'videoImportPrivacyDone'>;
  pictures: Pick<ScreenPictures, 'get' | 'subscribe' | 'need'>;
  toast(message: string, action?: ToastAction): void;
}

export function createEdits({ bridge, pictures, toast }: EditsDeps) {
  const { set, ...store } = createStore<{ drawn: DrawnBox[]; finishing: boolean }>({ drawn: [], finishing: false });
  const onTheWay = new Set<Promise<PrivacyOpReply>>();
  let boxesDrawn = 0;

  const heldBoxes = () => store.get().drawn.filter(({ error }) => error);
  const put = (box: DrawnBox) => set({ drawn: store.get().drawn.map((old) => (old.k === box.k ? box : old)) });
  const ask = (op: PrivacyOp) => bridge.videoImportPrivacyOp(op).catch(() => NO_ANSWER);
  const note = (t: number, why: DrawnNote) => void ask({ op: 'drawn-note', t, why });

  function tracked(work: Promise<PrivacyOpReply>): Promise<PrivacyOpReply> {
    const ending = work.finally(() => onTheWay.delete(ending));
    onTheWay.add(ending);
    return ending;
  }

  async function sendInTurn(ops: PrivacyOp[]): Promise<PrivacyOpReply> {
    let reply: PrivacyOpReply = { ok: true };
    for (const op of ops) if (reply.ok) reply = await ask(op);
    if (!reply.ok) toast(reply === NO_ANSWER ? 'That could not be done.' : reply.error);
    return reply;
  }

  async function addBox({ k, t, rect }: DrawnBox): Promise<PrivacyOpReply> {
    put({ k, t, rect });
    const picture = await pictures.need(t);
    const box = picture && scaleBox(rect, picture.w, picture.h).map(Math.round);
    const reply = box ? await ask({ op: 'add-box', t, box }) : NO_PICTURE;
    put({ k, t, rect, ...(reply.ok ? { id: reply.blur?.id } : { error: reply.error }) });
    return reply;
  }

  function retryHeldBoxes(): void {
    for (const box of heldBoxes()) void tracked(addBox(box));
  }

  async function sendDrawn(box: DrawnBox): Promise<void> {
    const reply = await tracked(addBox(box));
    if (reply.ok || store.get().finishing) return;
    toast(`Kept here, not added yet: ${reply.error}`, { label: 'Try again', run: retryHeldBoxes });
  }

  function draw(t: number, rect: Rect): void {
    const box = { k: ++boxesDrawn, t, rect, waits: !reviewPictureOf(pictures.get(), t) };
    set({ drawn: [...store.get().drawn, box] });
    if (box.waits) note(t, 'waits-for-picture');
    else void sendDrawn(box);
  }

  const close = pictures.subscribe(() => {
    for (const box of store.get().drawn) if (box.waits && reviewPictureOf(pictures.get(), box.t)) void sendDrawn(box);
  });

  /** Whether all of it arrived, also what the user does meanwhile. */
  async function allHasArrived(): Promise<boolean> {
    retryHeldBoxes();
    const replies: PrivacyOpReply[] = [];
    for (;;) {
      for (const box of store.get().drawn) if (box.waits) void sendDrawn(box);
      if (onTheWay.size === 0) return replies.every(({ ok }) => ok);
      replies.push(...(await Promise.all(onTheWay)));
    }
  }

  async function finish(): Promise<void> {
    if (store.get().finishing) return;
    set({ finishing: true });
    const reply = (await allHasArrived()) ? await bridge.videoImportPrivacyDone().catch(() => failure('')) : null;
    if (reply?.ok) return;
    set({ finishing: false });
    const error = heldBoxes()[0]?.error;
    if (reply) toast(reply.error || 'The import could not continue.');
    else if (error) toast(notAddedSentence(heldBoxes().length, error), { label: 'Try again', run: finish });
  }

  return {
    ...store,
    draw,
    note,
    retryHeldBoxes,
    finish,
    close,
    /** The boxes that the main process is not known to have: whoever drew them believes that they hide something. */
    undelivered: () => store.get().drawn.filter(({ id }) => id === undefined),
    /** One after another, up to the first refusal, which is shown. The change itself comes back as a patch. */
    send: (...ops: PrivacyOp[]) => tracked(sendInTurn(ops)),
    dropBoxes(isDropped: (box: DrawnBox) => boolean) {
      if (store.get().drawn.some(isDropped)) set({ drawn: store.get().drawn.filter((box) => !isDropped(box)) });
    },
  };
}
