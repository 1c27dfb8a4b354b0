// Turns the copies of one picture, away from the page: encoding a large screenshot there would stop it for a third of a second.
// The picture is read as its orientation tag shows it, and written upright and without the tag.

import { readDataUrl } from '../../../sheet/picture-data.ts';
import { pictureMime, turnedSize, turnTransform } from './turn.ts';

const JPEG_QUALITY = 0.92;

export interface TurnRequest {
  address: string;
  turns: number;
}

export type TurnReply = Awaited<ReturnType<typeof turn>>;

/** Unpacking a large screenshot takes as long as half a turn. */
const unpacked = new Map<string, ImageBitmap>();

async function unpack(address: string): Promise<ImageBitmap> {
  const picture = unpacked.get(address) ?? (await createImageBitmap(await (await fetch(address)).blob()));
  unpacked.set(address, picture);
  return picture;
}

async function turn({ address, turns }: TurnRequest) {
  const picture = await unpack(address);
  const size = { w: picture.width, h: picture.height };
  const { w, h } = turnedSize(size, turns);
  const canvas = new OffscreenCanvas(w, h);
  // In main memory, where the encoder wants it.
  const pen = canvas.getContext('2d', { willReadFrequently: true });
  if (!pen) return null;
  pen.imageSmoothingEnabled = false;
  pen.setTransform(turnTransform(size, turns));
  pen.drawImage(picture, 0, 0);
  const blob = await canvas.convertToBlob({ type: pictureMime(address), quality: JPEG_QUALITY });
  const dataUrl = await readDataUrl(blob);
  return dataUrl ? { blob, dataUrl, w, h } : null;
}

self.onmessage = async ({ data }: MessageEvent<TurnRequest>) => postMessage(await turn(data).catch(() => null));
