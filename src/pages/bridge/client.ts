// The page's one road to the main process. Where the window has no bridge, every request still gets an answer.

import type { BridgeKit } from '../../shared/bridge-kit.ts';
import {
  type AppBridge,
  type CaptureBridge,
  createAppBridge,
  createCaptureBridge,
  type PlatformBridge,
} from '../../shared/bridge-objects.ts';
import { failure } from '../../shared/reply.ts';
import type { ReplyOf, RequestName } from '../../shared/requests/declared.ts';

declare global {
  var ostrelApp: AppBridge | undefined;
  var ostrel: CaptureBridge | undefined;
  var ostrelPlatform: PlatformBridge | undefined;
}

const NO_FOLDERS = failure('Folders require the desktop app.');

/** A request that is not listed here fails. */
const FALLBACKS: { [Name in RequestName]?: ReplyOf<Name> } = {
  'folder-create': NO_FOLDERS,
  'folder-rename': NO_FOLDERS,
  'folder-delete': NO_FOLDERS,
  'folder-move': NO_FOLDERS,
  'folder-set-active': NO_FOLDERS,
  'doc-move': NO_FOLDERS,
  'favorites-add': NO_FOLDERS,
  'favorites-remove': NO_FOLDERS,
  'favorites-list': { ok: true, favorites: [] },
  'document-open-path': failure('View-only open requires the desktop app'),
  'document-load-cancel': { ok: true },
  'document-edit-begin': { ok: true },
  'document-edit-end': { ok: true },
  'document-edit-cancel': { ok: true, changed: false },
  'document-discard-blank': { ok: false, kept: true },
  'arrivals-status': { ok: true, review: { see: 'own', land: true, send: false, shared: false, managed: false } },
  'arrivals-list': { ok: true, items: [], processes: [] },
};

const absentKit: BridgeKit = {
  async ask(channel) {
    const fallback: unknown = Reflect.get(FALLBACKS, channel);
    if (!fallback) throw new Error('The Ostrel desktop bridge is not available.');
    return fallback;
  },
  tell() {},
  listen: () => () => {},
  publish() {},
  pathOfFile: async () => '',
};
const absentBridge = createAppBridge(absentKit);

export function hasDesktopBridge(): boolean {
  return typeof globalThis.ostrelApp?.apiHealth === 'function';
}

/** The bridge script runs before the page's own, so what is found at the start holds for the page's life. */
export function findBridge(): AppBridge {
  return (hasDesktopBridge() && globalThis.ostrelApp) || absentBridge;
}

export const findCaptureBridge = (): CaptureBridge => globalThis.ostrel ?? createCaptureBridge(absentKit);

export const platform = (): PlatformBridge => globalThis.ostrelPlatform ?? { isMac: false, isWindows: false };
