// The reader: the stack of SOPs the user has walked through, and what makes it load its SOP again.

import type { DocumentView } from '../../shared/sop-view.ts';
import { EMPTY_NAV, type ReaderNavStack } from '../rules/nav-stack.ts';
import { createStore } from './store.ts';

/** The document as the editor left it, so that the reader can show it before its own load answers. */
export interface Handback {
  id: string;
  doc: DocumentView;
}

export interface ReaderState {
  nav: ReaderNavStack;
  handback: Handback | null;
  reloadTick: number;
  /** The SOP whose text stands on the desk. */
  shownId: string | null;
  /** The SOP that is being loaded because Edit was pressed. */
  beginningEdit: string | null;
  /** The SOP to edit as soon as its download lands. */
  openAfterDownload: string | null;
  /** The SOP made here that was still blank when last seen. */
  blankDraftId: string | null;
}

export type ReaderStore = ReturnType<typeof createReaderStore>;

export function createReaderStore() {
  const { set, ...store } = createStore<ReaderState>({
    nav: EMPTY_NAV,
    handback: null,
    reloadTick: 0,
    shownId: null,
    beginningEdit: null,
    openAfterDownload: null,
    blankDraftId: null,
  });
  return {
    ...store,
    setNav: (nav: ReaderNavStack) => set({ nav }),
    setHandback: (handback: Handback | null) => set({ handback }),
    reload: () => set({ reloadTick: store.get().reloadTick + 1 }),
    setShown: (shownId: string | null) => set({ shownId }),
    setBeginningEdit: (beginningEdit: string | null) => set({ beginningEdit }),
    setOpenAfterDownload: (openAfterDownload: string | null) => set({ openAfterDownload }),
    setBlankDraft: (blankDraftId: string | null) => set({ blankDraftId }),
  };
}
