// What waits in Review as last listed, and what the user has done in the hall: opened, picked, searched.

import { listOf, parseJson, textOr } from '../../shared/plain.ts';
import type { Arrivals, ReviewScope } from '../../shared/requests/review.ts';
import { recall, remember } from './page-storage.ts';
import { createStore } from './store.ts';

const REVIEWED_KEY = 'ostrel.arrivals.reviewed';
const MAX_REVIEWED = 2000;

export interface ReviewState extends Arrivals {
  scope: ReviewScope | null;
  /** A listing has answered. */
  listed: boolean;
  /** Why the newest one failed. The cards are those of the last that did not. */
  error: string | null;
  /** By picture key: its address, or null when there is none. Absent until it is answered. */
  thumbs: ReadonlyMap<string, string | null>;
  /** Of each arrival that the user has read, the `updatedAt` of that text. */
  reviewed: ReadonlyMap<string, string>;
  /** The arrivals and processes with a request under way, and "group". */
  busy: ReadonlySet<string>;
  /** The arrival to point out. */
  fresh: string | null;
  search: string;
  selection: readonly string[];
  processName: string;
  openGroups: readonly string[];
}

export type ReviewStore = ReturnType<typeof createReviewStore>;

const UNLISTED: Omit<ReviewState, 'reviewed' | 'busy'> = {
  scope: null,
  listed: false,
  error: null,
  items: [],
  processes: [],
  thumbs: new Map(),
  fresh: null,
  search: '',
  selection: [],
  processName: '',
  openGroups: [],
};

const toggled = (ids: readonly string[], id: string) =>
  ids.includes(id) ? ids.filter((one) => one !== id) : [...ids, id];

/** Each "<id> <updatedAt> <reader>": people who share a computer share the list, but not what they have read. */
const recallReadings = () => listOf(parseJson(recall(REVIEWED_KEY) ?? '')).map((one) => textOr(one).split(' '));

export function createReviewStore(readerId: () => string) {
  const { set, ...store } = createStore<ReviewState>({ ...UNLISTED, reviewed: new Map(), busy: new Set() });
  const askedThumbs = new Map<string, symbol>();
  /** Whether this visit to the hall has had something to show. */
  let hadArrivals = false;

  return {
    ...store,
    enterHall() {
      hadArrivals = false;
      const mine = recallReadings().filter(([, , reader]) => reader === readerId());
      set({ reviewed: new Map(mine.map(([id = '', updatedAt = '']) => [id, updatedAt])) });
    },
    /** Answers whether the last of what this visit showed has gone. */
    show(scope: ReviewScope, { items, processes }: Arrivals): boolean {
      const selection = store.get().selection.filter((id) => items.some((item) => item.id === id));
      set({ scope, items, processes, selection, listed: true, error: null });
      const had = hadArrivals;
      hadArrivals = items.length + processes.length > 0;
      return had && !hadArrivals;
    },
    listingFailed: (error: string) => set({ error }),
    /** For another library or user. */
    forget() {
      askedThumbs.clear();
      set(UNLISTED);
    },

    /** Null when it was asked for before; else it takes the answer, unless the SOP has changed meanwhile. */
    beginThumb(key: string, request: string): ((src: string | null) => void) | null {
      if (askedThumbs.has(request)) return null;
      const asking = Symbol(request);
      askedThumbs.set(request, asking);
      return (src) => {
        if (askedThumbs.get(request) === asking) set({ thumbs: new Map(store.get().thumbs).set(key, src) });
      };
    },
    /** The SOP was written to here, and its picture may show what a blur hides now. */
    dropThumbs(id: string) {
      const isOther = (key: string) => !key.startsWith(`${id}/`);
      for (const request of askedThumbs.keys()) if (!isOther(request)) askedThumbs.delete(request);
      set({ thumbs: new Map([...store.get().thumbs].filter(([key]) => isOther(key))) });
    },
    markReviewed(id: string, updatedAt: string) {
      const reading = [id, updatedAt, readerId()];
      const others = recallReadings().filter(([other, , reader]) => other !== id || reader !== readerId());
      remember(REVIEWED_KEY, JSON.stringify([...others, reading].slice(-MAX_REVIEWED).map((one) => one.join(' '))));
      set({ reviewed: new Map(store.get().reviewed).set(id, updatedAt) });
    },
    async whileBusy<T>(key: string, work: () => Promise<T>): Promise<T> {
      set({ busy: new Set(store.get().busy).add(key) });
      return work().finally(() => set({ busy: store.get().busy.difference(new Set([key])) }));
    },

    setFresh: (fresh: string | null) => set({ fresh }),
    setSearch: (search: string) => set({ search }),
    toggleSelected: (id: string) => set({ selection: toggled(store.get().selection, id) }),
    setProcessName: (processName: string) => set({ processName }),
    clearSelection: () => set({ selection: [], processName: '' }),
    toggleGroup: (id: string) => set({ openGroups: toggled(store.get().openGroups, id) }),
  };
}
