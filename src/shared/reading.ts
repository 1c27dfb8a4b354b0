// What the text reader says of a picture.

import type { Rect } from './rects.ts';

export interface TextWord {
  text: string;
  /** Where it begins in its line's text. */
  at?: number;
  conf?: number;
  box: Rect;
  /** The box, grown into the gaps beside it. Hiding uses it where there is one. */
  cover?: Rect;
}

export interface TextLine {
  text: string;
  box: Rect;
  /** Without any, the whole line is one word. */
  words: TextWord[];
  conf?: number;
  engine?: 'ppocr' | 'vision';
  sharp?: number;
}

export interface ScreenClarity {
  /** The reading can be trusted to hold the picture's text. */
  clear: boolean;
  by?: 'sharpness' | 'no-detector' | 'unreadable';
  lines?: number;
  foggyShare?: number | null;
  error?: string;
}

export interface ScreenReading {
  w?: number;
  h?: number;
  lines: TextLine[];
  clarity: ScreenClarity;
  level?: 'fast';
  reuse?: { crops: number; reused: number };
  /** The picture was not read. */
  error?: string;
  /** The reader cannot start at all. */
  down?: true;
}

export const wordsOf = ({ text, box, words }: TextLine): TextWord[] =>
  words.length > 0 ? words : [{ text, at: 0, box }];
