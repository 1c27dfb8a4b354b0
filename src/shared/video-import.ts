// A video import as the pages see it. Instants are milliseconds since 1970, spans of work are milliseconds, and
// places in the recording are seconds.

import type { TimeRange } from './recording.ts';

export const STAGES = Object.freeze(['reading', 'finding', 'transcribing', 'judging', 'writing', 'adding'] as const);
export type StageKey = (typeof STAGES)[number];

export const STAGE_LABELS: Readonly<Record<StageKey, string>> = Object.freeze({
  reading: 'Reading the video',
  finding: 'Spotting on-screen activity',
  transcribing: 'Listening',
  judging: 'Finding procedures',
  writing: 'Writing the steps',
  adding: 'Adding for review',
});

/** How those values of `detail` begin that the pages tell from the others. */
export const DETAILS = Object.freeze({
  again: 'Taking another pass',
  waiting: 'Waiting for the AI limit',
  judging: 'Reading what was said',
});

export const HINT_MAX_CHARS = 300;

/** "manual": the user checks and blurs every screen before anything is sent. */
export type PrivacyMode = 'off' | 'manual';

export interface GoChoices {
  hint: string;
  privacy: PrivacyMode;
  keepFaces: boolean;
  author?: string;
  department?: string;
}

export interface ProcedureOffer extends TimeRange {
  i: number;
  title: string;
}

export interface ChoiceOffer {
  reason: 'no-match';
  hint: string;
  procedures: ProcedureOffer[];
}

export interface StageRecord {
  key: StageKey;
  label: string;
  startedAt: number | null;
  /** Null until the stage is over. */
  ms: number | null;
  skipped?: true;
}

export interface PrivacyCounts {
  frames: number;
  rev: number;
  blurs: number;
  /** Blurs that are still being looked for on other screens. */
  matching: number;
}

/** How far the screens have been read for the privacy check. */
export interface ScanProgress {
  total: number;
  done: number;
  startedAt: number;
  pct: number;
  etaMs: number | null;
}

export type StripSide = 'top' | 'bottom' | 'left' | 'right';

export interface FacesLook {
  looked: true;
  found: boolean;
  tiles: number;
  strip?: StripSide;
  corner?: string;
  /** There was no activity to look at. */
  nothing?: true;
}

export interface ImportTimeline {
  duration: number;
  candidates: TimeRange[];
  regions: (TimeRange & { passed: boolean })[];
  procedures: TimeRange[];
  /** Empty unless a hint narrowed the procedures. */
  chosen: TimeRange[];
}

export interface WritePlan extends TimeRange {
  title: string;
  frames: number;
  calls: number;
}

export interface ProcedureProgress extends WritePlan {
  done: number;
  answered: number;
  started: boolean;
  /** Null until it is written. */
  steps: number | null;
}

/** Why a reviewer should look twice. */
export interface ReviewNotice {
  code: string;
  notice: string;
}

export interface ImportedSop {
  id: string;
  title: string;
  steps: number;
  review?: ReviewNotice;
}

export interface ImportResult {
  /** All that has reached Review, also when the import failed afterwards. */
  sops: ImportedSop[];
  candidates: number;
  /** Found and not written. */
  rest?: ProcedureOffer[];
  scoped?: true;
  privacy?: { redacted: number; kept: number };
  transcribedSeconds: number;
  videoSeconds: number;
}

export type ImportGate = 'go' | 'privacy' | 'choose';

export interface ImportJob {
  state: 'running' | 'done' | 'failed' | 'cancelled';
  id: string;
  file: string;
  /** It waits for the user's choices before anything is sent. */
  preview: boolean;
  /** Moved forward by every wait for the user. */
  startedAt: number;
  endedAt: number | null;
  pausedAt: number | null;
  pausedMs: number;
  elapsedMs: number;
  stage: StageKey | 'done' | null;
  stages: StageRecord[];
  label: string;
  pct: number | null;
  detail: string;
  /** How far the speech model has been fetched, while listening waits for it. */
  waitingFor?: string;
  phase?: 'judging' | 'writing';
  go: GoChoices | null;
  awaiting: ImportGate | null;
  /** While the privacy check is open. */
  privacy: PrivacyCounts | null;
  /** Once the user has finished it. */
  checked?: { blurs: number };
  kept?: { screens: number; blurs: number };
  choose: ChoiceOffer | null;
  videoSeconds?: number;
  readSeconds?: number;
  hearing?: { done: number; total: number; at?: number; ranges: TimeRange[] };
  timeline: ImportTimeline;
  scan?: ScanProgress;
  faces?: FacesLook;
  write?: { procedures: ProcedureProgress[]; startedAt?: number };
  steps: number;
  retried: number;
  continued: boolean;
  error: string;
  canRetry: boolean;
  result?: ImportResult;
}

export type ImportJobState = ImportJob | { state: 'idle'; elapsedMs: 0 };

export interface LivePreview {
  t: number;
  slice: number;
  w: number;
  h: number;
  rgba: Uint8Array;
}

export interface HeardWindow {
  from: number;
  to: number;
  lines: { t: number; text: string }[];
}

export type VideoLiveEvent =
  | ({ kind: 'preview' } & LivePreview)
  | ({ kind: 'heard' } & HeardWindow)
  /** A screen on its way to the model, as a base64 JPEG. */
  | { kind: 'frame'; t: number; thumb: string };

/** "1:05". The minutes go on beyond 59. */
export function minuteClock(seconds: number): string {
  if (!Number.isFinite(seconds)) return '';
  return `${Math.floor(seconds / 60)}:${String(Math.floor(seconds % 60)).padStart(2, '0')}`;
}

/** The clock stands still while the import waits for the user. */
export const jobElapsedMs = (job: ImportJob, now: number): number =>
  Math.max(0, (job.endedAt ?? job.pausedAt ?? now) - job.startedAt);
