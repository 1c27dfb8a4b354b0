// What is laid over the open SOP when it is drawn. None of it is in the record.

import type { Mark } from '../../../shared/marks.ts';
import { useApp } from '../../commands/context.ts';
import { maskAt, type TextBlurPath, textBlurKey } from '../../rules/blur/text-blurs.ts';
import { useStore } from '../../state/store.ts';

/** The step's picture under its covers; null while it has none. */
export function useBlurredPreview(stepId: string): string | null {
  return useStore(useApp().stores.blurs.sop, ({ previews }) => previews.get(stepId)?.url ?? null);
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
