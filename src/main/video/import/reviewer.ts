// Where the pipeline hands over to the privacy review, and what it gets back.

import type { SpeechSegment } from '../../../shared/recording.ts';
import type { StillPriority } from '../engine/door.ts';
import type { ScanReport, WatchedReview } from './contract.ts';

export interface ReviewOrder {
  importId: string;
  /** The times of the screens that could be sent: ascending, and never none. */
  frames: number[];
  duration: number;
  size: { w: number; h: number };
  /** As it was heard. */
  segments: SpeechSegment[];
  /** The PNG file of a screen, its camera strip cut away. It is made once; asking again can hurry it. */
  outPath(t: number, pri?: StillPriority): Promise<string>;
  signal: AbortSignal;
  onScan(report: ScanReport): void;
  /** Holds the import until the user continues (`privacyDone` of the jobs); fails when they cancel. */
  awaitUser(review: WatchedReview): Promise<void>;
}

/** It needs no text reader any more, and serves every later write-up of the import. */
export interface ReviewOutcome {
  /** With what the user hid replaced. */
  segments: SpeechSegment[];
  /** The picture of `outPath` as it may leave. A screen without a plan is hatched whole. */
  cover(t: number, png: Buffer): Promise<Buffer>;
  /** Takes the hidden values out of the speech that goes with a screen. */
  redact(speech: string): string;
  /** How many of the found items. */
  figures: { redacted: number; kept: number };
}

/** One for each import. */
export interface PrivacyReviewer {
  /** The user has asked for the review; the recording may still be being read. Never fails. */
  warmUp(signal: AbortSignal): void;
  /** Resolves once every screen is read and matched. A failure ends the import, without "Try again". */
  review(order: ReviewOrder): Promise<ReviewOutcome>;
  /** Ends the text reader. It is called however the first run ends, maybe twice. Never fails. */
  close(): Promise<void>;
}
