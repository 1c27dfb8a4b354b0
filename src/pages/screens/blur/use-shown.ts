// What is laid over the open SOP when it is drawn. None of it is in the record.

import type { Mark } from '../../../shared/marks.ts';
import type { BlurCover } from '../../../shared/requests/step-blur.ts';
import { useApp } from '../../commands/context.ts';
import { maskAt, type TextBlurPath, textBlurKey } from '../../rules/blur/text-blurs.ts';
import { blurBoxesSignature, coversOn } from '../../rules/blur/view.ts';
import { useStore } from '../../state/store.ts';

const NO_COVERS: readonly BlurCover[] = [];

/** The step's picture under its covers; or the covers, to be laid over it until there is such a picture. */
export function useShownCovers(stepId: string): { preview: string | null; covers: readonly BlurCover[] } {
  const { sop } = useApp().stores.blurs;
  const signature = useStore(sop, ({ view }) => blurBoxesSignature(view, stepId));
  const preview = useStore(sop, ({ previews }) => previews.get(stepId));
  const url = (signature !== null && preview?.signature === signature && preview.url) || null;
  return { preview: url, covers: signature === null || url ? NO_COVERS : coversOn(sop.get().view, stepId) };
}

export function useMask(): (path: TextBlurPath, text: string) => string {
  const masks = useStore(useApp().stores.blurs, (state) => state.masks);
  return (path, text) => maskAt(masks, path, text);
}

export function useMaskedMarks(stepId: string, marks: Mark[]): Mark[] {
  const path = textBlurKey(stepId, 'labels');
  const masks = useStore(useApp().stores.blurs, (state) => state.masks);
  if (!masks.has(path)) return marks;
  return marks.map((mark) => (mark.type === 'text' ? { ...mark, text: maskAt(masks, path, mark.text) } : mark));
}
