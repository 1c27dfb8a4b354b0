/*
 * Cleans a picture ahead of its use; the answer is ok even when the picture is refused or no bytes
 * came.
 */
import type { GuardedHandle } from '../gate/handle.ts';
import type { Pictures } from './frame-cache.ts';

export function registerPictureRequests(handle: GuardedHandle, { sanitizeImage }: Pick<Pictures, 'sanitizeImage'>) {
  handle('picture-prepare', async (_, bytes) => {
    if (bytes instanceof Uint8Array) await sanitizeImage(bytes).catch(() => {});
    return { ok: true };
  });
}
