// By rule, a photo that was uploaded without a word gets a step that says no more than that. Beside a note it shows what
// the note says.

import type { ContentSource } from '../../../shared/content-sources.ts';
import type { StoredStep } from '../../../shared/manifest.ts';
import { PICTURE_ALONE } from '../../../shared/prompt-kinds.ts';

interface Row {
  step: StoredStep;
  kind: ContentSource['kind'] | undefined;
  /** The place in an existing SOP. */
  anchor?: number | null;
}

/** The last step of a note takes the photo that follows it at the same place of the SOP. */
export function joinPhotos<Given extends Row>(rows: readonly Given[]): Given[] {
  const joined: Given[] = [];
  for (const row of rows) {
    const at = joined.findLastIndex(({ anchor }) => anchor === row.anchor);
    const before = joined[at];
    const isWordless = row.kind === 'images' && row.step.instruction === PICTURE_ALONE;
    const takesPhoto = before?.kind === 'text' && !before.step.frame_path && !before.step.is_section_header;
    if (isWordless && takesPhoto) {
      const { frame_path, has_screenshot, crop_hint } = row.step;
      joined[at] = { ...before, step: { ...before.step, frame_path, has_screenshot, crop_hint } };
    } else joined.push(row);
  }
  return joined;
}
