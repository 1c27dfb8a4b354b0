// The material from which an SOP, or more steps for one, are built.

export interface UploadedFile {
  buffer: Uint8Array;
  filename: string;
  /** The media type as the page knows it; nothing is decided by it. */
  type: string;
  note?: string;
}

/** `key` is a frame's `image_path`. */
export type SequenceItem = { kind: 'frame'; key: string } | { kind: 'note'; text: string };

interface Placed {
  /** The keys of the captured frames that follow this source in the user's order. */
  beforeFrames?: string[];
}

export type ContentSource =
  | { kind: 'capture'; frameAnchors?: Record<string, number> }
  | ({ kind: 'images'; files: UploadedFile[]; ordered?: boolean } & Placed)
  | ({ kind: 'files'; files: UploadedFile[] } & Placed)
  | ({ kind: 'text'; text: string } & Placed)
  | { kind: 'manual'; sequence?: SequenceItem[] }
  | { kind: 'reprocess'; targetId: string };
