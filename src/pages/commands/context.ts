// How components reach the stores and commands of their window.

import { createContext, use } from 'react';
import type { LibraryRights } from '../rules/rights.ts';
import { useStore } from '../state/store.ts';
import type { App } from './app.ts';

/**
 * Null stands for "no provider above", which useApp turns into an error.
 */
export const AppContext = createContext<App | null>(null);

export function useApp(): App {
  const app = use(AppContext);
  if (!app) throw new Error('This component must stand inside AppRoot.');
  return app;
}

/**
 * The selector picks out the rights, so other changes in the library store need not draw the
 * component again.
 */
export function useLibraryRights(): LibraryRights {
  return useStore(useApp().stores.library, (library) => library.rights);
}
