// A document's own branding on its sheet: the colours, and the row with logo and banner.

import type { CSSProperties } from 'react';
import { DEFAULT_BRAND_COLOR, type PageChrome } from '../../shared/page-chrome.ts';
import { Chip } from '../ui/Badges.tsx';
import { classes } from '../ui/classes.ts';

const hexOnly = (color = '') => (/^#[0-9a-f]{6}$/i.test(color) ? color : undefined);

/** The brand colour becomes the sheet's marker, and all that is not given derives from it. */
export function brandLook({ brandColor = '', brandInk, brandText, brandTextDark }: PageChrome) {
  const [text, textDark] = [hexOnly(brandText), hexOnly(brandTextDark)];
  const style: CSSProperties & Record<`--${string}`, string | undefined> = {
    '--hl': CSS.supports('color', brandColor) ? brandColor : DEFAULT_BRAND_COLOR,
    '--hl-ink': hexOnly(brandInk),
    '--brand-text': text,
    '--brand-text-dark': textDark,
  };
  return { style, className: classes('marked', text && 'sheet-own-text', textDark && 'sheet-own-text-dark') };
}

export function BrandRow({ logoDataUri, bannerText, bannerCustom }: PageChrome) {
  if (!logoDataUri && !bannerText) return null;
  return (
    <div className="sheet-brand">
      {logoDataUri && <img src={logoDataUri} alt="" />}
      {bannerText && (
        <Chip tone="marker" className={classes(!bannerCustom && 'sheet-banner-standard')}>
          {bannerText}
        </Chip>
      )}
    </div>
  );
}
