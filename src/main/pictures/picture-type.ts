// The kinds of picture that are taken from outside, known by their first bytes and never by their name.

export type PictureType = 'png' | 'jpeg' | 'webp';

export function sniffImageType(bytes: Uint8Array): PictureType | null {
  if (bytes.length < 12) return null;
  const head = String.fromCharCode(...bytes.subarray(0, 12));
  if (head.startsWith('\x89PNG\r\n\x1a\n')) return 'png';
  if (head.startsWith('\xff\xd8\xff')) return 'jpeg';
  return head.startsWith('RIFF') && head.endsWith('WEBP') ? 'webp' : null;
}

/** Of a cleaned picture, which is one of these two. */
export const mediaTypeOf = (bytes: Uint8Array): 'image/jpeg' | 'image/png' =>
  sniffImageType(bytes) === 'jpeg' ? 'image/jpeg' : 'image/png';
