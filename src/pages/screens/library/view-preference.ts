// Cards or list: the one choice of the library browser that outlives the window.

import { recall, remember } from '../../state/page-storage.ts';

export type LibraryView = 'cards' | 'list';

const KEY = 'ostrel_library_view';

export const loadLibraryViewPref = (): LibraryView => (recall(KEY) === 'list' ? 'list' : 'cards');
export const saveLibraryViewPref = (view: LibraryView): void => remember(KEY, view);
