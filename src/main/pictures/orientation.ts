// Which side of a photo is up. A phone stores an upright photo lying, with a note to turn it.

/** What stands before the notes in a JPEG. */
export const EXIF = Buffer.from('Exif\0\0');
export const UPRIGHT = 1;
const LAST = 8;
const ORIENTATION = 0x0112;

/** From 1 to 8. `exif` begins with its byte order. */
export function orientationIn(exif: Buffer): number {
  const isLittle = exif[0] === 'I'.charCodeAt(0);
  const short = (at: number) => (at + 2 > exif.length ? 0 : isLittle ? exif.readUInt16LE(at) : exif.readUInt16BE(at));
  const start = isLittle ? short(4) : short(6);
  const entries = Array.from({ length: short(start) }, (_, index) => start + 2 + index * 12);
  const entry = entries.find((at) => short(at) === ORIENTATION);
  const orientation = entry === undefined ? UPRIGHT : short(entry + 8);
  return orientation > UPRIGHT && orientation <= LAST ? orientation : UPRIGHT;
}
