// A colour as people write it: hex, rgb() or hsl(). It is always stored as "#RRGGBB".

const COLOR_FORMATS = ['hex', 'rgb', 'hsl'] as const;

export type ColorFormat = (typeof COLOR_FORMATS)[number];
type Triple = [number, number, number];

/**
 * One comma or some white space, with spaces allowed around it. "94 203 , 161" passes, while the
 * double comma in "rgb(1,,2,3)" does not.
 */
const GAP = String.raw`\s*[,\s]\s*`;
const WHOLE = String.raw`(\d{1,3})`;
const DECIMAL = String.raw`(\d{1,3}(?:\.\d+)?)`;
const RGB = new RegExp(String.raw`^rgb\(\s*${WHOLE}${GAP}${WHOLE}${GAP}${WHOLE}\s*\)$`, 'i');
const HSL = new RegExp(String.raw`^hsl\(\s*${DECIMAL}${GAP}${DECIMAL}%${GAP}${DECIMAL}%\s*\)$`, 'i');

/** Without a format, the first. */
export function nextColorFormat(format?: ColorFormat): ColorFormat {
  // After the last format the index runs past the end, and the fallback starts again at "hex".
  return COLOR_FORMATS[format ? COLOR_FORMATS.indexOf(format) + 1 : 0] ?? 'hex';
}

function hslToRgb([hue, saturation, lightness]: Triple): Triple {
  const light = lightness / 100;
  // How far a channel can lie from the lightness in either direction; the smaller distance to 0 or
  // 1 keeps the result in range.
  const reach = (saturation / 100) * Math.min(light, 1 - light);
  function channel(offset: number) {
    const sector = (offset + hue / 30) % 12;
    // For hsl(120, 100%, 25%) light and reach are both 0.25. Green has sector 0, which clamps to
    // -1 and gives 255 * 0.5, rounded to 128; red and blue clamp to 1 and give 0. The result is
    // #008000.
    return Math.round(255 * (light - reach * Math.max(-1, Math.min(sector - 3, 9 - sector, 1))));
  }
  return [channel(0), channel(8), channel(4)];
}

function rgbToHsl([red, green, blue]: Triple): Triple {
  const [most, least] = [Math.max(red, green, blue), Math.min(red, green, blue)];
  const [spread, light] = [most - least, (most + least) / 510];
  // Greys leave early: the hue below divides by the spread, and black or white would also make the
  // saturation's divisor zero.
  if (spread === 0) return [0, 0, light * 100];
  // One candidate for each channel that could be the largest, in units of 60 degrees. The 6 for
  // red keeps its hue positive, so it may reach 360 or more until formatColor wraps it.
  const sectors = [(green - blue) / spread + 6, (blue - red) / spread + 2, (red - green) / spread + 4];
  const hue = (sectors[[red, green, blue].indexOf(most)] ?? 0) * 60;
  return [hue, (100 * spread) / 255 / (1 - Math.abs(2 * light - 1)), light * 100];
}

function numbersIn(pattern: RegExp, text: string, limits: Triple): Triple | null {
  const [, first, second, third] = pattern.exec(text) ?? [];
  const numbers: Triple = [Number(first), Number(second), Number(third)];
  // Without a match the numbers are NaN, which fails every comparison, so one test rejects both
  // foreign text and values over the limit.
  return numbers.every((number, at) => number <= (limits[at] ?? 0)) ? numbers : null;
}

function channelsOf(text: string): Triple | null {
  const hsl = numbersIn(HSL, text, [360, 100, 100]);
  if (hsl) return hslToRgb(hsl);
  if (!/^#?[0-9a-f]{6}$/i.test(text)) return numbersIn(RGB, text, [255, 255, 255]);
  // The last six characters leave out the optional "#".
  const packed = Number.parseInt(text.slice(-6), 16);
  // 5ECBA1 splits into 94, 203 and 161.
  return [packed >> 16, (packed >> 8) & 255, packed & 255];
}

/** "#RRGGBB", or null when the text is none of the three notations. */
export function parseColor(text: string | null | undefined): string | null {
  // The padding keeps two digits for channels below 16; without it 0 would shorten the colour.
  const digits = channelsOf(text?.trim() ?? '')?.map((channel) => channel.toString(16).padStart(2, '0'));
  return digits ? `#${digits.join('').toUpperCase()}` : null;
}

/** `color` is a stored one. */
export function formatColor(color: string, format: ColorFormat): string {
  const channels = channelsOf(color);
  if (!channels || format === 'hex') return color;
  if (format === 'rgb') return `rgb(${channels.join(', ')})`;
  const [hue, saturation, lightness] = rgbToHsl(channels);
  // The remainder is taken after rounding: #FF0001 has a hue of about 359.8, which rounds to 360
  // and reads 0.
  return `hsl(${Math.round(hue) % 360}, ${Math.round(saturation)}%, ${Math.round(lightness)}%)`;
}
