import type { App } from './app.ts';
import { goToPlace } from './leave.ts';

/** From a tag of the open SOP to the library's items that bear it. */
export async function showTagged(app: App, tag: string): Promise<void> {
  app.stores.library.searchTag(tag);
  await goToPlace(app, null);
}
