// What lies over the screens: one panel at a time, the walkthrough, and the cards that fill the wait for a build.

import type { Cancel, Clock } from '../../shared/clock.ts';
import type { ExportKind } from '../../shared/export.ts';
import type { LibraryMoveProgress } from '../../shared/requests/storage.ts';
import type { ExportNews } from '../rules/export-news.ts';
import { closeOverlay, type Overlay, toggleOverlay } from '../rules/screens.ts';
import { createStore } from './store.ts';

const BUILD_READY_MS = 1300;
const BUILD_CLOSE_MS = 350;

export type BuildPhase = 'hidden' | 'building' | 'ready' | 'closing';

export interface ExportTarget {
  id: string;
  /** Of an earlier version. */
  versionId: string | null;
  /** The code of the language that it is written in. */
  language: string;
  /** Why it was not exported a moment ago. */
  refusal?: string;
}

const NOTHING_TYPED = { request: '', subject: '', message: '' };
export type TypedFeedback = typeof NOTHING_TYPED;

export interface OverlaysState {
  overlay: Overlay | null;
  /** What stands in the feedback panel's fields. It outlasts the panel. */
  feedback: TypedFeedback;
  /** What the export dialog was last opened for. */
  exportTarget: ExportTarget | null;
  /** What is being exported, with the news of it. */
  exporting: Readonly<Partial<Record<ExportKind, ExportNews>>>;
  /** Until the main process has answered, the panel stays and nothing else can be touched. */
  changingLibrary: boolean;
  /** Counts the changes that ended, for whoever shows where the library lives. */
  libraryChanges: number;
  /** The identity of a library that is about to be opened is coming down from the cloud. */
  libraryDownloading: boolean;
  /** How far the copy is while the library moves. */
  libraryMove: LibraryMoveProgress | null;
  introShowing: boolean;
  playingCards: boolean;
  /** In any phase but "hidden" the build holds the page. */
  build: BuildPhase;
  /** What was built opens in the reader next. */
  buildOpens: boolean;
}

export type OverlaysStore = ReturnType<typeof createOverlaysStore>;

export function createOverlaysStore(clock: Clock) {
  const { set, ...store } = createStore<OverlaysState>({
    overlay: null,
    feedback: NOTHING_TYPED,
    exportTarget: null,
    exporting: {},
    changingLibrary: false,
    libraryChanges: 0,
    libraryDownloading: false,
    libraryMove: null,
    introShowing: false,
    playingCards: false,
    build: 'hidden',
    buildOpens: false,
  });
  let cancelPhase: Cancel | undefined;

  function show(overlay: Overlay | null) {
    if (!store.get().changingLibrary) set({ overlay });
  }

  function enter(build: BuildPhase) {
    cancelPhase?.();
    if (build === 'ready') cancelPhase = clock.after(BUILD_READY_MS, () => enter('closing'));
    if (build === 'closing') cancelPhase = clock.after(BUILD_CLOSE_MS, () => enter('hidden'));
    set({ build });
  }

  return {
    ...store,
    open: (name: Overlay) => show(name),
    toggle: (name: Overlay) => show(toggleOverlay(store.get().overlay, name)),
    /** Without a name, whichever is open. */
    close: (name?: Overlay) => show(name ? closeOverlay(store.get().overlay, name) : null),
    typeFeedback: (change: Partial<TypedFeedback>) => set({ feedback: { ...store.get().feedback, ...change } }),
    forgetFeedback: () => set({ feedback: NOTHING_TYPED }),
    openExport(exportTarget: ExportTarget) {
      set({ exportTarget });
      show('export');
    },
    /** Without news, that export has ended. */
    setExporting: (kind: ExportKind, news?: ExportNews) =>
      set({ exporting: { ...store.get().exporting, [kind]: news } }),
    libraryChangeStarted: () => set({ changingLibrary: true }),
    libraryChangeEnded: () => set({ changingLibrary: false, libraryChanges: store.get().libraryChanges + 1 }),
    setLibraryDownloading: (libraryDownloading: boolean) => set({ libraryDownloading }),
    setLibraryMove: (libraryMove: LibraryMoveProgress | null) => set({ libraryMove }),
    setIntroShowing: (introShowing: boolean) => set({ introShowing }),
    setPlayingCards: (playingCards: boolean) => set({ playingCards }),
    /** For the next person at this computer. */
    closeAll: () => set({ overlay: null, introShowing: false, playingCards: false }),
    buildStarted: () => enter('building'),
    buildEnded(hasSop: boolean, buildOpens = false) {
      set({ buildOpens });
      if (store.get().build === 'building') enter(hasSop ? 'ready' : 'hidden');
    },
  };
}
