// What the dialogs say of an export that is under way.

import type { ExportProgress } from '../../shared/export.ts';

export interface ExportNews {
  line: string;
  /** From 0 to 1; null while nobody can say. */
  share: number | null;
  /** It has been called off, and is coming to its end. */
  isEnding?: boolean;
}

export const GETTING_READY: ExportNews = Object.freeze({ line: 'Getting ready…', share: null });

/** Before they are placed, new pictures are cleaned. */
export const preparing = (done: number, total: number): ExportNews => ({
  line: `Preparing images: ${done} of ${total}`,
  share: done / total,
});

const WORDS = { translating: 'Translating…', pictures: 'Pictures', writing: 'Writing the file…' };

export function exportNewsOf({ stage, done = 0, total = 0, member }: Omit<ExportProgress, 'kind'>): ExportNews {
  const line = stage === 'pictures' ? `${WORDS.pictures}: ${done} of ${total}` : WORDS[stage];
  const share = stage === 'pictures' && total > 0 ? done / total : null;
  if (!member) return { line, share };
  const { at, of } = member;
  return { line: `Step ${at} of ${of} · ${line}`, share: (at - 1 + (share ?? 0)) / of };
}
