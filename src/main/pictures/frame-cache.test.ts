/*
 * Runs the picture cache against a real folder on disk, with a decoder handed in as a spy. The
 * count of its calls tells whether a picture was worked on or answered from what was kept. Each
 * test of the cache builds its own rig, so that no counts or pictures pass from one to the next.
 * The last test needs no cache and reads sizes straight from the first bytes.
 */
import { existsSync, readdirSync, utimesSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import { decodeInProcess, plainPicture } from '../../../test/support/pictures.ts';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import { digestOfBytes } from '../kit/file-digest.ts';
import { createFrameCache } from './frame-cache.ts';
import { pixelsToUnpack } from './picture-type.ts';

function cacheRig(maxBytes?: number) {
  const dir = path.join(tempFolder(), 'cache');
  const decode = vi.fn(decodeInProcess);
  const progress = vi.fn();
  // Without `maxBytes` the property is undefined, so the cache falls back to its own default
  // limit. The spies come back beside the cache's methods.
  return { dir, decode, progress, ...createFrameCache({ dir, decode, progress, maxBytes, print: () => {} }) };
}

test.each([
  ['jpeg', 'jpeg'],
  ['png', 'png'],
  ['webp', 'png'],
] as const)('a %s comes back as %s without what it carried, and is decoded once', async (format, becomes) => {
  const { sanitizeImage, decode } = cacheRig();
  // Bytes after the end of a picture would survive a plain copy, but not an encoding from pixels.
  const bytes = Buffer.concat([await plainPicture({ format }), Buffer.from('stowaway')]);
  // Both calls work out the same digest, and the later one joins the cleaning that the earlier one
  // has under way.
  const [clean, same] = await Promise.all([sanitizeImage(bytes), sanitizeImage(bytes)]);
  expect((await sharp(clean).metadata()).format).toBe(becomes);
  expect(clean.includes('stowaway')).toBe(false);
  // The last call hands in the cleaned bytes themselves. They are kept under their own digest too,
  // so they are not encoded a second time.
  expect([same, await sanitizeImage(bytes), await sanitizeImage(clean)]).toEqual([clean, clean, clean]);
  expect(decode).toHaveBeenCalledOnce();
});

test('other types and wrong pixels are refused, and a failure is not remembered', async () => {
  const { sanitizeImage, decode } = cacheRig();
  const picture = await plainPicture();
  await expect(sanitizeImage(await plainPicture({ format: 'gif' }))).rejects.toThrow('not an image type');
  // The PNG signature is whole in these eleven bytes, but sniffing asks for at least twelve.
  await expect(sanitizeImage(picture.subarray(0, 11))).rejects.toThrow('not an image type');
  expect(decode).not.toHaveBeenCalled();
  // Two by two pixels need 16 bytes at four a pixel. With 15 the size passes and the count of
  // bytes does not.
  decode.mockResolvedValueOnce({ width: 2, height: 2, data: new Uint8Array(15) });
  await expect(sanitizeImage(picture)).rejects.toThrow('pixel data refused');
  // The bad answer served one call only. The failed cleaning has left the map and nothing was
  // stored, so this call decodes anew.
  await sanitizeImage(picture);
});

test('a picture that is being cleaned when the cache is cleared is answered but not kept', async () => {
  const { sanitizeImage, clearCache, decode, dir } = cacheRig();
  // Clearing in the middle of the decoding raises the generation from 0 to 1, while this cleaning
  // began at 0 and so skips the store.
  decode.mockImplementationOnce((bytes) => clearCache().then(() => decodeInProcess(bytes)));
  expect(await sanitizeImage(await plainPicture())).not.toHaveLength(0);
  expect(existsSync(dir)).toBe(false);
});

test('of a picture that is to be forgotten no copy stays, also under the name of what came in', async () => {
  const { sanitizeImage, forget, dir } = cacheRig();
  // A WebP becomes a PNG, so its cleaned copy has another digest than what came in.
  const [blurred, other] = await Promise.all([plainPicture({ format: 'webp' }), plainPicture({ color: 'blue' })]);
  await sanitizeImage(other);
  const others = readdirSync(dir);
  // Only the digest of the cleaned copy is handed over, yet the name of the source must go as
  // well.
  await forget(await digestOfBytes(await sanitizeImage(blurred)));
  expect(readdirSync(dir)).toEqual(others);
});

test('a full folder lets go of the picture that was used longest ago', async () => {
  const picture = (color: string) => plainPicture({ color, format: 'jpeg' });
  const [red, green, blue] = await Promise.all([picture('red'), picture('green'), picture('blue')]);
  // Room for two and a half pictures: two fit, a third pushes one out. A rig of its own measures
  // the size, which keeps that decoding out of the count.
  const { sanitizeImage, decode, dir } = cacheRig((await cacheRig().sanitizeImage(red)).length * 2.5);
  for (const bytes of [red, green]) await sanitizeImage(bytes);
  // Both files become equally old, so only the uses that follow decide which one goes.
  for (const name of readdirSync(dir)) utimesSync(path.join(dir, name), 1, 1);
  // Red is used again before blue comes in, which leaves green as the oldest. The second round
  // finds red and blue in the folder: three decodings in all.
  for (const bytes of [red, blue, red, blue]) await sanitizeImage(bytes);
  expect(decode).toHaveBeenCalledTimes(3);
  await sanitizeImage(green);
  expect(decode).toHaveBeenCalledTimes(4);
});

test('warming counts each picture that is not clean yet once, also one that fails', async () => {
  const { sanitizeImage, prewarm, progress } = cacheRig();
  const [known, fresh] = await Promise.all([plainPicture(), plainPicture({ color: 'blue' })]);
  await sanitizeImage(known);
  // The known picture is in the folder, the empty one is filtered out and the two fresh ones share
  // a digest. That leaves two, of which one is no picture.
  await prewarm([known, Buffer.from('no picture'), fresh, fresh, new Uint8Array()]);
  expect(progress.mock.calls.flat()).toEqual([1, 2].map((done) => ({ done, total: 2 })));
});

test('a page gets a smaller copy of a picture that it could not draw, and any other as it is', async () => {
  const { fileToShow, decode } = cacheRig();
  const folder = tempFolder();
  const save = async (name: string, width: number) => {
    const file = path.join(folder, name);
    writeFileSync(file, await plainPicture({ width, height: 5000 }));
    return file;
  };
  // 8000 × 5000 is exactly the limit of 40,000,000 and still passes; 8001 × 5000 is 40,005,000 and
  // does not.
  const [ordinary, huge] = [await save('a.png', 8000), await save('c.png', 8001)];
  expect(await fileToShow(ordinary)).toBe(ordinary);
  // Answers with a picture 40 wide, so that the width checked below proves that the copy came from
  // the decoder.
  decode.mockImplementation(async (_, options) => {
    expect(options?.longestSide).toBe(4000);
    return decodeInProcess(await plainPicture({ width: 40, height: 25 }));
  });
  // Both calls take the lock of the same key, and whichever comes second finds the copy already
  // stored.
  const [shown = ''] = await Promise.all([fileToShow(huge), fileToShow(huge)]);
  expect([await fileToShow(huge), (await sharp(shown).metadata()).width]).toEqual([shown, 40]);
  expect(decode).toHaveBeenCalledOnce();
});

test.each(['png', 'webp', 'jpeg'] as const)('the size of a %s is read from its first bytes', async (format) => {
  const bytes = await plainPicture({ width: 300, height: 20, format });
  // `fileToShow` reads just as many bytes, 32. 300 × 20 gives 6000, and a JPEG counts as 0.
  expect(pixelsToUnpack(bytes.subarray(0, 32))).toBe(format === 'jpeg' ? 0 : 6000);
});
