// A cleaned picture is a PNG or a JPEG, and nothing else.

import { mediaTypeOf } from '../../pictures/picture-type.ts';

export const pictureEnding = (bytes: Uint8Array): 'jpg' | 'png' =>
  mediaTypeOf(bytes) === 'image/jpeg' ? 'jpg' : 'png';

export const pictureDataUrl = (bytes: Uint8Array): string =>
  `data:${mediaTypeOf(bytes)};base64,${Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('base64')}`;
