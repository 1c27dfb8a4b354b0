// The requests of the review that a recording gets before anything of it is sent.

import type { PrivacyOp, PrivacyReviewMaterial, ReviewBlur, ReviewPatch, ReviewSnapshot } from '../privacy-review.ts';
import type { Reply } from '../reply.ts';

export interface OpenedReview {
  /** The import's. */
  id: string;
  review: PrivacyReviewMaterial;
  state: ReviewSnapshot;
}

/** `existing`: the text was blurred already, by this blur. */
export type PrivacyOpReply = Reply<{ rev?: number; blur?: ReviewBlur; existing?: true }>;

export interface FrameRequest {
  t: number;
  /** With the covers that it would be sent with. */
  sent: boolean;
  thumb: boolean;
}

/** `image` is a JPEG in base64; `w` and `h` are the screen's full size, also for a thumbnail. */
export type FrameReply =
  { ok: true; t: number; sent: boolean; rev: number; w: number; h: number; image: string } | { ok: false };

export interface VideoPrivacyRequests {
  'video-import-privacy-review': { args: []; reply: Reply<OpenedReview> };
  'video-import-privacy-op': { args: [op: PrivacyOp]; reply: PrivacyOpReply };
  'video-import-privacy-frame': { args: [request: FrameRequest]; reply: FrameReply };
  'video-import-privacy-done': { args: []; reply: Reply };
}

export interface VideoPrivacyEvents {
  'video-import-review': ReviewPatch;
}
