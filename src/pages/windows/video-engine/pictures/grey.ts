// From decoded pictures to small grey ones, always on the full scale from 0 to 255.

import { SAMPLE_H, SAMPLE_W } from '../../../../shared/recording.ts';
import type { Grey, SampleSize } from '../keyframes/measures.ts';

const YUV_FORMATS = ['I420', 'I420A', 'I422', 'I444', 'NV12'];
/** Where the red byte lies. */
const RGB_FORMATS: Record<string, number | undefined> = { RGBA: 0, RGBX: 0, BGRA: 2, BGRX: 2 };

export const SAMPLE_SIZE: SampleSize = Object.freeze({ width: SAMPLE_W, height: SAMPLE_H });

export function greyOfRgb(pixels: ArrayLike<number>, { width, height }: SampleSize, red = 0): Grey {
  const grey = new Uint8Array(width * height);
  for (let at = 0, from = 0; at < grey.length; at++, from += 4) {
    grey[at] =
      (77 * (pixels[from + red] ?? 0) + 150 * (pixels[from + 1] ?? 0) + 29 * (pixels[from + 2 - red] ?? 0)) >> 8;
  }
  return grey;
}

/** Each new pixel is the mean of those that it covers. Video's usual luma runs only from 16 to 235. */
export function sampleGrey(luma: Grey, from: SampleSize, to: SampleSize, isFullRange = true): Uint8Array<ArrayBuffer> {
  const scaled = new Uint8ClampedArray(to.width * to.height);
  const [black, gain] = isFullRange ? [0, 1] : [16, 255 / 219];
  const lefts = Int32Array.from({ length: to.width + 1 }, (_, x) => (x * from.width) / to.width);
  for (let y = 0; y < to.height; y++) {
    const top = Math.floor((y * from.height) / to.height);
    const rows = Math.max(1, Math.floor(((y + 1) * from.height) / to.height) - top);
    for (let x = 0; x < to.width; x++) {
      const left = lefts[x] ?? 0;
      const columns = Math.max(1, (lefts[x + 1] ?? 0) - left);
      let total = 0;
      for (let row = 0, start = top * from.width + left; row < rows; row++, start += from.width) {
        for (let at = start; at < start + columns; at++) total += luma[at] ?? 0;
      }
      scaled[y * to.width + x] = (total / (rows * columns) - black) * gain;
    }
  }
  return new Uint8Array(scaled.buffer);
}

/** One buffer serves all pictures of a page. */
let scratch = new Uint8Array();

/** Turns a picture to the right by so many quarters. `size` is that of the result. */
export function turned(grey: Grey, turns: number, { width, height }: SampleSize): Grey {
  if (turns === 0) return grey;
  if (turns === 2) return grey.toReversed();
  const upright = new Uint8Array(width * height);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const [row, column] = turns === 1 ? [width - 1 - x, y] : [x, height - 1 - y];
      upright[y * width + x] = grey[row * height + column] ?? 0;
    }
  }
  return upright;
}

/** Upright, after so many quarter turns to the right. */
export async function sampleOfFrame(frame: VideoFrame, turns = 0): Promise<Grey> {
  const format = String(frame.format);
  const red = RGB_FORMATS[format];
  if (red === undefined && !YUV_FORMATS.includes(format)) throw new Error(`pixel format ${format}`);
  if (scratch.length < frame.allocationSize()) scratch = new Uint8Array(frame.allocationSize());
  // Without a layout the visible part is packed tightly, luma first.
  await frame.copyTo(scratch);
  const size = { width: frame.visibleRect?.width ?? 0, height: frame.visibleRect?.height ?? 0 };
  const stored = turns % 2 === 0 ? SAMPLE_SIZE : { width: SAMPLE_H, height: SAMPLE_W };
  const sample =
    red === undefined
      ? sampleGrey(scratch, size, stored, frame.colorSpace.fullRange === true)
      : sampleGrey(greyOfRgb(scratch, size, red), size, stored);
  return turned(sample, turns, SAMPLE_SIZE);
}
