// Where a step's picture comes from and how it is framed. Every view of a step asks here, so that all agree.

import { loadableUrl } from '../../shared/page-address.ts';
import type { CropView, StepView } from '../../shared/sop-view.ts';

type PictureFields = Pick<StepView, 'image_data' | 'image_edited' | 'edited_path' | 'frame_path'>;

/** `stamp` tells versions apart: a colleague may put another picture under the same file name. */
export function frameImageUrl(framePath: string, stamp = ''): string {
  const query = stamp && `?${encodeURIComponent(stamp)}`;
  return loadableUrl(`ostrel://frame/${encodeURIComponent(framePath || 'missing')}${query}`);
}

export function embeddedPictureUrl({ image_data }: Pick<StepView, 'image_data'>): string | null {
  if (!image_data) return null;
  return image_data.startsWith('data:') ? image_data : `data:image/png;base64,${image_data}`;
}

export function stepPictureSource(step: PictureFields, stamp = ''): string | null {
  // The captured file of an edited step still shows what the edit may have hidden, so it never stands in.
  const file = step.image_edited ? step.edited_path : step.frame_path;
  return embeddedPictureUrl(step) ?? (file ? frameImageUrl(file, stamp) : null);
}

export function isFullPicture(crop: CropView | null): boolean {
  const { x = 0, y = 0, width = 1, height = 1 } = crop ?? {};
  return x === 0 && y === 0 && width === 1 && height === 1;
}

/** The share of the picture's width that fills the frame. */
export function cropWidth(crop: CropView | null): number {
  return crop?.width !== undefined && crop.width > 0 ? crop.width : 1;
}

/** Brings the crop's corner to the frame's and its width to the frame's. The frame decides the height. */
export function cropStyle(crop: CropView | null): { transform: string; transformOrigin: string } | undefined {
  if (isFullPicture(crop)) return undefined;
  const shift = (fraction = 0) => `${-fraction * 100}%`;
  return {
    transform: `scale(${1 / cropWidth(crop)}) translate(${shift(crop?.x)}, ${shift(crop?.y)})`,
    transformOrigin: '0 0',
  };
}
