// Tests for names that come from a page, a file or another computer, before they become part of a path.

const PLAIN_NAME = /^[A-Za-z0-9._-]+$/;
const DEVICE_NAME = /^(con|prn|aux|nul|com\d|lpt\d)(\.|$)/i;
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused
const REFUSED_IN_STEM = /[\u0000-\u001f\u007f<>:"|?*]/;
const MAX_STEM = 200;

const isPlainName = (value: string, maxLen: number) =>
  value.length <= maxLen && PLAIN_NAME.test(value) && !value.includes('..');

/** "con", "aux.txt" and their like, which Windows takes for devices. */
export const isDeviceName = (name: string): boolean => DEVICE_NAME.test(name);

/** One file or folder name that cannot lead out of its folder. */
export function isSafeSegment(value: unknown): value is string {
  return typeof value === 'string' && value !== '' && value !== '.' && !value.includes('..') && !/[\\/]/.test(value);
}

export function isSafeToken(value: unknown, { maxLen = Number.POSITIVE_INFINITY } = {}): value is string {
  return typeof value === 'string' && isPlainName(value, maxLen) && !value.endsWith('.') && !isDeviceName(value);
}

/** A file name without its extension: a plain name as it is, or any script within what all systems allow. */
export function isSafeFileStem(value: unknown, { maxLen = MAX_STEM } = {}): value is string {
  if (!isSafeSegment(value)) return false;
  if (isPlainName(value, maxLen)) return true;
  return value.length <= maxLen && !/^\.|[. ]$/.test(value) && !REFUSED_IN_STEM.test(value);
}

/** What a page may send to name an SOP or a process: an id or a file stem. */
export function isValidSlug(value: unknown): value is string {
  return isSafeFileStem(value);
}
