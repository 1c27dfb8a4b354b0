// The page's end of one blur session of the main process: it hands over the pictures, sends the user's operations,
// and keeps asking how things stand.

import type { AppBridge } from '../../shared/bridge-objects.ts';
import type { Cancel, Clock } from '../../shared/clock.ts';
import { failure } from '../../shared/reply.ts';
import type { BlurOpReply, BlurPhoto, BlurScope, StepBlurOp, StepBlurView } from '../../shared/requests/step-blur.ts';
import { blurBoxesSignature } from '../rules/blur/view.ts';
import { createStore } from './store.ts';

const BLUR_POLL_MS = 700;
const NOT_CHANGED = failure('That blur could not be changed.');

export interface BlurSessionState {
  /** Null while the session is not open. It stays the same record while nothing changes. */
  view: StepBlurView | null;
  /** "sop": the covered pictures by key, for showing only. */
  previews: ReadonlyMap<string, { signature: string; url: string | null }>;
  /** The user's operations that are still on their way: a first box waits until the session has taken in all pictures. */
  coming: readonly StepBlurOp[];
}

/** One opening. Replies that come after its end are dropped. */
interface Activation {
  opened: Promise<boolean>;
  /** Settles when the session holds the pictures as the page last gave them. */
  photosTaken: Promise<unknown>;
  operations: Set<Promise<unknown>>;
  viewText: string;
  isFetchingPreviews: boolean;
  cancelPoll?: Cancel;
}

export type BlurSession = ReturnType<typeof createBlurSession>;

export function createBlurSession(scope: BlurScope, bridge: AppBridge, clock: Clock) {
  const { set, ...store } = createStore<BlurSessionState>({ view: null, previews: new Map(), coming: [] });
  let current: Activation | null = null;

  const isOpen = async (own: Activation | null) => own !== null && (await own.opened) && own === current;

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
    const reply = (await isOpen(own)) ? await bridge.stepBlurState(scope).catch(() => null) : null;
    const text = JSON.stringify(reply);
    if (own && own === current && reply?.ok && text !== own.viewText) {
      own.viewText = text;
      set({ view: reply });
      if (scope === 'sop' && !own.isFetchingPreviews) void fetchPreviews(own);
    }
    return store.get().view;
  }

  async function poll(own: Activation): Promise<void> {
    if (!(await isOpen(own))) return;
    await refresh();
    if (own === current) own.cancelPoll = clock.after(BLUR_POLL_MS, () => void poll(own));
  }

  function close(): void {
    if (!current) return;
    current.cancelPoll?.();
    current = null;
    set({ view: null, previews: new Map(), coming: [] });
    bridge.stepBlurClose(scope).catch(() => {});
  }

  function setPhotos(photos: BlurPhoto[] | null): void {
    const own = current;
    if (!own) return;
    async function hand(): Promise<void> {
      if (!(await isOpen(own))) return;
      await bridge.stepBlurPhotos(scope, photos).catch(() => {});
      void refresh();
    }
    // Sent at once: it must be there before the save that brings a new picture. The session takes them in turn.
    own.photosTaken = Promise.all([own.photosTaken, hand()]);
  }

  /** Gives how many blurs it begins with, which a crash had left unwritten. */
  async function open(photos: BlurPhoto[] | null, sop?: string): Promise<number> {
    close();
    const reply = bridge.stepBlurOpen(scope, sop).catch(() => null);
    const opened = reply.then((answer) => answer?.ok === true);
    current = { opened, photosTaken: opened, operations: new Set(), viewText: '', isFetchingPreviews: false };
    setPhotos(photos);
    void poll(current);
    const answer = await reply;
    return (answer?.ok && answer.restored) || 0;
  }

  async function send(own: Activation | null, op: StepBlurOp): Promise<BlurOpReply> {
    // A box is meant for the picture that the user saw, which may just have been turned.
    if ('key' in op) await own?.photosTaken;
    if (!(await isOpen(own))) return NOT_CHANGED;
    const reply = await bridge.stepBlurOp(scope, op).catch(() => NOT_CHANGED);
    await refresh();
    return reply;
  }

  function apply(op: StepBlurOp): Promise<BlurOpReply> {
    const own = current;
    if (own && op.op !== 'need') set({ coming: [...store.get().coming, op] });
    const sending = send(own, op).finally(() => {
      own?.operations.delete(sending);
      if (op.op !== 'need') set({ coming: store.get().coming.filter((one) => one !== op) });
    });
    if (op.op !== 'need') own?.operations.add(sending);
    return sending;
  }

  return {
    ...store,
    ...{ open, close, setPhotos, refresh, apply },
    /** The operations that are on their way. */
    operations: () => [...(current?.operations ?? [])],
    photosTaken: () => current?.photosTaken,
    bake: () => bridge.stepBlurBake(scope),
  };
}
