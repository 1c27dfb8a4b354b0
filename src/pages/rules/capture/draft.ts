// The material that is being gathered for one build, before anything of it is sent.

import type { StepView } from '../../../shared/sop-view.ts';
import { indexOfStagedKey, mergeStagedOrder, type StagedEntry, sameStagedOrder } from './staged-order.ts';

const PICTURE_ENDINGS = ['.png', '.jpg', '.jpeg', '.gif', '.webp'];
export const UPLOAD_ENDINGS = [...PICTURE_ENDINGS, '.docx', '.pdf', '.txt', '.md', '.rtf'];

export type AiProcessItem = {
  id: string;
  /** The draft's `insertIdx` when the item was staged. */
  anchor: number | null;
} & (
  | { kind: 'note'; text: string }
  | { kind: 'upload'; file: File; name: string; isImage: boolean; previewUrl: string | null }
);

export interface AiProcessDraft {
  /** "resubmit" adds to the SOP `targetId`. */
  mode: 'new' | 'resubmit';
  targetId: string | null;
  items: AiProcessItem[];
  /** Always holds every item and every frame of the session. */
  order: StagedEntry[];
  /** "new": the key of the entry before which new material goes; null for the end. */
  newInsertBefore: string | null;
  /** "resubmit": the target's steps, the one before which new material goes, and those to remove, by place from 0. */
  referenceSteps: StepView[];
  insertIdx: number | null;
  deletedRefs: number[];
  /** "resubmit": `updated_at` of the file that has these steps. */
  basedOn?: string;
}

export const NEW_DRAFT: Readonly<AiProcessDraft> = Object.freeze({
  mode: 'new',
  targetId: null,
  items: [],
  order: [],
  newInsertBefore: null,
  referenceSteps: [],
  insertIdx: null,
  deletedRefs: [],
});

type Named = Pick<File, 'name' | 'type'>;
const endsIn = (endings: string[], { name }: Named) => endings.some((ending) => name.toLowerCase().endsWith(ending));

export const isPictureFile = (file: Named): boolean => endsIn(PICTURE_ENDINGS, file) || file.type.startsWith('image/');
export const isUploadFile = (file: Named): boolean => isPictureFile(file) || endsIn(UPLOAD_ENDINGS, file);

/** Whether ending the draft would lose something that the user brought or typed. */
export const hasStagedWork = ({ items }: AiProcessDraft): boolean =>
  items.some((item) => item.kind === 'upload' || item.text.trim() !== '');

/** The very same record when its order already fits its items and these frames. */
export function withCurrentOrder(draft: AiProcessDraft, frameKeys: readonly string[]): AiProcessDraft {
  const ids = draft.items.map(({ id }) => id);
  const order = mergeStagedOrder(draft.order, frameKeys, ids, draft.newInsertBefore);
  const newInsertBefore = indexOfStagedKey(order, draft.newInsertBefore) < 0 ? null : draft.newInsertBefore;
  const isCurrent = sameStagedOrder(order, draft.order) && newInsertBefore === draft.newInsertBefore;
  return isCurrent ? draft : { ...draft, order, newInsertBefore };
}
