// What the parts of one blur session share. They change it only between their waits.

import type { Blur, BoxBlur } from '../../../shared/blurs.ts';
import type { TextLine } from '../../../shared/reading.ts';
import type { Size } from '../../../shared/rects.ts';
import type { GreyCopy } from '../spot-carry.ts';

export interface StepPhoto extends Size {
  key: string;
  /** The SHA-256 of the source bytes, and its first half. */
  digest: string;
  sig: string;
  /** The upright copy in the scratch folder. */
  png: string;
  grey: GreyCopy;
  state: 'queued' | 'reading' | 'read' | 'unread';
  lines: TextLine[];
  /** Whether it looks as another photo does in one of its areas, by that photo and the area. */
  sameAreas: Map<string, boolean>;
}

export type SessionChange = 'photos' | 'read' | 'blurs' | 'reread' | 'retried';

export interface SessionState {
  /** In the order of the list. */
  photos: Map<string, StepPhoto>;
  /** Every key of the last list, also those whose photo could not be opened. */
  given: Set<string>;
  /** The digests of the pictures that the page itself brought in: they came with this edit. */
  brought: Set<string>;
  blurs: Blur[];
  removed: Map<string, { blur: Blur; position: number }>;
  /** Boxes to aim again once their photo has been read anew. */
  reaim: Set<BoxBlur>;
  nextId(): string;
  /** Why the reader does not start; null while it does. */
  down: string | null;
  closed: boolean;
  rev: number;
  /** Raises `rev`, and tells the session's owner. */
  changed(what: SessionChange): void;
}

export const isSettled = ({ state }: StepPhoto): boolean => state === 'read' || state === 'unread';

export const awaitsAim = (blur: Blur): blur is BoxBlur =>
  blur.kind === 'box' && blur.mode === 'everywhere' && !blur.aimed;

/** Also those that wait to be brought back. */
export const everyBlur = ({ blurs, removed }: SessionState): Blur[] => [
  ...blurs,
  ...[...removed.values()].map(({ blur }) => blur),
];
