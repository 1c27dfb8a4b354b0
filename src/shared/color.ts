// Colours as numbers: reading, mixing and comparing them.

/** Each from 0 to 255. */
export type Rgb = readonly [red: number, green: number, blue: number];

export const WHITE: Rgb = [255, 255, 255];

const channels = (of: (at: 0 | 1 | 2) => number): Rgb => [of(0), of(1), of(2)];

/** Six hexadecimal digits, with or without "#". */
export function parseHex(text: string): Rgb | null {
  const digits = /^#?([0-9a-f]{6})$/i.exec(text)?.[1];
  return digits ? channels((at) => Number.parseInt(digits.slice(2 * at, 2 * at + 2), 16)) : null;
}

export function toHex(color: Rgb): string {
  const digits = color.map((channel) => Math.round(channel).toString(16).padStart(2, '0'));
  return `#${digits.join('').toUpperCase()}`;
}

export const tintOver = (color: Rgb, ground: Rgb, opacity: number): Rgb =>
  channels((at) => color[at] * opacity + ground[at] * (1 - opacity));

function luminance(color: Rgb): number {
  const [red, green, blue] = channels((at) => {
    const share = color[at] / 255;
    return share <= 0.03928 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

/** By WCAG: from 1 for equal colours to 21 for black on white. */
export function contrastRatio(one: Rgb, other: Rgb): number {
  const ratio = (luminance(one) + 0.05) / (luminance(other) + 0.05);
  return Math.max(ratio, 1 / ratio);
}

/** The L of HSL, from 0 to 1. */
export const lightnessOf = (color: Rgb): number => (Math.max(...color) + Math.min(...color)) / 510;

/** The colour of the same hue and saturation at another lightness. */
export function withLightness(color: Rgb, lightness: number): Rgb {
  const room = (at: number) => 1 - Math.abs(2 * at - 1);
  const own = lightnessOf(color);
  const stretch = room(own) === 0 ? 0 : room(lightness) / room(own);
  return channels((at) => Math.round(255 * lightness + (color[at] - 255 * own) * stretch));
}
