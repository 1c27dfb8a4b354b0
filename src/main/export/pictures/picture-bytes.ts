// A cleaned picture is a PNG or a JPEG, and nothing else.

export const pictureEnding = (bytes: Uint8Array): 'jpg' | 'png' =>
  bytes[0] === 0xff && bytes[1] === 0xd8 && bytes[2] === 0xff ? 'jpg' : 'png';

export function pictureDataUrl(bytes: Uint8Array): string {
  const base64 = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('base64');
  return `data:image/${pictureEnding(bytes) === 'jpg' ? 'jpeg' : 'png'};base64,${base64}`;
}
