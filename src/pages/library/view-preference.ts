// Cards or list: the one choice of the library browser that outlives the window.

export type LibraryView = 'cards' | 'list';

const KEY = 'ostrel_library_view';

export function loadLibraryViewPref(): LibraryView {
  try {
    return localStorage.getItem(KEY) === 'list' ? 'list' : 'cards';
  } catch {
    return 'cards';
  }
}

export function saveLibraryViewPref(view: LibraryView): void {
  try {
    localStorage.setItem(KEY, view);
  } catch {
    // The choice then holds for this window only.
  }
}
