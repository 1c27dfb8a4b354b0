// Pictures from outside on their way into an SOP.

import type { Reply } from '../reply.ts';

export interface PictureRequests {
  /** Cleans a picture ahead. Whoever uses it later finds it done, or hears then why it can't be used. */
  'picture-prepare': { args: [bytes: Uint8Array]; reply: Reply };
}

export interface PictureEvents {
  'image-prep-progress': { done: number; total: number };
}
