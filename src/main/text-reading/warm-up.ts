// The picture that an engine must read correctly before it is trusted.

import path from 'node:path';

export const WARM_PNG = path.join(import.meta.dirname, 'warm-up.png');
export const WARM_WORDS = Object.freeze(['READY', '2468']);

export function readsWarmUp(lines: readonly { text: string }[]): boolean {
  const read = lines.map(({ text }) => text.toUpperCase().replace(/[^A-Z0-9]/g, '')).join('');
  return WARM_WORDS.every((word) => read.includes(word));
}
