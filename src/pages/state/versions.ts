// The versions of the SOP that the reader shows: its history, the older version on the desk, and the side rail.

import type { NewVersionChoice, VersionHistory } from '../../shared/requests/versions.ts';
import type { DocumentView } from '../../shared/sop-view.ts';
import { recall, remember } from './page-storage.ts';
import { createStore } from './store.ts';

export type RailTab = 'history' | 'blurs';

/** A new version whose choices are still being made. Without a kind, that is asked first. */
export interface VersionDialog {
  token: string;
  label: string;
  versionKind?: NewVersionChoice['versionKind'];
}

/** Belongs to one SOP, and goes when the reader shows another. */
interface OfOneSop {
  history: VersionHistory | null;
  viewed: { id: string; doc: DocumentView } | null;
  downloading: string | null;
  error: string;
}

export interface VersionsState extends OfOneSop {
  token: string | null;
  /** A command that changes versions is under way. */
  busy: boolean;
  dialog: VersionDialog | null;
  /** Null while the rail is collapsed. */
  railTab: RailTab | null;
}

export type VersionsStore = ReturnType<typeof createVersionsStore>;

const RAIL_KEY = 'ostrel_right_rail';
const OLDER_RAIL_KEY = 'ostrel_history_rail_collapsed';

export const NOTHING_KNOWN: OfOneSop = Object.freeze({ history: null, viewed: null, downloading: null, error: '' });

function readRailTab(): RailTab | null {
  const stored = recall(RAIL_KEY);
  if (stored === 'history' || stored === 'blurs') return stored;
  return stored === 'none' || recall(OLDER_RAIL_KEY) === '1' ? null : 'history';
}

export function createVersionsStore() {
  const { set, ...store } = createStore<VersionsState>({
    ...NOTHING_KNOWN,
    token: null,
    busy: false,
    dialog: null,
    railTab: readRailTab(),
  });
  return {
    ...store,
    follow: (token: string | null) => set({ ...NOTHING_KNOWN, token }),
    /** An answer about an SOP that is no longer shown is dropped. */
    learn(token: string, news: Partial<OfOneSop>) {
      if (store.get().token === token) set(news);
    },
    setBusy: (busy: boolean) => set({ busy }),
    setDialog: (dialog: VersionDialog | null) => set({ dialog }),
    showRailTab(railTab: RailTab | null) {
      set({ railTab });
      remember(RAIL_KEY, railTab ?? 'none');
    },
  };
}
