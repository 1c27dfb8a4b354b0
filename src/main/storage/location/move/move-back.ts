// Moves the library back into a folder that it has left, and in which others may still look things up. That holds an old
// copy, named in its mark file by file, so only what has changed since is carried.

import path from 'node:path';
import { codedError } from '../../../../shared/errors.ts';
import { stopIfCancelled } from '../../../kit/cancelled.ts';
import { digestOf } from '../../../kit/file-digest.ts';
import { safeMkdirpUnderAsync } from '../../../kit/path-confine.ts';
import { noteCopied, readMovedMark, removeMovedMark } from '../../identity/moved-mark.ts';
import { realFolder } from '../../library-bounds.ts';
import { bringAlong, bringFile } from './bring-along.ts';
import { type MoveWish, type RelocationManifest, walkWhole } from './move-tree.ts';
import { removeGone } from './remove-gone.ts';
import { isIdentity, keyOf, type SourceWalk, totalBytes, walkSource } from './source-walk.ts';

const NOT_DOWNLOADED =
  'The old copy in this folder is partly in the cloud and not on this computer. Download the folder first (for example, “Keep on this device”), then try again. Nothing was moved.';

const documentsOf = ({ files }: SourceWalk) => files.filter((file) => !isIdentity(file));

export async function moveBack(wish: MoveWish & { trash(file: string): Promise<void> }): Promise<RelocationManifest> {
  const { sourceRoot, target, log, signal, tell, trash } = wish;
  const [fromReal, toReal] = await Promise.all([realFolder(sourceRoot), realFolder(target)]);
  // What others have written there since belongs to the library.
  await bringAlong({ from: toReal, to: fromReal, log, signal });
  const [walk, old, mark] = [await walkWhole(fromReal, wish), await walkSource(toReal), await readMovedMark(toReal)];
  if (!mark) throw new Error('The library has not left this folder.');
  // Whether that has changed, or was deleted since, nobody can tell.
  if (old.inCloud.length > 0) throw codedError('target-not-downloaded', NOT_DOWNLOADED);

  const [documents, copies] = [documentsOf(walk), documentsOf(old)];
  const total = copies.length + documents.length;
  let done = 0;
  function next(): void {
    stopIfCancelled(signal);
    tell?.({ phase: 'checking', done, total, share: done++ / total });
  }

  /** What the folder holds of the library. Anything else in it is somebody's own. */
  const held = new Map<string, string>();
  for (const file of copies) {
    next();
    const sum = await digestOf(path.join(toReal, ...file.segs, file.name));
    if (mark.copied.get(keyOf(file)) === sum) held.set(keyOf(file), sum);
  }
  const trip = { fromReal, toReal, known: held };
  const copied = new Map(mark.copied);
  await removeGone(walk, trip, trash);
  for (const segs of walk.dirs) await safeMkdirpUnderAsync(toReal, segs);
  for (const file of documents) {
    next();
    const sum = await bringFile(file, trip);
    if (!sum) continue;
    copied.set(keyOf(file), sum);
    await noteCopied(toReal, keyOf(file), sum);
  }
  log(`moved back; ${documents.length} file(s) checked`);
  const bytes = totalBytes(walk.files);
  // Until the switch the folder stays what it was, though with newer copies.
  const rollBack = async () => {};
  return { ...walk, sourceReal: fromReal, bytes, copied, rollBack, keep: () => removeMovedMark(toReal) };
}
