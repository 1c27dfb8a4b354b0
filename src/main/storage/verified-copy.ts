// Copies a file so that the destination either does not exist or is whole.

import path from 'node:path';
import { diskFiles } from '../kit/files.ts';
import { nameWith, type WriteOptions, writeFileSafely } from '../kit/write-file.ts';

export function copyVerifiedAtomic(source: string, destination: string, options: WriteOptions = {}): Promise<void> {
  // The options are also spread last below, so a caller's own values replace the temporary name or
  // the size check.
  const { files = diskFiles } = options;
  return writeFileSafely(
    destination,
    async (copy) => {
      await using original = await files.open(source, 'r');
      // The stream leaves the handle open; `await using` closes it, also when a write fails.
      for await (const chunk of original.createReadStream({ autoClose: false })) await copy.writeFile(chunk);
    },
    {
      what: 'copying a file',
      temporary: path.join(path.dirname(destination), nameWith(destination, `.varch-tmp.${process.pid}.${Date.now()}`)),
      async beforeRename(temporary) {
        // A source that has vanished gives null, whose missing size matches nothing, so the copy
        // fails before it takes the destination's name.
        const [original, copy] = await Promise.all([files.stat(source).catch(() => null), files.stat(temporary)]);
        if (original?.size !== copy.size) throw new Error('the copy could not be verified');
      },
      ...options,
    },
  );
}
