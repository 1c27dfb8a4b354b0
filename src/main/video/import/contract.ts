// What the job and the pipeline know of each other.

import type { TimeRange } from '../../../shared/recording.ts';
import type {
  ChoiceOffer,
  FacesLook,
  GoChoices,
  HeardWindow,
  ImportResult,
  LivePreview,
  PrivacyCounts,
  WritePlan,
} from '../../../shared/video-import.ts';

export interface ScanReport {
  done: number;
  total: number;
  preparing?: boolean;
}

export type PipelineProgress =
  | { stage: 'audio' | 'again' | 'ai-answer' | 'draft' }
  | { stage: 'opened'; duration: number }
  | { stage: 'picture'; read: number; duration: number }
  | ({ stage: 'preview' } & LivePreview)
  | { stage: 'candidates'; duration: number; regions: TimeRange[] }
  | { stage: 'transcript'; ranges: TimeRange[] }
  /** Speech waits for its model, which is being fetched. */
  | { stage: 'model'; sentence: string | null }
  | ({ stage: 'heard' } & HeardWindow)
  | { stage: 'regions'; regions: (TimeRange & { passed: boolean })[] }
  | { stage: 'judging'; regions: number }
  | { stage: 'faces'; look: FacesLook }
  | ({ stage: 'privacy' } & ScanReport)
  | { stage: 'ai-wait'; ms: number }
  | ({ stage: 'procedure' } & TimeRange)
  | { stage: 'scope'; chosen: TimeRange[] }
  | { stage: 'plan'; procedures: WritePlan[] }
  /** A procedure is known by its start. */
  | { stage: 'generate'; start: number; frames?: number; done?: number; total?: number; calls?: number }
  | { stage: 'frame'; t: number; thumb: string }
  | { stage: 'steps'; start: number; add: number };

/** What an import has asked the model for, in requests and estimated tokens. */
export interface Spent {
  calls: number;
  inputTokens: number;
}

/** What the job shows of an open privacy review. */
export interface WatchedReview {
  counts(): PrivacyCounts;
  /** `quiet`: only counts have moved. Returns the function that ends the subscription. */
  subscribe(changed: (quiet: boolean) => void): () => void;
}

/** Where an import waits for the user. A wait fails with `cancelledError` when its run is cancelled or over. */
export interface Gates {
  /** The user may choose while the recording is still being read. */
  onGo(run: (choices: GoChoices) => void): void;
  awaitGo(): Promise<GoChoices>;
  awaitPrivacy(review: WatchedReview): Promise<void>;
  awaitChoice(offer: ChoiceOffer): Promise<number[]>;
}

/** It belongs to one run, and goes dead with it. */
export interface RunLink {
  signal: AbortSignal;
  onProgress(record: PipelineProgress): void;
  gate: Gates;
}

export interface ImportOrder {
  id: string;
  videoPath: string;
  scratchDir: string;
}

/** One recording, from its opening until `release`. One run at a time; a run fails by throwing. */
export interface VideoImport {
  run(link: RunLink): Promise<void>;
  /** After a failure: whether `retry` can go on from what is kept. */
  canRetry(): boolean;
  retry(link: RunLink): Promise<void>;
  /** Writes those of the result's `rest`. */
  more(indices: number[], link: RunLink): Promise<void>;
  /** Why its SOPs could not land now; null when they could. */
  refusal(): Promise<string | null>;
  /** What the runs have come to so far, however they ended. */
  result(): ImportResult;
  /** For the log. */
  spent(): Spent;
  release(): Promise<void>;
}
