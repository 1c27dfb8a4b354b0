// Makes any text read as itself in Markdown: nothing that a person typed becomes a heading, a list, a link or HTML.

/** Not the joiners U+200C and U+200D, without which Persian, Hindi and many emoji read wrongly. */
const INVISIBLE = /[^\P{Cc}\t\n\r]|[\u200b\u200e\u200f\u202a-\u202e\u2066-\u2069\ufeff]/gu;

const linesOf = (text: string): string[] =>
  text
    .replace(INVISIBLE, '')
    .split(/\r\n?|\n/)
    .map((line) => line.trim());

/** "&" first, so that a typed "&lt;" and a typed "<" stay two things. */
const escapeRun = (text: string): string =>
  text
    .replace(/&(?=#?\w+;)/g, '&amp;')
    .replaceAll('<', '&lt;')
    .replace(/[\\`*_[\]|~]/g, '\\$&');

/** A line such as ":-" would make a table of the line above it. */
const guardStart = (escaped: string): string =>
  escaped.replace(/^(?:[#>+=-]|:(?=-))/, '\\$&').replace(/^(\d+)([.)])/, '$1\\$2');

/** On one line, for a place after other text. */
export const escapeInline = (text: string): string => escapeRun(linesOf(text).filter(Boolean).join(' '));

/** On one line, for a place where a block may begin, such as a list's item. */
export const escapeLineStart = (text: string): string => guardStart(escapeInline(text));

/** With its paragraphs and line breaks. */
export function escapeBlock(text: string): string {
  const lines = linesOf(text).map((line) => guardStart(escapeRun(line)));
  const paragraphs = lines
    .join('\n')
    .trim()
    .split(/\n{2,}/);
  return paragraphs.map((paragraph) => paragraph.replaceAll('\n', '  \n')).join('\n\n');
}

/** A heading's last "#" would be taken for its closing mark. */
export const heading = (level: number, text: string): string =>
  `${'#'.repeat(Math.min(level, 6))} ${escapeInline(text).replace(/#$/, '\\#')}`;

/** `block` is escaped already. */
export const quoted = (block: string): string => block && `> ${block.replaceAll('\n', '\n> ')}`;

/** Blocks as the text of a file; empty ones are left out. */
export const joinBlocks = (blocks: string[]): string => `${blocks.filter(Boolean).join('\n\n')}\n`;
