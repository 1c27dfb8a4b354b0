// The pieces from which exported pages are put together.

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };

/** Every text and attribute value that goes into a page passes this. */
export const escapeHtml = (value: string | number): string =>
  String(value).replace(/[&<>"']/g, (character) => ENTITIES[character] ?? '');

/** `content` is markup already. */
export const div = (className: string, ...content: string[]): string =>
  `<div class="${className}">${content.join('')}</div>`;

/** An element that holds nothing but this text. */
export const textIn = (tag: string, text: string | number, className = ''): string =>
  `<${tag}${className && ` class="${className}"`}>${escapeHtml(text)}</${tag}>`;
