/*
 * Calls ensureBuilt repeatedly on one temporary folder, with a build that only notes that it ran
 * and answers a chosen exit code. The order matters: each expectation starts from the files and
 * the stamp that the one before left.
 */
import { expect, test } from 'vitest';
import { putFiles, tempFolder } from '../test/support/temp-folder.ts';
import { ensureBuilt } from './build-pages.ts';

test('the pages are built when a source of theirs has changed or the last build failed, and only then', async () => {
  const root = tempFolder({ 'src/pages/ui/Button.tsx': 'one', 'dist/pages/index.html': '' });
  async function buildsAfter(changes: Record<string, string>, exitCode = 0) {
    putFiles(root, changes);
    let built = false;
    await ensureBuilt(root, async () => {
      built = true;
      return exitCode;
    });
    return built;
  }

  expect(await buildsAfter({})).toBe(true);
  expect(await buildsAfter({ 'src/main/main.ts': 'new', 'src/pages/rules/x.test.ts': 'new' })).toBe(false);
  expect(await buildsAfter({ 'src/shared/terms.ts': 'new' })).toBe(true);
  await expect(buildsAfter({ 'src/pages/ui/Button.tsx': 'broken' }, 1)).rejects.toThrow('couldn’t be built');
  // The source is as it was before the failure, yet a build is due: the failed one left
  // "unfinished" in the stamp.
  expect(await buildsAfter({ 'src/pages/ui/Button.tsx': 'one' })).toBe(true);
});
