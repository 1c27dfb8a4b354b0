// Cleans texts on their way into a document or an export: banners, names typed into forms, generated pages.

import { textOr } from '../../shared/plain.ts';

const MAX_BANNER_LEN = 80;
const MAX_PROFILE_LEN = 200;

export interface Banner {
  text: string;
  /** False when the text is the fallback. */
  custom: boolean;
}

const oneLine = (value: unknown) =>
  textOr(value)
    .replace(/[\p{Cc}\s]+/gu, ' ')
    .trim();

/** Never leaves half of a character behind. */
const cut = (text: string, length: number) => text.slice(0, length).replace(/[\ud800-\udbff]$/, '');

/** What a PDF's built-in fonts can print. */
export const winAnsiSafe = (text: string): string => text.replace(/[^ -~\u00a0-\u00ff]/g, '').trim();

export function resolveBanner(raw: unknown, fallback = ''): Banner {
  const text = cut(oneLine(raw), MAX_BANNER_LEN);
  return { text: text || fallback, custom: text !== '' };
}

/** An author's or a department's name, on one line. */
export const profileText = (value: unknown): string => cut(oneLine(value), MAX_PROFILE_LEN);

/** Removes comments, but not what looks like one inside a string. */
export function stripCss(css: string): string {
  const stringOrComment = /("(?:\\.|[^"\\])*"?|'(?:\\.|[^'\\])*'?)|\/\*.*?(?:\*\/|$)/gs;
  return css.replace(stringOrComment, '$1');
}
