// The page's end of one blur session of the main process: it hands over the pictures, sends the user's operations,
// and keeps asking how things stand.

import type { AppBridge } from '../../shared/bridge-objects.ts';
import type { Cancel, Clock } from '../../shared/clock.ts';
import { failure } from '../../shared/reply.ts';
import type { BlurOpReply, BlurPhoto, BlurScope, StepBlurOp, StepBlurView } from '../../shared/requests/step-blur.ts';
import { blurBoxesSignature, turnCoverBox } from '../rules/blur/view.ts';
import { createStore } from './store.ts';

const BLUR_POLL_MS = 700;
const NOT_CHANGED = failure('That blur could not be changed.');

export interface BlurSessionState {
  /** Null while the session is not open. It stays the same record while nothing changes. */
  view: StepBlurView | null;
  /** "sop": the covered pictures by key, for showing only. */
  previews: ReadonlyMap<string, { signature: string; url: string | null }>;
  /** The user's operations that are still on their way: a box waits until its picture is open. */
  coming: readonly ComingOp[];
}
/** `turns`: those that its picture has made since. */
interface ComingOp {
  op: StepBlurOp;
  turns: number;
}

/** One opening. Replies that come after its end are dropped. */
interface Activation {
  opened: Promise<boolean>;
  operations: Set<Promise<unknown>>;
  /** By key, as the session was told last. */
  turns: Map<string, number>;
  /** Rises with all that the page says. A view that was asked for before that is out of date. */
  saidNo: number;
  viewText: string;
  isFetchingPreviews: boolean;
  cancelPoll?: Cancel;
}

export type BlurSession = ReturnType<typeof createBlurSession>;

export function createBlurSession(scope: BlurScope, bridge: AppBridge, clock: Clock) {
  const { set, ...store } = createStore<BlurSessionState>({ view: null, previews: new Map(), coming: [] });
  let current: Activation | null = null;

  /** One at a time, and each is shown as it comes. */
  async function fetchPreviews(own: Activation): Promise<void> {
    own.isFetchingPreviews = true;
    while (own === current) {
      const { view, previews } = store.get();
      const isStale = (key: string) => blurBoxesSignature(view, key) !== (previews.get(key)?.signature ?? null);
      const key = [...previews.keys(), ...Object.keys(view?.covers ?? {})].find(isStale);
      if (key === undefined) break;
      const signature = blurBoxesSignature(view, key);
      const reply = signature === null ? null : await bridge.stepBlurPreview(scope, key).catch(() => null);
      const url = reply?.ok && reply.image ? `data:image/jpeg;base64,${reply.image}` : null;
      const next = new Map(previews);
      if (signature === null) next.delete(key);
      else next.set(key, { signature, url });
      if (own === current) set({ previews: next });
    }
    own.isFetchingPreviews = false;
  }

  /** When the request fails, the last view stands. */
  async function refresh(): Promise<StepBlurView | null> {
    const own = current;
    for (let saidNo = -1; own && own === current && saidNo !== own.saidNo; ) {
      saidNo = own.saidNo;
      const reply = await tell(own, () => bridge.stepBlurState(scope)).catch(() => null);
      if (own === current && saidNo === own.saidNo && reply?.ok) show(own, reply);
    }
    return store.get().view;
  }

  function show(own: Activation, view: StepBlurView): void {
    const text = JSON.stringify(view);
    if (text === own.viewText) return;
    own.viewText = text;
    set({ view });
    if (scope === 'sop' && !own.isFetchingPreviews) void fetchPreviews(own);
  }

  async function poll(own: Activation): Promise<void> {
    if (!(await own.opened)) return;
    await refresh();
    if (own === current) own.cancelPoll = clock.after(BLUR_POLL_MS, () => void poll(own));
  }

  function close(cancelled = false): void {
    if (!current) return;
    current.cancelPoll?.();
    current = null;
    set({ view: null, previews: new Map(), coming: [] });
    bridge.stepBlurClose(scope, cancelled).catch(() => {});
  }

  /** Everything goes at once and in the order in which it was said: a box is meant for the picture as it was then. */
  async function tell<Reply>(own: Activation, ask: () => Promise<Reply>): Promise<Reply | null> {
    return (await own.opened) && own === current ? ask() : null;
  }

  /** A turned picture has its covers in the same paint. */
  function turnCovers(own: Activation, photos: readonly BlurPhoto[]): void {
    const turns = new Map<string, number>();
    for (const { key, turns: now = 0 } of photos) {
      const before = own.turns.get(key) ?? now;
      if (now !== before) turns.set(key, now - before);
      own.turns.set(key, now);
    }
    if (turns.size === 0) return;
    const { view, coming } = store.get();
    const covers = Object.entries(view?.covers ?? {}).map(([key, on]) => {
      return [key, on.map((cover) => ({ ...cover, box: turnCoverBox(cover.box, turns.get(key) ?? 0) }))];
    });
    own.viewText = '';
    set({
      view: view && { ...view, covers: Object.fromEntries(covers) },
      coming: coming.map((one) => ({ ...one, turns: one.turns + (turns.get('key' in one.op ? one.op.key : '') ?? 0) })),
    });
  }

  function setPhotos(photos: BlurPhoto[] | null, sop?: string): void {
    const own = current;
    if (!own) return;
    own.saidNo++;
    turnCovers(own, photos ?? []);
    void tell(own, () => bridge.stepBlurPhotos(scope, photos, sop))
      .catch(() => {})
      .then(refresh);
  }

  /** Gives how many blurs it begins with, which a crash had left unwritten. */
  async function open(photos: BlurPhoto[] | null, sop?: string): Promise<number> {
    close();
    const reply = bridge.stepBlurOpen(scope, sop).catch(() => null);
    const opened = reply.then((answer) => answer?.ok === true);
    current = { opened, operations: new Set(), turns: new Map(), saidNo: 0, viewText: '', isFetchingPreviews: false };
    setPhotos(photos);
    void poll(current);
    const answer = await reply;
    return (answer?.ok && answer.restored) || 0;
  }

  async function send(own: Activation, op: StepBlurOp): Promise<BlurOpReply> {
    const reply = await tell(own, () => bridge.stepBlurOp(scope, op)).catch(() => null);
    if (reply) await refresh();
    return reply ?? NOT_CHANGED;
  }

  async function apply(op: StepBlurOp): Promise<BlurOpReply> {
    const own = current;
    if (!own) return NOT_CHANGED;
    const sending = send(own, op);
    if (op.op === 'need') return sending;
    own.saidNo++;
    own.operations.add(sending);
    set({ coming: [...store.get().coming, { op, turns: 0 }] });
    const reply = await sending;
    own.operations.delete(sending);
    set({ coming: store.get().coming.filter((one) => one.op !== op) });
    return reply;
  }

  return {
    ...store,
    open,
    close,
    setPhotos,
    refresh,
    apply,
    /** The operations that are on their way. */
    operations: () => [...(current?.operations ?? [])],
    bake: (anyway = false) => bridge.stepBlurBake(scope, anyway),
  };
}
