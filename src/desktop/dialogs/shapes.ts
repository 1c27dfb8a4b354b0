// What a dialog's page and the runtime say to each other.

import type { FileKind, Question } from '../desktop.ts';

export interface ChooserWish {
  kind: 'folder' | 'open' | 'save';
  title: string;
  message?: string;
  button: string;
  /** The folder to start in, or for "save" the suggested file. */
  start: string;
  kinds: FileKind[];
  mayCreate: boolean;
}

export type DialogWish = Question | ChooserWish;

export interface Place {
  name: string;
  path: string;
}

export interface Listing {
  folder: string;
  parent: string | null;
  entries: (Place & { isFolder: boolean })[];
  places: Place[];
  /** What the path field holds on arrival. */
  suggestion: string;
}

/** What becomes of a path that the user has confirmed. */
export type Verdict = { chosen: string } | { replaces: string } | { enter: string } | { problem: string };

export interface DialogBridge {
  wish(): Promise<DialogWish>;
  /** Asks for a window this much higher (or lower). */
  grow(pixels: number): void;
  answer(value: number | string | null): void;
  list(folder: string | null, kind: number, typed: string): Promise<Listing>;
  judge(folder: string, typed: string, kind: number): Promise<Verdict>;
  makeFolder(folder: string, name: string): Promise<Verdict>;
}
