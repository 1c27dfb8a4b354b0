// What the page itself knows about blurs, beside the two sessions: the words that wait to be masked, and where the
// user is looking.

import type { AppBridge } from '../../shared/bridge-objects.ts';
import type { Clock } from '../../shared/clock.ts';
import type { Rect } from '../../shared/rects.ts';
import type { BlurGateState, BlurMode } from '../../shared/requests/step-blur.ts';
import { type HeldPaths, heldPhrasesByPath, type MaskChange, type PhrasesByPath } from '../rules/blur/text-blurs.ts';
import { createBlurSession } from './blur-session.ts';
import { createStore, watchStore } from './store.ts';

export type GateAnswer = 'clear' | 'anyway' | null;

export interface BlurGateQuestion {
  /** "steps": the pictures of the open SOP are being read, and it goes on by itself. */
  start: Exclude<BlurGateState, 'clear'> | 'steps';
  answer(answer: GateAnswer): void;
}

export interface BlursState {
  /** For the next box that is drawn. */
  where: BlurMode;
  /** The place that each row was last stepped to, and the cover to point at there. `n` rises with every step. */
  places: ReadonlyMap<string, string>;
  mark: { key: string; box: Rect; n: number } | null;
  gateQuestion: BlurGateQuestion | null;

  // Of the open SOP.
  held: HeldPaths;
  /** What `held` and the rows come to. It stays the same record while that does not change. */
  masks: PhrasesByPath;
  /** What the last writing of blurs could not hide. */
  notice: string;

  // Of the capture.
  queued: readonly string[];
  replaced: ReadonlyMap<string, readonly MaskChange[]>;
}

export type BlursStore = ReturnType<typeof createBlursStore>;

export function createBlursStore(bridge: AppBridge, clock: Clock) {
  const { set, ...store } = createStore<BlursState>({
    where: 'everywhere',
    places: new Map(),
    mark: null,
    gateQuestion: null,
    held: new Map(),
    masks: new Map(),
    notice: '',
    queued: [],
    replaced: new Map(),
  });
  const capture = createBlurSession('capture', bridge, clock);
  const sop = createBlurSession('sop', bridge, clock);
  let isWriting = false;

  /** Holds end with their rows. */
  function setHeld(from: HeldPaths): void {
    const rows = sop.get().view?.rows ?? [];
    const held = new Map([...from].filter(([id]) => rows.some((row) => row.id === id)));
    const masks = heldPhrasesByPath(held, rows);
    if (held.size === 0 && store.get().held.size === 0) return;
    const isSame = JSON.stringify([...masks]) === JSON.stringify([...store.get().masks]);
    set({ held, ...(!isSame && { masks }) });
  }

  watchStore(
    sop,
    ({ view }) => view,
    () => setHeld(store.get().held),
  );

  return {
    ...store,
    capture,
    sop,
    setWhere: (where: BlurMode) => set({ where }),
    setGateQuestion: (gateQuestion: BlurGateQuestion | null) => set({ gateQuestion }),
    setNotice: (notice: string) => set({ notice }),
    setQueued: (queued: readonly string[]) => set({ queued }),
    setReplaced: (rowId: string, changes: readonly MaskChange[]) =>
      set({ replaced: new Map(store.get().replaced).set(rowId, changes) }),
    /** Row ids begin anew with each session. */
    forgetRows: (ofCapture: boolean) =>
      set({ places: new Map(), mark: null, ...(ofCapture ? { replaced: new Map() } : { notice: '' }) }),

    stepTo(rowId: string, key: string, box: Rect | undefined) {
      const { places, mark } = store.get();
      set({ places: new Map(places).set(rowId, key), mark: box ? { key, box, n: (mark?.n ?? 0) + 1 } : null });
    },

    setHeld,

    /** What changes meanwhile are pictures that the session itself has made. */
    whileWriting(work: () => void): void {
      isWriting = true;
      work();
      isWriting = false;
    },
    isWriting: () => isWriting,
  };
}
