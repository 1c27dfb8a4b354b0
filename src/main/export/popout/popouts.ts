// Read-only windows that keep an SOP in view beside the work it describes: one for each SOP.

import type { DeskWindow, Page } from '../../../desktop/desktop.ts';
import { errorMessage } from '../../../shared/errors.ts';
import { FORMATS } from '../../../shared/export.ts';
import { fieldsOf, isOneOf, isRecord, listOf, textOrNull } from '../../../shared/plain.ts';
import { failure } from '../../../shared/reply.ts';
import type { ReplyOf } from '../../../shared/requests/declared.ts';
import type { Theme } from '../../../shared/requests/shell.ts';
import type { DocumentView } from '../../../shared/sop-view.ts';
import { INVALID_ID } from '../../documents/sentences.ts';
import type { GuardedHandle } from '../../gate/handle.ts';
import { isValidSlug } from '../../kit/safe-names.ts';
import { docIdOrNull } from '../../packages/ids.ts';
import { bringBack } from '../../shell/window/window-placement.ts';
import type { Exports } from '../export.ts';
import { pageChrome } from './page-chrome.ts';
import { BACKGROUNDS, openPopoutWindow, type PopoutWindowDeps, popoutAddress } from './popout-window.ts';

export interface PopoutDeps extends PopoutWindowDeps, Pick<Exports, 'branding' | 'exportSop'> {
  guardedHandle: GuardedHandle;
  /** Null while this is the current version, or when the current one does not open. */
  newerVersionOf(id: string): Promise<DocumentView | null>;
}

interface Popout {
  id: string;
  window: DeskWindow;
  doc: DocumentView;
  versionId: string | null;
}

const DETACHED = 'This viewer is no longer attached to a document.';

const themeOf = (payload: unknown): Theme => (fieldsOf(payload).theme === 'dark' ? 'dark' : 'light');

/** It goes from one of our pages to another; no file is found or written by what it says. */
const isView = (doc: unknown): doc is DocumentView => isRecord(doc) && listOf(doc.steps).every(isRecord);

/** False when the window's page is gone. */
function showTheme(window: DeskWindow, theme: Theme): boolean {
  try {
    window.setBackground(BACKGROUNDS[theme]);
    window.page.send('popout-theme', { theme });
    return true;
  } catch {
    return false;
  }
}

export function createPopouts(deps: PopoutDeps) {
  const { guardedHandle, log } = deps;
  const byId = new Map<string, Popout>();
  const live = () => [...byId.values()].filter(({ window }) => !window.destroyed);
  const popoutOf = (page: Page) => live().find(({ window }) => window.page.id === page.id);

  function refuse(sentence: string) {
    log(`[popout] refused: ${sentence.toLowerCase()}`);
    return failure(sentence);
  }

  async function load({ id, window }: Popout, theme: Theme): Promise<ReplyOf<'popout-open'>> {
    window.on('closed', () => byId.get(id)?.window === window && byId.delete(id));
    try {
      await window.page.load(popoutAddress(theme));
      return { ok: true };
    } catch (error) {
      window.destroy();
      log(`[popout] the window could not load its page: ${errorMessage(error)}`);
      return failure(errorMessage(error));
    }
  }

  guardedHandle('popout-open', (_, payload) => {
    const { id, doc, versionId } = fieldsOf(payload);
    if (!isValidSlug(id)) return refuse(INVALID_ID);
    if (!isView(doc)) return refuse('No document supplied');

    const theme = themeOf(payload);
    const known = live().find((popout) => popout.id === id)?.window;
    const window =
      known ?? openPopoutWindow(deps, { title: textOrNull(doc.title) ?? 'Ostrel', theme, others: live().length });
    // Noted before anything is waited for, so that a second click finds this window.
    const popout = { id, window, doc, versionId: docIdOrNull(versionId) };
    byId.set(id, popout);
    if (!known) return load(popout, theme);
    return { ok: true, focused: true, ...bringBack(window, deps.desktop.screens) };
  });

  guardedHandle('popout-get-doc', async ({ page }) => {
    const popout = popoutOf(page);
    if (!popout) return failure(DETACHED);
    // A new version takes the old one's unpacked pictures away, and is what Export would write.
    if (popout.versionId === null) popout.doc = (await deps.newerVersionOf(popout.id)) ?? popout.doc;
    const { id, doc } = popout;
    return { ok: true, id, doc, chrome: pageChrome(await deps.branding(), doc.authoring_language) };
  });

  guardedHandle('popout-set-theme', (_, payload) => {
    const theme = themeOf(payload);
    const told = live().filter(({ window }) => showTheme(window, theme));
    return { ok: true, sent: told.length };
  });

  // No language is named: the SOP goes out in its own, and is never translated unasked.
  guardedHandle('popout-export', ({ page }, payload) => {
    const popout = popoutOf(page);
    const { format, template } = fieldsOf(payload);
    if (!popout) return failure(DETACHED);
    if (!isOneOf(FORMATS, format)) return failure('Unsupported export format.');
    return deps.exportSop(format, { slug: popout.id, version_id: popout.versionId, template }, popout.window);
  });

  return {
    closeAll(): void {
      for (const { window } of live()) window.destroy();
      byId.clear();
    },
  };
}
