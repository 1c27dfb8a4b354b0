// The screens' pictures as recorded; the page draws the hatch itself. Full ones are held for a few screens around the
// current one, thumbnails for all.

import type { AppBridge } from '../../../shared/bridge-objects.ts';
import type { Clock } from '../../../shared/clock.ts';
import type { Size } from '../../../shared/rects.ts';
import { createStore } from '../store.ts';

const FULL_KEPT = 10;
/** More would only make the picture that is looked at wait behind them. */
const THUMBS_AT_A_TIME = 3;
const RETRY_MS = { first: 1500, most: 15_000 };

/** `w` and `h` are the screen's full size, also for a thumbnail. */
export interface ScreenPicture extends Size {
  src: string;
}

type Kind = 'full' | 'thumb';
export type Pictures = Record<Kind, ReadonlyMap<number, ScreenPicture>>;

export const reviewPictureOf = ({ full, thumb }: Pictures, t: number) => full.get(t) ?? thumb.get(t);

export type ScreenPictures = ReturnType<typeof createScreenPictures>;

export function createScreenPictures(
  frames: readonly number[],
  bridge: Pick<AppBridge, 'videoImportPrivacyFrame'>,
  clock: Clock,
) {
  const { set, ...store } = createStore<Pictures>({ full: new Map(), thumb: new Map() });
  const inFlight: Record<Kind, Map<number, Promise<void>>> = { full: new Map(), thumb: new Map() };
  /** Not asked for again before the next retry. */
  const failed = new Set<string>();
  let cancelRetry: (() => void) | null = null;
  let [current, retryMs, isClosed] = [0, RETRY_MS.first, false];

  function retryLater(kind: Kind, t: number): void {
    failed.add(kind + t);
    if (cancelRetry) return;
    cancelRetry = clock.after(retryMs, () => {
      cancelRetry = null;
      failed.clear();
      askForMissing();
    });
    retryMs = Math.min(RETRY_MS.most, retryMs * 2);
  }

  async function fetchPicture(kind: Kind, t: number): Promise<void> {
    const reply = await bridge.videoImportPrivacyFrame(t, { thumb: kind === 'thumb' }).catch(() => null);
    inFlight[kind].delete(t);
    if (isClosed) return;
    if (reply?.ok) {
      retryMs = RETRY_MS.first;
      const held = new Map(store.get()[kind]).set(t, {
        src: `data:image/jpeg;base64,${reply.image}`,
        w: reply.w,
        h: reply.h,
      });
      set({ [kind]: kind === 'full' ? new Map([...held].slice(-FULL_KEPT)) : held });
    } else retryLater(kind, t);
    askForMissing();
  }

  function ask(kind: Kind, t: number): Promise<void> {
    const asking = inFlight[kind].get(t) ?? fetchPicture(kind, t);
    inFlight[kind].set(t, asking);
    return asking;
  }

  function askForMissing(): void {
    const nearestFirst = frames.map((t, at) => ({ t, away: Math.abs(at - current) })).sort((a, b) => a.away - b.away);
    const missing = (kind: Kind) =>
      nearestFirst.filter(({ t }) => !store.get()[kind].has(t) && !inFlight[kind].has(t) && !failed.has(kind + t));
    for (const { t } of missing('full').filter(({ away }) => away <= 1)) void ask('full', t);
    for (const { t } of missing('thumb').slice(0, THUMBS_AT_A_TIME - inFlight.thumb.size)) void ask('thumb', t);
  }

  return {
    ...store,
    lookAt(index: number) {
      current = index;
      askForMissing();
    },
    /** Any picture of this screen, asked for now if there is none. */
    async need(t: number): Promise<ScreenPicture | undefined> {
      if (!reviewPictureOf(store.get(), t)) await ask('full', t);
      return reviewPictureOf(store.get(), t);
    },
    close() {
      isClosed = true;
      cancelRetry?.();
    },
  };
}
