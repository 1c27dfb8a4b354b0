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
  const { buffer, byteOffset, length } = bytes;
  // The same memory: a copy of each picture would keep the garbage collector busy.
  const view = buffer instanceof ArrayBuffer ? new Uint8Array(buffer, byteOffset, length) : new Uint8Array(bytes);
  return Buffer.from(await crypto.subtle.digest('SHA-256', view)).toString('hex');
}
