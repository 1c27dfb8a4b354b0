// A request to the model as it is sent. Its pictures are laid between the JSON instead of going through it: twenty of them
// would hold up the process for a tenth of a second.

import { randomUUID } from 'node:crypto';
import type { MessageRequest } from './ai-messages.ts';

/** Shorter ones cost nothing. */
const PICTURE_CHARS = 10_000;
const BASE64 = /^[\w+/=]*$/;

export function bodyOf(request: MessageRequest): string | Blob {
  const mark = randomUUID();
  const pictures: string[] = [];
  const json = JSON.stringify(request, (_, value: unknown) => {
    if (typeof value !== 'string' || value.length < PICTURE_CHARS || !BASE64.test(value)) return value;
    pictures.push(value);
    return mark;
  });
  if (pictures.length === 0) return json;
  return new Blob(json.split(mark).flatMap((piece, at) => [piece, pictures[at] ?? '']));
}
