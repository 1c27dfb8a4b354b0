// The recording's sound in the scratch folder, as bare samples. It is open only while it is read or written, so the
// folder can be removed at any time, and a late write does not bring the file back.

import { constants, open, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { diskSentenceFor } from '../../../kit/disk-sentences.ts';
import { PassingError } from '../door.ts';

export const SOUND_UNREAD = "The recording's audio could not be read.";

export type SoundFile = ReturnType<typeof createSoundFile>;

function explain(cause: unknown): never {
  throw new PassingError(diskSentenceFor(cause) ?? SOUND_UNREAD, { cause });
}

export function createSoundFile(scratchDir: string) {
  const file = path.join(scratchDir, 'audio16k.pcm');

  async function append(bytes: Uint8Array): Promise<void> {
    await using handle = await open(file, constants.O_WRONLY | constants.O_APPEND);
    await handle.appendFile(bytes);
  }

  /** What lies past the end is silence. */
  async function read(position: number, count: number): Promise<Int16Array> {
    await using handle = await open(file);
    const samples = new Int16Array(count);
    await handle.read(samples, 0, samples.byteLength, position * samples.BYTES_PER_ELEMENT);
    return samples;
  }

  return {
    create: () => writeFile(file, '', { mode: 0o600 }).catch(explain),
    append: (bytes: Uint8Array) => append(bytes).catch(explain),
    read: (position: number, count: number) => read(position, count).catch(explain),
  };
}
