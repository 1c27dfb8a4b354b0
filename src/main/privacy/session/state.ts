// What the parts of one blur session share. They change it only between their waits.

import { randomUUID } from 'node:crypto';
import { type Blur, type BoxBlur, isSearching } from '../../../shared/blurs.ts';
import type { TextLine } from '../../../shared/reading.ts';
import type { Size } from '../../../shared/rects.ts';
import type { GreyCopy } from '../spot-carry.ts';
import type { Kin } from './kin.ts';

/** One picture. It stays when its step gets another, for boxes were drawn on it, and Undo brings it back. */
export interface StepPhoto extends Size {
  /** The beginning of the digest of the picture itself, also where its file shows it under covers. */
  id: string;
  /** The SHA-256 of the source bytes, and its first half. */
  digest: string;
  sig: string;
  /** The upright copy in the scratch folder. */
  png: string;
  /** Its source is a JPEG, and so should be what takes its place: a PNG of a photo is many times as large. */
  isPhoto: boolean;
  grey: GreyCopy;
  state: 'queued' | 'reading' | 'read' | 'unread';
  lines: TextLine[];
  /** Whether it looks as another photo does in one of its areas, by that photo and the area. */
  sameAreas: Map<string, boolean>;
}

/** As long as the digest in the name of a picture that a page sent. */
export const ID_LENGTH = 20;

export interface PhotoItem {
  key: string;
  /** Gives the source bytes; fails for a picture that can't be had. */
  load(): Promise<Uint8Array>;
  /** Equal names mean the same picture, so that nothing is loaded twice. */
  name?: string;
  /** The beginning of the picture's digest, where its file's name tells it. */
  id?: string;
  /** By how many quarters it was turned from the key's picture before it, where that is known. */
  turned?: number;
  /** It comes from the page, not from a file. */
  isBrought?: boolean;
}

/** What a key was given. Until it is opened, the picture before it tells what is covered. */
export interface GivenPhoto {
  item: PhotoItem;
  /** Names the picture until its digest does. */
  token: string;
  /** Null until it is opened, and when it can't be. */
  photo: StepPhoto | null;
  isTried: boolean;
}

const TOKEN = 'given ';
export const isToken = (name: string): boolean => name.startsWith(TOKEN);
/** A stored list may name one of an earlier session. */
export const newToken = (): string => TOKEN + randomUUID();

export type SessionChange = 'photos' | 'read' | 'blurs' | 'reread' | 'retried';

export interface SessionState {
  /** The last list, in its order. */
  given: Map<string, GivenPhoto>;
  /** By key: the photo that was opened last, so perhaps the one before that which is given. */
  photos: Map<string, StepPhoto>;
  /** Every picture that was opened here, by its id. */
  pictures: Map<string, StepPhoto>;
  kin: Kin;
  /** By key, the id of the first picture that it had here: what a stored list remembers is of that one. */
  first: Map<string, string>;
  /** The ids and the tokens of the pictures that the page itself brought in: they came with this edit. */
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

/** The picture itself, and all others that show the same, with the turns that lead from each to it. */
export function sightsOf({ kin, pictures }: SessionState, id: string): { photo: StepPhoto; quarters: number }[] {
  return kin.kinOf(id).flatMap(([other, quarters]) => {
    const photo = pictures.get(other);
    return photo ? [{ photo, quarters: (4 - quarters) % 4 }] : [];
  });
}

/** What the blurs hide on the key's photo can't be told yet, perhaps because a box still has to learn what it hides. */
export function isUncertain({ given, blurs }: SessionState, key: string): boolean {
  const { photo, isTried } = given.get(key) ?? { isTried: true };
  const concerned = blurs.filter((blur) => blur.on && (isSearching(blur) || (blur.kind === 'box' && blur.key === key)));
  // One that can't be opened shows what no blur can find there, but never what somebody has covered by hand.
  if (isTried && !photo) return concerned.some((blur) => blur.kind === 'box' && blur.key === key);
  if (concerned.length === 0) return false;
  return !photo || (concerned.some(isSearching) && (!isSettled(photo) || concerned.some(awaitsAim)));
}

/** Also those that wait to be brought back. */
export const everyBlur = ({ blurs, removed }: SessionState): Blur[] => [
  ...blurs,
  ...[...removed.values()].map(({ blur }) => blur),
];
