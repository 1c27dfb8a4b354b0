// Requests and events of a capture session, and the requests that build a new SOP.

import type { CaptureFrameEvent, CaptureMode, CapturePurpose, SessionView, TypedTexts } from '../capture.ts';
import type { ContentSource, SequenceItem, UploadedFile } from '../content-sources.ts';
import type { CropHint } from '../manifest.ts';
import type { Failure, Reply } from '../reply.ts';
import type { NewDocument } from './documents.ts';

/** Why the privacy blur does not let a capture go yet. */
export interface BlurHold extends Failure {
  blursDamaged?: true;
  blurring?: true;
  blurUnread?: true;
}

/** Fields that the program fills in for want of better. */
export type Assumed = ('author' | 'department')[];

export interface BuildRequest {
  author?: string;
  department?: string;
  assumed?: Assumed;
  /** Send the capture although its blurs are not finished. */
  blurAnyway?: boolean;
}

export interface BuiltSop extends NewDocument {
  ok: true;
  /** How many sources gave nothing, and why the first of them did. */
  failedParts?: number;
  failedBecause?: string;
  /** The typed texts among them, which exist nowhere else. */
  failedNotes?: string[];
  imagesUnmatched?: number;
}

export type NewSopReply = BuiltSop | BlurHold;

export interface StartOptions {
  force?: boolean;
  purpose?: CapturePurpose;
}

type Counted = Reply<{ frame_count: number }>;
type Started = Reply<{ session_id: string }>;

export interface CaptureRequests {
  'capture-start': {
    args: [mode?: CaptureMode, options?: StartOptions];
    reply: Started | { ok: false; needsConfirm: true; frame_count: number; error?: undefined };
  };
  'capture-stop': { args: []; reply: Reply };
  'capture-mode-set': { args: [mode: CaptureMode]; reply: Reply<{ mode: CaptureMode }> };
  /** Throws away the session's frames; of a session without any, the backup. */
  'capture-discard': { args: []; reply: Reply<{ framesCleared: number; filesDeleted: number }> };
  'capture-decline-backup': { args: []; reply: Reply & { marked: boolean } };
  'capture-status': { args: []; reply: SessionView | (Failure & { active: false; frames: []; recoverable: null }) };
  'capture-restore-backup': { args: []; reply: Counted };
  'capture-resume': { args: []; reply: Reply & { resumed: boolean; frame_count: number } };
  'capture-frame-delete': { args: [index: number]; reply: Counted };
  'capture-frame-reorder': { args: [from: number, to: number]; reply: Counted };
  'capture-frame-annotate': { args: [index: number, text: string]; reply: Reply };
  /** Takes the place of all that was typed before. */
  'capture-keep-typed': { args: [typed: TypedTexts]; reply: Reply };
  'capture-frame-set-crop': { args: [index: number, crop: CropHint]; reply: Reply<{ crop_hint: CropHint }> };

  /** Null when the user cancelled, or the session ended meanwhile. */
  'take-screenshot': { args: [mode?: CaptureMode, interactive?: boolean]; reply: CaptureFrameEvent | Failure | null };
  'start-session': { args: [mode?: CaptureMode, options?: Pick<StartOptions, 'purpose'>]; reply: Started };
  'stop-session': { args: []; reply: Reply };
  'set-capture-mode': { args: [mode: CaptureMode]; reply: { ok: true; mode: CaptureMode } };
  /** The shortcuts take screenshots only in "screenshot". */
  'set-ui-capture-mode': { args: [mode: string]; reply: { ok: true; uiMode: string } };

  'capture-submit': { args: [request: BuildRequest]; reply: NewSopReply };
  'capture-build-manual': { args: [request: BuildRequest & { sequence?: SequenceItem[] }]; reply: NewSopReply };
  'capture-build-mixed': { args: [request: BuildRequest & { sources: ContentSource[] }]; reply: NewSopReply };
  /** Of whatever is being built from gathered material. The build's own reply then says that it was called off. */
  'capture-build-cancel': { args: []; reply: Reply };
  'capture-text': { args: [request: BuildRequest & { input: string }]; reply: NewSopReply };
  'capture-upload': { args: [request: BuildRequest & { files: UploadedFile[] }]; reply: NewSopReply };
  'capture-upload-images': {
    args: [request: BuildRequest & { files: UploadedFile[]; ordered?: boolean }];
    reply: NewSopReply;
  };
}

export interface CaptureEvents {
  'capture-frame': CaptureFrameEvent;
  'session-started': { session_id: string; mode: CaptureMode };
  'session-stopped': Record<string, never>;
  /** What a shortcut was to do did not happen, and the sentence says why. */
  'shortcut-failed': Failure;
}
