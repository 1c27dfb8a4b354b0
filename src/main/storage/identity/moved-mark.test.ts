/*
 * Runs the moved mark through real temporary folders: written, read back, added to and removed.
 * One test covers the text form at a large size, the other the JSON form and its change into text.
 */
import { expect, test } from 'vitest';
import { tempFolder } from '../../../../test/support/temp-folder.ts';
import { movedTo, noteCopied, readMovedMark, removeMovedMark, writeMovedMark } from './moved-mark.ts';

test('however large a library is, its old folder tells where it went and what it took along', async () => {
  const root = tempFolder({ '.ostrel_library/library.json': '{}' });
  expect(await movedTo(root)).toBeNull();
  // Pads to the 64 characters of a hex SHA-256 sum, so the mark grows to a lifelike size: 77
  // becomes 62 zeros and "77".
  const sumOf = (at: number) => `${at}`.padStart(64, '0');
  const copied = new Map(Array.from({ length: 200_000 }, (_, at) => [`Plant/Start pump ${at}.ostrel`, sumOf(at)]));
  await writeMovedMark(root, { to: '/Volumes/New/Ostrel', copied });
  expect(await movedTo(root)).toBe('/Volumes/New/Ostrel');
  const read = await readMovedMark(root);
  expect([read?.copied.size, read?.copied.get('Plant/Start pump 77.ostrel')]).toEqual([200_000, sumOf(77)]);
});

test('a folder that a library left under an earlier release is still known as such, until somebody stays there', async () => {
  const mark = { to: '/Volumes/New/Ostrel', copied: { 'Plant/pump.ostrel': '0a' } };
  const root = tempFolder({ '.ostrel_library/moved.json': JSON.stringify(mark) });
  expect(await movedTo(root)).toBe(mark.to);
  // Adding a file first rewrites the JSON mark as text, so the next read must show the old entry
  // and the new one together.
  await noteCopied(root, 'Plant/vat.ostrel', '0b');
  const copied = new Map(Object.entries({ ...mark.copied, 'Plant/vat.ostrel': '0b' }));
  expect(await readMovedMark(root)).toEqual({ to: mark.to, copied });
  await removeMovedMark(root);
  expect(await movedTo(root)).toBeNull();
});
