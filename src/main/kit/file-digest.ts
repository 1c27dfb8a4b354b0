// Tells whether two files hold the same bytes without holding either in memory.

import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';

export async function digestOf(file: string): Promise<string> {
  const hash = createHash('sha256');
  for await (const chunk of createReadStream(file, { highWaterMark: 2 ** 20 })) hash.update(chunk);
  return hash.digest('hex');
}
