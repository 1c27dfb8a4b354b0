// Tells whether two files hold the same bytes without holding either in memory.

import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';

export async function digestOf(file: string): Promise<string> {
  const hash = createHash('sha256');
  for await (const chunk of createReadStream(file, { highWaterMark: 2 ** 20 })) hash.update(chunk);
  return hash.digest('hex');
}

/** Off the main thread: a photo takes longer to hash than a click may wait. */
export async function digestOfBytes(bytes: Uint8Array): Promise<string> {
  return Buffer.from(await crypto.subtle.digest('SHA-256', bytes)).toString('hex');
}
