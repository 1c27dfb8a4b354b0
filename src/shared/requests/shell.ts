// Requests about this computer and this user rather than the library, and the events of the window itself.

import type { LanguageChoice } from '../languages.ts';
import type { Preferences } from '../preferences.ts';
import type { Reply } from '../reply.ts';
import type { ManagedSettingsView } from './accounts.ts';

export type Theme = 'light' | 'dark';

/** "discard" only means "close now": the page has saved, or the user chose to lose the changes. */
export type QuitDecision = 'discard' | 'cancel';

export interface Favorite {
  /** The folder's path under the library root, with "/" between its names. */
  rel: string;
  name: string;
}

export interface EulaAcceptance {
  version: string;
  acceptedAt: string;
  termsVersion?: string;
}

export interface Shortcuts {
  primary: string;
  secondary: string;
}

/**
 * A link or a file that the system handed to the program. Pages act on "reset" {token}, "open-doc" {id},
 * "open-path" {token}, "open-process" {slug, folderRel}, "open-process-outside" and "open-refused" {reason}, and ignore
 * the rest.
 */
export interface DeepLink {
  action: string;
  params: Record<string, string>;
}

/** `refused` names the settings that the organisation locks and that the save tried to change. */
export type PrefsReply = Reply<{ data: Preferences; managed: ManagedSettingsView; refused?: string[] }>;
type FavoritesReply = Reply<{ favorites: Favorite[] }>;

export interface ShellRequests {
  'api-health': { args: []; reply: { ok: true; service: string; version: string } };
  'titlebar-set-theme': { args: [{ theme: Theme }]; reply: { ok: true; applied: boolean } };

  'prefs-get': { args: []; reply: PrefsReply };
  /** Merges the given keys into the stored ones; `favorites` is ignored. */
  'prefs-save': { args: [changes: Preferences]; reply: PrefsReply };
  'favorites-list': { args: []; reply: Reply & { favorites: Favorite[] } };
  'favorites-add': { args: [{ rel: string }]; reply: FavoritesReply };
  'favorites-remove': { args: [{ rel: string }]; reply: FavoritesReply };
  'eula-get-acceptance': { args: []; reply: Reply & { acceptance: EulaAcceptance | null } };
  'eula-accept': {
    args: [version: string, termsVersion?: string | null];
    reply: Reply<{ acceptance: EulaAcceptance }>;
  };
  'get-shortcuts': { args: []; reply: Reply & Shortcuts };
  'update-shortcuts': { args: [Shortcuts]; reply: Reply<Shortcuts, { which?: keyof Shortcuts }> };

  'set-login-item': { args: [{ openAtLogin: boolean }]; reply: Reply };
  'get-login-item': { args: []; reply: Reply & { openAtLogin: boolean } };
  'get-app-version': { args: []; reply: { ok: true; version: string } };
  'get-languages': { args: []; reply: LanguageChoice[] };
  'branding-set-logo': { args: [{ bytes: Uint8Array }]; reply: Reply<{ logoPath: string }> };
  'branding-clear-logo': { args: []; reply: Reply };
  'open-external': { args: [url: string]; reply: Reply };
  'menubar-trigger': { args: []; reply: Reply };
}

export interface ShellEvents {
  'confirm-quit-unsaved': undefined;
  'deep-link': DeepLink;
  'show-walkthrough': undefined;
  'auth-error': { code: number };
}
