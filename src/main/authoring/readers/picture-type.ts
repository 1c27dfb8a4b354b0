// What kind of picture some bytes are, by their beginning. A name's ending may say anything.

const SIGNATURES: [type: string, beginning: RegExp][] = [
  ['image/png', /^89504e47/],
  ['image/jpeg', /^ffd8ff/],
  ['image/gif', /^47494638/],
  ['image/webp', /^52494646.{8}57454250/],
  ['image/bmp', /^424d/],
];

/** Null for what no page can show. */
export function shownPictureType(bytes: Uint8Array): string | null {
  const beginning = Buffer.from(bytes.subarray(0, 12)).toString('hex');
  return SIGNATURES.find(([, signature]) => signature.test(beginning))?.[0] ?? null;
}
