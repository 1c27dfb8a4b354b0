// What the export dialog begins with, and the words for its choices.

import { type ExportFormat, type ExportTemplate, FORMATS, templateOf } from '../../shared/export.ts';
import { isOneOf, textOrNull } from '../../shared/plain.ts';
import type { Preferences } from '../../shared/preferences.ts';

/** Under the names of their preferences, where each is kept the moment it is made. */
export interface ExportChoices {
  exportTemplate: ExportTemplate;
  exportFormat: ExportFormat;
  exportLang: string;
  exportHints: boolean;
  exportChangelog: boolean;
  exportOpenFolder: boolean;
}

export const FORMAT_WORDS: Readonly<Record<ExportFormat, string>> = {
  html: 'HTML',
  pdf: 'PDF',
  docx: 'Word',
  md: 'Markdown',
};

/** Until a language has been chosen it is the SOP's own, so a first export needs no translation. */
export function exportChoicesOf(prefs: Preferences, sopLanguage: string): ExportChoices {
  return {
    exportTemplate: templateOf(prefs.exportTemplate),
    exportFormat: isOneOf(FORMATS, prefs.exportFormat) ? prefs.exportFormat : 'html',
    exportLang: textOrNull(prefs.exportLang) ?? sopLanguage,
    exportHints: prefs.exportHints !== false,
    exportChangelog: prefs.exportChangelog !== false,
    exportOpenFolder: prefs.exportOpenFolder === true,
  };
}

export const hintsLine = (generatesHints: boolean): string =>
  `The short note under each step.${generatesHints ? '' : ' The AI writes no new ones: that is off in Settings.'}`;
