// Requests and events of the one video import.

import type { Reply } from '../reply.ts';
import type { ImportJobState, VideoLiveEvent } from '../video-import.ts';

interface Go {
  hint: string;
  /**
   * Typed as unknown, so the receiving side has to check its shape before reading anything from
   * it; the compiler vouches for nothing here.
   */
  privacy: unknown;
  keepFaces: boolean;
  author?: string;
  department?: string;
}

export interface VideoImportRequests {
  'video-import-status': { args: []; reply: { ok: true; job: ImportJobState } };
  'video-import-start': {
    args: [from: { source: 'pick' } | { path: string }];
    /**
     * A cancelled start fails with `cancelled` set and carries no message. Declaring `error` as
     * undefined lets a caller read it on a failed reply without first ruling out this case.
     */
    reply: Reply<{ id: string }> | { ok: false; cancelled: true; error?: undefined };
  };
  'video-import-go': { args: [choices: Go]; reply: Reply };
  'video-import-cancel': { args: []; reply: Reply };
  'video-import-choose': { args: [choice: { indices: number[] }]; reply: Reply };
  'video-import-retry': { args: []; reply: Reply };
  'video-import-retry-dismiss': { args: []; reply: Reply };
  'video-import-more': { args: [choice: { indices: number[] }]; reply: Reply };
  'video-import-dismiss-rest': { args: []; reply: Reply };
}

export interface VideoImportEvents {
  /** Idle when the import was somebody else's. */
  'video-import-progress': ImportJobState;
  'video-import-live': VideoLiveEvent;
}
