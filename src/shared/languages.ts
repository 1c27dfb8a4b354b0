// The languages in which SOPs are written and exported, in the order in which they are offered.

export interface Language {
  code: string;
  name: string;
  /** The language's name in its own words. */
  endonym: string;
  dir: 'ltr' | 'rtl';
}

export const LANGUAGES: readonly Language[] = [
  { code: 'en', name: 'English', endonym: 'English', dir: 'ltr' },
  { code: 'es', name: 'Spanish', endonym: 'Español', dir: 'ltr' },
  { code: 'fr', name: 'French', endonym: 'Français', dir: 'ltr' },
  { code: 'de', name: 'German', endonym: 'Deutsch', dir: 'ltr' },
  { code: 'it', name: 'Italian', endonym: 'Italiano', dir: 'ltr' },
  { code: 'pt', name: 'Portuguese', endonym: 'Português', dir: 'ltr' },
  { code: 'id', name: 'Indonesian', endonym: 'Bahasa Indonesia', dir: 'ltr' },
  { code: 'vi', name: 'Vietnamese', endonym: 'Tiếng Việt', dir: 'ltr' },
  { code: 'zh-Hans', name: 'Chinese (Simplified)', endonym: '简体中文', dir: 'ltr' },
  { code: 'ja', name: 'Japanese', endonym: '日本語', dir: 'ltr' },
  { code: 'ko', name: 'Korean', endonym: '한국어', dir: 'ltr' },
];
