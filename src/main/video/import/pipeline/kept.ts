// What an import is given, and what it keeps between its steps and its runs. A second try and writing more begin
// from here: nothing is read, heard or reviewed twice.

import type { Clock } from '../../../../shared/clock.ts';
import type { StoredManifest } from '../../../../shared/manifest.ts';
import type { FrameThumb, Keyframe, SpeechSegment } from '../../../../shared/recording.ts';
import type { GoChoices, ImportedSop, ProcedureOffer, ReviewNotice } from '../../../../shared/video-import.ts';
import type { LogLine } from '../../../kit/log-file.ts';
import type { AiClient } from '../../../shell/ai/ai-client.ts';
import type { VideoEngine } from '../../engine/door.ts';
import type { ActivityRegion, Stretch } from '../../signals/activity-regions.ts';
import type { Model } from '../asking/model.ts';
import type { Pacer } from '../asking/pacer.ts';
import type { ImageSize } from '../asking/tokens.ts';
import type { ImportOrder, RunLink } from '../contract.ts';
import type { PlannedProcedure } from '../finding/plan.ts';
import type { PrivacyReviewer, ReviewOutcome } from '../reviewer.ts';
import type { WrittenSop } from '../writing/steps.ts';
import type { Stills } from './stills.ts';

export interface Authorship {
  author: string;
  department: string;
}

export interface ProcessOrder extends Authorship {
  title: string;
  memberIds: string[];
  /** The group of an earlier write-up. */
  replace?: string;
}

/** The library and folder that were open when the import began. */
export interface ImportDestination {
  /** What lands together stays together: the library changes before or after it. */
  asWrite<T>(work: () => Promise<T>): Promise<T>;
  /** Why nothing may land now; null when it may. */
  refusal(): Promise<string | null>;
  newWorkingDir(): Promise<string>;
  /** Puts it into Review. */
  hold(document: StoredManifest, wd: string): Promise<{ id: string }>;
  noteForReview(id: string, note: ReviewNotice): Promise<unknown>;
  holdProcess(order: ProcessOrder): Promise<{ id: string } | null>;
}

export interface PipelineDeps {
  engine: VideoEngine;
  ai: Pick<AiClient, 'messages'>;
  pacer: Pacer;
  reviewer: PrivacyReviewer;
  destination: ImportDestination;
  /** What the user's choices do not replace. */
  meta: Authorship & { language: string };
  clock: Clock;
  log: LogLine;
}

export interface Recording extends ImageSize {
  duration: number;
  keyframes: (Keyframe & { camera: boolean })[];
  thumbs: FrameThumb[];
  /** When the screen came to a state that it had not shown before. */
  actions: number[];
}

export interface PassingRegion extends ActivityRegion {
  /** Too little is said in it to judge by. */
  silent: boolean;
}

export interface FinishedSop extends WrittenSop {
  /** Where in the recording it begins. */
  start: number;
}

export interface KeptImport extends ImportOrder, PipelineDeps {
  /** Of the run under way. */
  link: RunLink;
  /** With it the engine serves this import alone. */
  owner: symbol;
  model: Model;
  stills: Stills;

  recording: Recording;
  candidates: Stretch[];
  transcribedSeconds: number;
  /** After a privacy review, without what the user hid. */
  segments: SpeechSegment[];
  regions: PassingRegion[];
  choices: GoChoices;
  review: (ReviewOutcome & { frames: Set<number> }) | null;

  /** The user has had their say, and there is something to write from. */
  isPrepared: boolean;
  /** By the hint or by the user; null until then. */
  chosen: PlannedProcedure[] | null;
  /** Of these, what is still to be written, with the screens that may be sent; null until that is settled. */
  unwritten: PlannedProcedure[] | null;
  /** Found, and left for later. */
  rest: (ProcedureOffer & { procedure: PlannedProcedure })[];
  /** Written, and not yet in Review. */
  waiting: FinishedSop[];
  landed: (ImportedSop & { start: number })[];
  processId?: string;
}

export const doneAt = ({ recording }: KeptImport, t: number): number =>
  recording.keyframes.find((keyframe) => keyframe.t === t)?.done ?? t;

export const keyframeTimes = ({ recording }: KeptImport): number[] => recording.keyframes.map(({ t }) => t);
