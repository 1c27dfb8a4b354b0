// What the parts of one blur session share. They change it only between their waits.

import type { Blur, BoxBlur } from '../../../shared/blurs.ts';
import type { TextLine } from '../../../shared/reading.ts';
import { type Rect, type Size, turnBox } from '../../../shared/rects.ts';
import type { GreyCopy } from '../spot-carry.ts';

/** One picture that was opened. It stays when its step gets another, for Undo brings it back. */
export interface Picture extends Size {
  /** The SHA-256 of the source bytes, and its first half. */
  digest: string;
  sig: string;
  /** The upright copy in the scratch folder. */
  png: string;
  /** Its source is a JPEG, and so should be what takes its place: a PNG of a photo is many times as large. */
  isJpeg: boolean;
  grey: GreyCopy;
  state: 'queued' | 'reading' | 'read' | 'unread';
  lines: TextLine[];
  /** Whether it looks as another picture does in one of its areas, by that picture and the area. */
  sameAreas: Map<string, boolean>;
}

export interface PhotoItem {
  key: string;
  /** Gives the source bytes; fails for a picture that can't be had. */
  load(): Promise<Uint8Array>;
  /** Equal names mean the same picture, so that nothing is loaded twice. */
  name: string;
  /** The beginning of the picture's digest, where its file's name tells it. Empty when its key never shows another. */
  id?: string | undefined;
  /** The quarter turns clockwise that its photo has made since the session began. */
  turns?: number;
}

/** What a key shows. A turn makes another picture of the same photo, and leaves the places on it as they are. */
export interface Photo {
  item: PhotoItem;
  /** As its item's; where that has none, one of its own until the digest is known. */
  id: string;
  /** Since its blurs were first drawn, which may have been before a crash. */
  turns: number;
  /** As it lay at first; null until it was opened once. */
  size: Size | null;
  /** Null until it is opened, and when it can't be. */
  picture: Picture | null;
  isTried: boolean;
  /** As it lay before it was turned. What is on its side now may be read there, and looks there as on other pictures. */
  earlier: readonly Photo[];
}

/** However it lay since the session began. */
export const everyLie = (photo: Photo): Photo[] => [photo, ...photo.earlier];

export type SessionChange = 'photos' | 'read' | 'blurs' | 'reread' | 'retried';

export interface SessionState {
  /** The keys of the last list, in its order. */
  keys: Set<string>;
  /** By key, also of keys that are in the list no more. */
  photos: Map<string, Photo>;
  /** By digest. */
  pictures: Map<string, Picture>;
  /** What each box was drawn on: its texts are looked for there, also when its step has gone or shows another photo. */
  under: Map<BoxBlur, Photo>;
  /** The blurs that each box has made of further lines under it, while nobody has asked for them apart. */
  made: Map<Blur, Set<Blur>>;
  /** The keys that somebody waits for, the most urgent last. */
  needed: string[];
  /** How the pictures lie that turns have made, by the beginning of their digests. */
  turned: Map<string, number>;
  blurs: Blur[];
  removed: Map<string, { blur: Blur; position: number }>;
  nextId(): string;
  /** Why the reader does not start; null while it does. */
  down: string | null;
  closed: boolean;
  rev: number;
  /** Raises `rev`, and tells the session's owner. */
  changed(what: SessionChange): void;
}

/** What blurs remember the places on its picture by: a step shows several in its time, and each has its own. */
export const placesKey = ({ item, id }: Photo): string => (id ? `${item.key} ${id}` : item.key);

export const photosListed = ({ keys, photos }: SessionState): Photo[] =>
  [...keys].flatMap((key) => photos.get(key) ?? []);

/** Nothing more will be found out about it. */
export const isSettled = (photo: Photo): boolean =>
  everyLie(photo).every(
    ({ isTried, picture }) => isTried && (picture === null || picture.state === 'read' || picture.state === 'unread'),
  );

/** Its texts are still to be looked for. */
export const awaitsAim = ({ under }: SessionState, blur: Blur): blur is BoxBlur =>
  blur.kind === 'box' && blur.mode === 'everywhere' && !blur.aimed && under.has(blur);

/** What somebody looks at, then what lies under a new box, then all others. */
export function byUrgency(state: SessionState): Photo[] {
  const needed = state.needed.toReversed().flatMap((key) => state.photos.get(key) ?? []);
  const underBoxes = state.blurs.flatMap((blur) => (awaitsAim(state, blur) && state.under.get(blur)) || []);
  return [...needed, ...underBoxes, ...photosListed(state)].flatMap(everyLie);
}

/** Also those that wait to be brought back. */
export const everyBlur = ({ blurs, removed }: SessionState): Blur[] => [
  ...blurs,
  ...[...removed.values()].map(({ blur }) => blur),
];

export const sizeAfter = ({ w, h }: Size, turns: number): Size => (turns % 2 ? { w: h, h: w } : { w, h });

/** From the pixels of the photo as it lay at first to those of its picture, and back. */
export const boxOnPicture = (box: Rect, picture: Size, { turns }: Pick<Photo, 'turns'>): Rect =>
  turnBox(box, sizeAfter(picture, turns), turns);
export const boxOnPhoto = (box: Rect, picture: Size, { turns }: Pick<Photo, 'turns'>): Rect =>
  turnBox(box, picture, -turns);
