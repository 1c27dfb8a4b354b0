// The user's settings as both sides see them.
// The defaults stand in only for a missing file, so every reader has its own fallback for an absent key.

export type Appearance = 'system' | 'light' | 'dark';

export interface DocumentBranding {
  /** "#" and six hexadecimal digits. */
  highlightColor?: string | null;
  sopBannerText?: string | null;
  processBannerText?: string | null;
  logoPath?: string | null;
  logoVersion?: number | null;
}

export interface Preferences {
  default_author?: string;
  default_department?: string;
  /** Null stands for the built-in shortcut. */
  shortcuts?: { primary?: string | null; secondary?: string | null };
  keepVisibleDuringCaptures?: boolean;
  autoCheckUpdates?: boolean;
  /** "fullscreen", "window" or "selection"; older files hold "full" for the first. */
  defaultCaptureMode?: string;
  fullscreenAutoCrop?: boolean;
  captureDebug?: boolean;
  stepHintsGenerate?: boolean;
  exportHints?: boolean;
  exportTemplate?: string;
  exportFormat?: string;
  exportLang?: string;
  exportChangelog?: boolean;
  exportOpenFolder?: boolean;
  processExportFormat?: string;
  processExportMode?: string;
  processExportLang?: string;
  processExportOpenFolder?: boolean;
  appearance?: Appearance;
  /** What older releases wrote in place of `appearance`. */
  dark_mode?: boolean;
  launchOnStartup?: boolean;
  releaseChannel?: string;
  working_language?: string;
  documentBranding?: DocumentBranding;
  /** Absolute folder paths of every library. Only the favourites requests change them. */
  favorites?: string[];
  intro_seen?: boolean;
  /** These three matter only with an engine module; see docs/engine-module.md. */
  engineShadow?: boolean;
  engineDecides?: boolean;
  engineDecidesOff?: string[];
}

export const DEFAULT_PREFERENCES = Object.freeze({
  default_author: '',
  default_department: '',
  shortcuts: Object.freeze({ primary: null, secondary: null }),
  keepVisibleDuringCaptures: false,
  autoCheckUpdates: true,
  defaultCaptureMode: 'window',
  fullscreenAutoCrop: true,
  captureDebug: false,
  stepHintsGenerate: false,
  exportHints: true,
  exportTemplate: 'standard',
  exportFormat: 'html',
} satisfies Preferences);

export const DEFAULT_SHORTCUTS = Object.freeze({ primary: 'Control+D', secondary: 'Control+L' });

export function appearanceOf({ appearance, dark_mode }: Preferences): Appearance {
  if (appearance) return appearance;
  if (dark_mode === undefined) return 'system';
  return dark_mode ? 'dark' : 'light';
}
