// The languages in which SOPs are written and exported, in the order in which they are offered.
// Every lookup falls back to English instead of failing.

/** What a page is told of a language. */
export interface LanguageChoice {
  code: string;
  name: string;
  /** The language's name in its own words. */
  endonym: string;
  dir: 'ltr' | 'rtl';
}

/** The faces in which exports draw Chinese, Japanese and Korean. */
export const CJK_FONTS = {
  'zh-Hans': { family: 'Noto Sans SC' },
  ja: { family: 'Noto Sans JP' },
  ko: { family: 'Noto Sans KR' },
} as const;

export type CjkFont = (typeof CJK_FONTS)[keyof typeof CJK_FONTS];

export interface Language extends LanguageChoice {
  /** The locale in which its dates are written. */
  locale: string;
  /** Ends the file name of a translated export. */
  tag: string;
  font?: CjkFont;
}

export const DEFAULT_LANGUAGE = 'en';

const ENGLISH: Language = { code: 'en', name: 'English', endonym: 'English', locale: 'en-US', tag: 'EN', dir: 'ltr' };

export const LANGUAGES: readonly Language[] = [
  ENGLISH,
  { code: 'es', name: 'Spanish', endonym: 'Español', locale: 'es-ES', tag: 'ES', dir: 'ltr' },
  { code: 'fr', name: 'French', endonym: 'Français', locale: 'fr-FR', tag: 'FR', dir: 'ltr' },
  { code: 'de', name: 'German', endonym: 'Deutsch', locale: 'de-DE', tag: 'DE', dir: 'ltr' },
  { code: 'it', name: 'Italian', endonym: 'Italiano', locale: 'it-IT', tag: 'IT', dir: 'ltr' },
  { code: 'pt', name: 'Portuguese', endonym: 'Português', locale: 'pt-BR', tag: 'PT', dir: 'ltr' },
  { code: 'id', name: 'Indonesian', endonym: 'Bahasa Indonesia', locale: 'id-ID', tag: 'ID', dir: 'ltr' },
  { code: 'vi', name: 'Vietnamese', endonym: 'Tiếng Việt', locale: 'vi-VN', tag: 'VI', dir: 'ltr' },
  {
    code: 'zh-Hans',
    name: 'Chinese (Simplified)',
    endonym: '简体中文',
    locale: 'zh-CN',
    tag: 'ZH',
    dir: 'ltr',
    font: CJK_FONTS['zh-Hans'],
  },
  { code: 'ja', name: 'Japanese', endonym: '日本語', locale: 'ja-JP', tag: 'JA', dir: 'ltr', font: CJK_FONTS.ja },
  { code: 'ko', name: 'Korean', endonym: '한국어', locale: 'ko-KR', tag: 'KO', dir: 'ltr', font: CJK_FONTS.ko },
];

/** The language of exactly this code. Its `code` is the way to make a valid code of an untrusted one. */
export function getLanguage(code: unknown): Language {
  return LANGUAGES.find((language) => language.code === code) ?? ENGLISH;
}

export const languageName = (code: unknown): string => getLanguage(code).name;
export const localeFor = (code: unknown): string => getLanguage(code).locale;
export const langTag = (code: unknown): string => getLanguage(code).tag;
export const fontFor = (code: unknown): CjkFont | null => getLanguage(code).font ?? null;

/** Follows the base text of every prompt that writes an SOP, on a line of its own. */
export function generationDirective(code: unknown): string {
  return (
    `Write all free-text values (title, overview, instructions, notes, captions) in ${languageName(code)}. ` +
    'Do not translate, rename, or alter the JSON field names or keys.'
  );
}

/** Follows `generationDirective`, on a line of its own, when step hints are off. */
export function noHintsDirective(): string {
  return (
    'Do not write any explanatory notes of your own. A step\'s "notes" field holds only what the input itself says ' +
    'beside the instruction: commands, sample text, tables, values and cautions, word for word, and [SCREENSHOT N] ' +
    'markers. Where the input says nothing more, it is an empty string ("").'
  );
}
