// The user's colour, logo and banner texts, as every export and the pop-out take them.

import { label } from '../../shared/labels.ts';
import { DEFAULT_BRAND_COLOR } from '../../shared/page-chrome.ts';
import { fieldsOf, textOr } from '../../shared/plain.ts';
import type { DocumentBranding, Preferences } from '../../shared/preferences.ts';
import { type Banner, resolveBanner } from '../packages/text-cleaners.ts';

export interface Branding {
  /** "#" and six hexadecimal digits. */
  color: string;
  /** A cleaned PNG or JPEG. */
  logo: Uint8Array | null;
  sopBannerText: string;
  processBannerText: string;
}

/** A logo that is missing or no picture is left out. */
export async function readBranding(
  { documentBranding }: Preferences,
  readCleanImage: (file: string) => Promise<Uint8Array>,
): Promise<Branding> {
  const stored = fieldsOf<DocumentBranding>(documentBranding);
  const [color, logoPath] = [textOr(stored.highlightColor), textOr(stored.logoPath)];
  return {
    color: /^#[0-9a-f]{6}$/i.test(color) ? color : DEFAULT_BRAND_COLOR,
    logo: logoPath ? await readCleanImage(logoPath).catch(() => null) : null,
    sopBannerText: textOr(stored.sopBannerText),
    processBannerText: textOr(stored.processBannerText),
  };
}

/** The badge at the top of an SOP. Unless it is `custom`, it is shown in capitals. */
export function sopBanner({ sopBannerText }: Branding, lang: string, translated = false): Banner {
  const { text, custom } = resolveBanner(sopBannerText, label(lang, 'illustrated_sop_badge'));
  return { text: translated ? `${text} · ${label(lang, 'translated_badge')}` : text, custom };
}
