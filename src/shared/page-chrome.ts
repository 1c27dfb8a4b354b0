// What a sheet wears beside its content when it stands by itself, as in a pop-out: branding and language.

export const DEFAULT_BRAND_COLOR = '#5ECBA1';

export interface PageChrome {
  /** Any colour that CSS can read. */
  brandColor?: string;
  /** Of the step numbers on the brand colour. This and the next two count only as "#" and six hex digits. */
  brandInk?: string;
  brandText?: string;
  brandTextDark?: string;
  logoDataUri?: string | null;
  bannerText?: string;
  /** The banner is the user's own and is shown as typed; the standard one is shown in capitals. */
  bannerCustom?: boolean;
  /** A BCP 47 tag, for dates. */
  locale?: string;
  /** Section titles in the document's language; English where one is missing. */
  labels?: Partial<Record<'procedure' | 'warnings' | 'changelog' | 'clVersion' | 'clDate' | 'clChange', string>>;
}
