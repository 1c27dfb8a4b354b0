// What makes the page of a pop-out look like an exported SOP.

import { labelsFor } from '../../../shared/labels.ts';
import { getLanguage } from '../../../shared/languages.ts';
import type { PageChrome } from '../../../shared/page-chrome.ts';
import { accentTextColor, accentTextColorOnDark, stepNumberInk } from '../brand-colors.ts';
import { type Branding, sopBanner } from '../branding.ts';
import { pictureDataUrl } from '../pictures/picture-bytes.ts';

/**
 * Gathers what the page of a pop-out needs to look like an export: brand colours, logo, banner and
 * headings. The language is resolved first, because the headings and the banner are both looked up
 * by its code, while the locale is handed on for the page itself.
 */
export function pageChrome(branding: Branding, lang: unknown): PageChrome {
  const { code, locale } = getLanguage(lang);
  const labels = labelsFor(code);
  const banner = sopBanner(branding, code);
  // Ink and text colours are derived from the one brand colour here, so the page gets finished
  // values.
  return {
    brandColor: branding.color,
    brandInk: stepNumberInk(branding.color),
    brandText: accentTextColor(branding.color),
    brandTextDark: accentTextColorOnDark(branding.color),
    logoDataUri: branding.logo && pictureDataUrl(branding.logo),
    bannerText: banner.text,
    bannerCustom: banner.custom,
    locale,
    labels: {
      procedure: labels.procedure_heading,
      warnings: labels.warnings_heading,
      changelog: labels.changelog_heading,
      clVersion: labels.changelog_version,
      clDate: labels.changelog_date,
      clChange: labels.changelog_change,
    },
  };
}
