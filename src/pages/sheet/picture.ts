// Where a step's picture comes from. Every view of a step asks here, so that all agree.

import { loadableUrl } from '../../shared/page-address.ts';
import type { StepView } from '../../shared/sop-view.ts';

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
