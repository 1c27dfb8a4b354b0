// Requests about the blurs on a capture's screenshots ("capture") and on the pictures of the open SOP ("sop").
// Boxes are in fractions of their picture.

import type { Rect } from '../rects.ts';
import type { Reply } from '../reply.ts';

export const SCOPES = ['capture', 'sop'] as const;
export type BlurScope = (typeof SCOPES)[number];
export type BlurMode = 'here' | 'everywhere';
export type BlurGateState = 'clear' | 'blurring' | 'unread' | 'damaged';

export const MAX_TEXT = 200;

export interface BlurRow {
  id: string;
  kind: 'text' | 'box';
  mode: BlurMode;
  label: string;
  on: boolean;
  /** The keys of the pictures on which it has a place. */
  steps: string[];
  /** Its search is still running. */
  matching: boolean;
  /** The picture that must be read before it can search. */
  pending: string | null;
  texts: string[];
}

export interface BlurCover {
  id: string;
  on: boolean;
  box: Rect;
}

export interface StepBlurView {
  total: number;
  /** Those whose reading is over, also when it failed. */
  read: number;
  loading: boolean;
  /** Two for each picture: opened, and read. */
  load: { done: number; of: number };
  down: boolean;
  downReason: string;
  reading: boolean;
  unread: string[];
  keys: string[];
  rows: BlurRow[];
  covers: Record<string, BlurCover[]>;
  /** Of each picture in `covers`: changes when the picture does. */
  sigs: Record<string, string>;
  /** Rises whenever the capture's cover files have changed. */
  baked: number;
}

export interface BlurPhoto {
  key: string;
  src: string;
  /** The quarter turns clockwise that its photo has made since the session began: its boxes turn with it. */
  turns?: number;
}

export type StepBlurOp =
  | { op: 'box'; key: string; box: Rect; mode: BlurMode }
  | { op: 'text'; text: string }
  /** `whole`: with the blurs that the box has made of further lines under it, as when its drawing is undone. */
  | { op: 'remove' | 'unremove'; id: string; whole?: boolean }
  | { op: 'remove-at' | 'restore-at'; id: string; key: string; box: Rect }
  | { op: 'eye'; id: string; on: boolean }
  | { op: 'need'; key: string }
  | { op: 'reread' };

export type BlurOpReply = Reply<{ id?: string; existing?: true; box?: Rect; n?: number }>;
export type BlurGateReply = Reply<{ state: BlurGateState; pct: number; reread?: { ok: boolean; n?: number } }>;

type Scoped<More = unknown> = [request: { scope: BlurScope } & More];

export interface StepBlurRequests {
  /** With the id of the SOP whose pictures will be given. `restored`: the blurs that a crash had left unwritten. */
  'step-blur-open': { args: Scoped<{ sop?: string }>; reply: Reply<{ restored?: number }> };
  /** The capture's photos are its frames, whatever is sent. `sop`: the SOP's id, which is another once a copy was made. */
  'step-blur-photos': { args: Scoped<{ photos: BlurPhoto[] | null; sop?: string }>; reply: Reply<{ total: number }> };
  'step-blur-state': { args: Scoped; reply: Reply<StepBlurView> };
  'step-blur-op': { args: Scoped<StepBlurOp>; reply: BlurOpReply };
  /** A JPEG as base64, only for showing. */
  'step-blur-preview': { args: Scoped<{ key: string }>; reply: Reply<{ image: string | null }> };
  /** "sop": each covered picture as a data URL, by its key. `anyway`: also while some of them are not read. */
  'step-blur-bake': { args: Scoped<{ anyway?: boolean }>; reply: Reply<{ images?: Record<string, string> }> };
  'step-blur-gate': { args: Scoped<{ reread: boolean }>; reply: BlurGateReply };
  'step-blur-discard-lost': { args: Scoped; reply: Reply };
  /** `cancelled`: the SOP's file is again as it was at the opening, and so are the blurs that wait for it. */
  'step-blur-close': { args: Scoped<{ cancelled?: boolean }>; reply: Reply };
}
