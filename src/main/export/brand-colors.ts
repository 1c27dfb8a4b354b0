// The colours that follow from a brand colour, each readable whatever colour a user picks.

import {
  contrastRatio,
  lightnessOf,
  parseHex,
  type Rgb,
  tintOver,
  toHex,
  WHITE,
  withLightness,
} from '../../shared/color.ts';

const DEFAULT_FILL: Rgb = [94, 203, 161];
const DARK_INK: Rgb = [10, 31, 21];
const DARK_SURFACE: Rgb = [42, 42, 39];
const MIN_RATIO = 4.5;
/** How much of the brand colour is in the ground of the badge, and of the overview. */
const TEXT_TINT = 0.15;
const OVERVIEW_TINT = 0.06;
const BISECTIONS = 24;

export const brandRgb = (fill: string): Rgb => parseHex(fill) ?? DEFAULT_FILL;

/** Of a number on a disc of this fill. */
export function stepNumberInk(fill: string): string {
  const disc = brandRgb(fill);
  return toHex(contrastRatio(disc, DARK_INK) >= contrastRatio(disc, WHITE) ? DARK_INK : WHITE);
}

/** The fill, moved towards the lightness `limit` just as far as it must be to read on its badge. */
function readableOn(surface: Rgb, fill: string, limit: 0 | 1): string {
  const color = brandRgb(fill);
  const ground = tintOver(color, surface, TEXT_TINT);
  const reads = (candidate: Rgb) => contrastRatio(candidate, ground) >= MIN_RATIO;
  if (reads(color)) return toHex(color);

  let [tooNear, farEnough]: [number, number] = [lightnessOf(color), limit];
  for (let round = 0; round < BISECTIONS; round++) {
    const middle = (tooNear + farEnough) / 2;
    if (reads(withLightness(color, middle))) farEnough = middle;
    else tooNear = middle;
  }
  return toHex(withLightness(color, farEnough));
}

export const accentTextColor = (fill: string): string => readableOn(WHITE, fill, 0);
export const accentTextColorOnDark = (fill: string): string => readableOn(DARK_SURFACE, fill, 1);
export const overviewFill = (fill: string): string => toHex(tintOver(brandRgb(fill), WHITE, OVERVIEW_TINT));
