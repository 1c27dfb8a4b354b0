// Which windows may send requests at all: each is known by its page, with the kind of window it was opened as
// and the test that recognises the one page it is meant to show.

import type { DeskWindow, Page } from '../../desktop/desktop.ts';
import type { Surface } from '../../shared/channels.ts';

export interface RegisteredWindow {
  surface: Surface;
  isTrustedUrl(url: string): boolean;
}

export type WindowRegistry = ReturnType<typeof createWindowRegistry>;

export function createWindowRegistry() {
  const byPageId = new Map<number, RegisteredWindow>();

  return {
    /** Call it before the window's page loads. */
    register(window: DeskWindow, entry: RegisteredWindow): void {
      const { id } = window.page;
      const forget = () => byPageId.delete(id);
      byPageId.set(id, entry);
      window.page.on('destroyed', forget);
      window.on('closed', forget);
    },
    lookup: (page: Page): RegisteredWindow | null => byPageId.get(page.id) ?? null,
  };
}
