/*
 * Looks up process files in a real temporary folder and compares the path found, relative to the
 * root, or else the error text with the expected one.
 */
import { symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import { createProcess } from '../processes/process-format.ts';
import { locateProcessForOp } from './locate-process.ts';

test.each([
  ['plan', 'p', 'Team/plan.osproc'],
  ['jams..._what_now', 'p', 'Team/jams..._what_now.osproc'],
  ['plan', 'other', 'That process could not be found.'],
  ['../top', 'p', 'Invalid process id.'],
  ['..', 'p', 'Invalid process id.'],
  ['link', 'p', 'That process no longer exists.'],
])('the process %j with the id %j is located as %j', async (slug, id, expected) => {
  const text = JSON.stringify(createProcess({}, { id: 'p' }));
  const root = tempFolder({ 'Team/plan.osproc': text, 'Team/jams..._what_now.osproc': text, 'top.osproc': text });
  // The link leads to a readable process with the right id, yet it is refused: `lstat` looks at
  // the link itself, which is not a regular file.
  symlinkSync(path.join(root, 'top.osproc'), path.join(root, 'Team/link.osproc'));
  const location = await locateProcessForOp({ root, id, slug, folderRel: 'Team' });
  expect(location.ok ? path.relative(root, location.abs) : location.error).toBe(expected);
});
