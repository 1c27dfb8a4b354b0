// The hatch as the page draws it: the pattern and the colours of the cover that will be burnt into the picture.

import { useEffect, useState } from 'react';
import { HATCH_PERIOD, HATCH_WIDTH, hatchColours } from '../../../../shared/hatch.ts';
import { clamp } from '../../../../shared/numbers.ts';
import { type Rect, type Size, scaleBox } from '../../../../shared/rects.ts';
import { coverBoxStyle } from '../../../rules/blur/view.ts';
import type { ScreenPicture } from '../../../state/privacy-review/pictures.ts';

const GREY = [128, 128, 128];
const SAMPLE_SIDE = 32;
const DECODED_KEPT = 25;

export const fractionsOf = (box: Rect, { w, h }: Size): Rect => scaleBox(box, 1 / w, 1 / h);

/** They are unblurred screens, so they go when their picture does. */
let decoded = new WeakMap<ScreenPicture, Promise<HTMLImageElement>>();
let decodedCount = 0;

function loadImage(picture: ScreenPicture): Promise<HTMLImageElement> {
  let loading = decoded.get(picture);
  if (!loading) {
    if (++decodedCount % DECODED_KEPT === 0) decoded = new WeakMap();
    const image = Object.assign(new Image(), { src: picture.src });
    loading = image.decode().then(() => image);
    decoded.set(picture, loading);
  }
  return loading;
}

async function regionMeanColor(picture: ScreenPicture, rect: Rect): Promise<number[]> {
  const image = await loadImage(picture);
  const [x, y, w, h] = scaleBox(rect, image.naturalWidth, image.naturalHeight);
  const [width, height] = [clamp(Math.round(w), 1, SAMPLE_SIDE), clamp(Math.round(h), 1, SAMPLE_SIDE)];
  const context = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true });
  if (!context) return GREY;
  context.imageSmoothingQuality = 'high';
  context.drawImage(image, x, y, Math.max(1, w), Math.max(1, h), 0, 0, width, height);
  const { data } = context.getImageData(0, 0, width, height);
  // A box may reach over the picture's edge, where nothing is drawn.
  const pixels = Array.from({ length: width * height }, (_, at) => at * 4).filter((at) => data[at + 3]);
  if (pixels.length === 0) return GREY;
  return [0, 1, 2].map((channel) => pixels.reduce((total, at) => total + (data[at + channel] ?? 0), 0) / pixels.length);
}

function hatchStyle(mean: number[], scale: number): string {
  const { base, stripe } = hatchColours(mean);
  const [ground, line] = [base, stripe].map((colour) => `rgb(${colour.join(' ')})`);
  const px = (length: number) => `${((length * Math.max(0.05, scale)) / Math.SQRT2).toFixed(3)}px`;
  return `repeating-linear-gradient(135deg, ${line} 0 ${px(HATCH_WIDTH)}, ${ground} 0 ${px(HATCH_PERIOD)}) ${ground}`;
}

interface HatchProps {
  rect: Rect;
  picture?: ScreenPicture;
  /** Pixels on the page for one of the picture. */
  scale: number;
}

/** Fills its box. The stripes span the whole picture, so that those of all boxes line up. */
export function Hatch({ rect: [x, y, w, h], picture, scale }: HatchProps) {
  const [mean, setMean] = useState(GREY);
  useEffect(() => {
    let isWanted = true;
    if (picture)
      regionMeanColor(picture, [x, y, w, h]).then(
        (colour) => isWanted && setMean(colour),
        () => {},
      );
    return () => {
      isWanted = false;
    };
  }, [picture, x, y, w, h]);
  return (
    <span className="privacy-hatch">
      <span style={{ ...coverBoxStyle([-x / w, -y / h, 1 / w, 1 / h]), background: hatchStyle(mean, scale) }} />
    </span>
  );
}
