/*
 * Checks that memory and disk agree after queued changes, and that memory alone carries the state
 * when the disk fails.
 */
import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { putFiles, tempFolder } from '../../../test/support/temp-folder.ts';
import { fieldsOf, finiteOrNull } from '../../shared/plain.ts';
import { createStateFile } from './state-file.ts';

const counter = (file: string) =>
  createStateFile(file, { read: (stored) => finiteOrNull(fieldsOf(stored).count) ?? 0, write: (count) => ({ count }) });

test('the file ends as the last change, and a late write never brings back what was removed', async () => {
  const file = path.join(tempFolder(), 'new folder', 'state.json');
  const state = counter(file);
  // The writes run in call order, so 3 is written last.
  await Promise.all([1, 2, 3].map(state.set));
  expect(readFileSync(file, 'utf8')).toBe('{"count":3}');
  expect(counter(file).get()).toBe(3);

  // The removal is queued behind the write of 4, so the file goes last and the state falls back to
  // what read gives for undefined, 0.
  await Promise.all([state.set(4), state.remove()]);
  expect([existsSync(file), state.get()]).toEqual([false, 0]);
});

test('a damaged file is an empty one, and a change that cannot be written holds in memory', async () => {
  const folder = tempFolder();
  putFiles(folder, { 'state.json': '{"count":' });
  expect(counter(path.join(folder, 'state.json')).get()).toBe(0);

  // The parent is a file, so mkdir fails and set answers false; the state was held before the
  // write began.
  const state = counter(path.join(folder, 'state.json', 'below a file.json'));
  expect([await state.set(7), state.get()]).toEqual([false, 7]);
});
