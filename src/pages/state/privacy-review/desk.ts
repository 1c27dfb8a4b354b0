// Everything that the review screen holds while it is open: the view of the review, where the user looks, the
// pictures and the edits. Its parts stand far apart on the screen, and all follow this.

import type { AppBridge } from '../../../shared/bridge-objects.ts';
import type { Clock } from '../../../shared/clock.ts';
import { counted } from '../../../shared/counted.ts';
import { clamp } from '../../../shared/numbers.ts';
import type { PrivacyOp, ReviewSnapshot } from '../../../shared/privacy-review.ts';
import type { OpenedReview } from '../../../shared/requests/video-privacy.ts';
import { type ReviewRow, type ReviewView, reviewView, stepAmong, stripMarks } from '../../rules/privacy-review/view.ts';
import type { ToastAction } from '../../ui/Toast.tsx';
import { createStore } from '../store.ts';
import { createEdits } from './edits.ts';
import { createScreenPictures } from './pictures.ts';

const FLASH_MS = 1000;
const JUST_READ_MS = 800;
const TOAST_MS = { plain: 3200, withAction: 6000 };

/** What shows for a moment only. Rows are named by one of their blurs, for rows join. */
interface Passing {
  toast: { message: string; action?: ToastAction } | null;
  /** In the list. */
  rowToShow: string | null;
  /** On the picture. */
  rowToFlash: string | null;
  justRead: number[] | null;
  /** The ids of boxes that were just added. */
  fresh: string[] | null;
}

interface DeskState extends Passing {
  view: ReviewView;
  /** The current screen's place among the screens, and its time. */
  index: number;
  t: number;
  selected: string | null;
}

/**
 * One op per blur in the row, since an op names a single blur: members `a` and `b` with `remove`
 * give two removals, in that order.
 */
const opsFor = ({ members }: ReviewRow, op: PrivacyOp): PrivacyOp[] => members.map((id) => ({ ...op, id }));

export type ReviewDesk = ReturnType<typeof createReviewDesk>;

export function createReviewDesk({ review: material, state }: OpenedReview, bridge: AppBridge, clock: Clock) {
  const { frames } = material;
  const { set, ...store } = createStore<DeskState>({
    view: reviewView(frames, state),
    index: 0,
    t: frames[0] ?? 0,
    selected: null,
    toast: null,
    rowToShow: null,
    rowToFlash: null,
    justRead: null,
    fresh: null,
  });
  const timers = new Map<keyof Passing, () => void>();
  const pictures = createScreenPictures(frames, bridge, clock);
  const edits = createEdits({ bridge, pictures, toast });
  // The last snapshot followed. `follow` compares the next one with it, and `dropAddedBoxes` looks
  // in it for the blurs of drawn boxes.
  let copy = state;

  // Shows a value and clears it after `ms`. Each field has one timer, and a new value cancels the
  // old one; otherwise a plain toast shown at 0 ms and replaced at 3000 ms would take its
  // successor away at 3200 ms.
  function briefly<Key extends keyof Passing>(key: Key, value: Passing[Key], ms = FLASH_MS): void {
    timers.get(key)?.();
    timers.set(
      key,
      clock.after(ms, () => set({ [key]: null })),
    );
    set({ [key]: value });
  }

  function toast(message: string, action?: ToastAction): void {
    // The toast goes before the action runs, so that a toast raised by the action itself is not
    // wiped.
    function run(): void {
      set({ toast: null });
      action?.run();
    }
    briefly('toast', { message, action: action && { ...action, run } }, action ? TOAST_MS.withAction : TOAST_MS.plain);
  }

  // Asks for the current screen only while its trust is `waiting`. A failed request is dropped
  // silently; the next move or newly read screen asks again if it still waits.
  function askToReadNext(): void {
    const { view, t } = store.get();
    if (view.trustOf(t) === 'waiting') bridge.videoImportPrivacyOp({ op: 'view', t }).catch(() => {});
  }

  // A place outside the list is pulled back to its ends, so the -1 of a failed `indexOf` leads to
  // screen 0. The store is set first because `askToReadNext` takes `t` from it.
  function goTo(wanted: number): void {
    const index = clamp(wanted, 0, frames.length - 1);
    set({ index, t: frames[index] });
    pictures.lookAt(index);
    askToReadNext();
  }

  /** A box's answer and its patch come in either order; it leaves when both are here. */
  function dropAddedBoxes(): void {
    // Boxes without an id yet, or whose blur is not in `copy`, yield an empty list, which
    // `flatMap` leaves out.
    const added = edits.get().drawn.flatMap(({ id }) => copy.blurs.find((blur) => blur.id === id)?.id ?? []);
    if (added.length === 0) return;
    briefly('fresh', added);
    edits.dropBoxes(({ id = '' }) => added.includes(id));
  }

  function follow(next: ReviewSnapshot): void {
    // Must come before `copy` is replaced, or nothing would count as new. With 3 read before and 3
    // and 7 now, this is [7].
    const justRead = [...new Set(next.read).difference(new Set(copy.read))];
    copy = next;
    set({ view: reviewView(frames, next) });
    dropAddedBoxes();
    if (justRead.length === 0) return;
    briefly('justRead', justRead, JUST_READ_MS);
    askToReadNext();
  }

  function showRowOn({ members: [id = ''] }: ReviewRow, t: number | undefined): void {
    set({ selected: id });
    if (t !== undefined) goTo(frames.indexOf(t));
    briefly('rowToFlash', id);
  }

  function removeRow(row: ReviewRow): void {
    void edits.send(...opsFor(row, { op: 'remove' }));
    async function undo(): Promise<void> {
      // The reply is that of the last op sent, so a restored row of several blurs is pointed out
      // by its last one.
      const reply = await edits.send(...opsFor(row, { op: 'restore' }));
      if (reply.ok && reply.blur) briefly('rowToShow', reply.blur.id);
    }
    const from = row.screens.length > 1 ? ` from ${counted(row.screens.length, 'screen')}` : '';
    toast(`Blur removed${from}`, { label: 'Undo', run: undo });
  }

  async function addTextBlur(text: string, words?: true): Promise<void> {
    const reply = await edits.send({ op: 'add-text', text, ...(words && { words }) });
    if (reply.ok && reply.existing && reply.blur) briefly('rowToShow', reply.blur.id);
  }

  edits.subscribe(dropAddedBoxes);
  // Opens on the screen of the first strip mark, or on screen 0 without marks; this also starts
  // the loading of pictures.
  goTo(stripMarks(store.get().view)[0]?.i ?? 0);

  return {
    ...store,
    material,
    pictures,
    edits,
    toast,
    goTo,
    follow,
    removeRow,
    addTextBlur,
    // A row in any state but `on` has all its blurs switched on.
    switchRow: (row: ReviewRow) => edits.send(...opsFor(row, { op: 'toggle', on: row.state !== 'on' })),
    selectRow: (row: ReviewRow) => showRowOn(row, row.screens.includes(store.get().t) ? undefined : row.first),
    goRowScreen: (row: ReviewRow, direction: 1 | -1) =>
      showRowOn(row, stepAmong(row.screens, store.get().t, direction)),
    close() {
      for (const cancel of timers.values()) cancel();
      edits.close();
      pictures.close();
    },
  };
}
