// What this room asks of Review, which is built after it. A draft there is opened and saved like any SOP,
// but it is never finalised, forked or indexed.

import path from 'node:path';
import type { StoredManifest } from '../../shared/manifest.ts';
import type { Reply } from '../../shared/reply.ts';
import { INTERNAL_PARENT } from '../kit/internal-folder.ts';
import { isLexicallyUnder } from '../kit/path-confine.ts';

export interface WaitingDraft {
  kind: 'held' | 'proposal';
  file: string;
}

/** Writes a new package; fails when the name is taken. */
export type SealInto = (dest: string, doc: StoredManifest) => Promise<unknown>;

export interface HeldEdit {
  doc: StoredManifest;
  /** The id and `updated_at` of the state that the editor stood on. */
  opened: StoredManifest | null;
  seal: SealInto;
}

export interface BlurredSop {
  token: string;
  lineageId: string | null;
  title: string;
  /** What it was called before this blur. */
  formerTitle: string;
  /** It is an edit of a published SOP that waits for approval. */
  isHeldEdit: boolean;
}

export interface InReview {
  /** Only what this user may see, and never for an id that the index has. */
  find(token: string): Promise<WaitingDraft | null>;
  /** The sentence for a draft that has left Review; null when nothing says that the token was one. */
  whyGone(token: string, formerFile: string | null): Promise<string | null>;
  replacementFor(token: string): Promise<string | null>;
  holdsNewSops(): boolean;
  /** Fails by throwing. */
  holdNew(doc: StoredManifest & { id: string }, folderRel: string, seal: SealInto): Promise<void>;
  holdEdit(edit: HeldEdit): Promise<Reply<{ id: string }>>;
  /**
   * Drops a draft's thumbnails, and its old title from the groups that it waits in. Answers a sentence when a backup
   * keeps what was blurred. Never fails.
   */
  afterBlurs(sop: BlurredSop): Promise<string | null>;
  /** Sets work beside the draft that it was made on. Answers the token of what is new; null when it cannot be done now. */
  returnBeside(formerFile: string, doc: StoredManifest, seal: SealInto): Promise<string | null>;
}

/** Of the packages that can be edited, only Review's lie in the library's hidden folder. */
export const liesInReview = (file: string, root: string): boolean =>
  isLexicallyUnder(file, path.join(root, INTERNAL_PARENT));

/** Where a draft lies now that a path leads to which may be from before the library was moved. Null for no draft. */
export function placeInReview(file: string, root: string): string | null {
  const segments = file.split(path.sep);
  const hidden = segments.lastIndexOf(INTERNAL_PARENT);
  return hidden === -1 ? null : path.join(root, ...segments.slice(hidden));
}
