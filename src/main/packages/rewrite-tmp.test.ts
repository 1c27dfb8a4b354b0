/*
 * Puts temporaries into a library’s hidden folder and sweeps them with a shifted `now`, so that
 * age is tested without waiting.
 */
import { readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { folderWith, tempFolder } from '../../../test/support/temp-folder.ts';
import { rewriteTempPathFor, sweepRewriteTmp } from './rewrite-tmp.ts';

const DAY_MS = 86_400_000;

// A name without a tag counts as another computer’s. The stem of 248 letters plus '.ostrel' makes
// 255, a common limit for names, so the ending needs room made for it.
test('our own leftovers go after a minute, other computers’ after a week, other files never', async () => {
  const others = ['a.ostrel.tmp.12.34.0123abcd', 'b.ostrel.tmp.m00000000.12.34.0123abcd'];
  const root = folderWith(...[...others, 'notes.txt'].map((name) => `.ostrel_library/tmp/${name}`));
  for (const stem of ['c', 'x'.repeat(248)]) {
    writeFileSync(await rewriteTempPathFor(path.join(root, `${stem}.ostrel`), root, 930), '');
  }
  const sweepAfter = async (ms: number) => (await sweepRewriteTmp(root, Date.now() + ms)).removed;

  // The sweeps run in this order on one folder: 61 seconds takes our two, so six days finds only
  // files that must last a week.
  expect([await sweepAfter(0), await sweepAfter(61_000), await sweepAfter(6 * DAY_MS)]).toEqual([0, 2, 0]);
  expect(await sweepRewriteTmp(root, Date.now() + 8 * DAY_MS)).toEqual({ ok: true, removed: 2, skipped: 1 });
});

test('a hidden folder that is a link is neither written to nor swept', async () => {
  const [root, elsewhere] = [tempFolder(), tempFolder({ 'tmp/a.ostrel.tmp.12.34.0123abcd': '' })];
  symlinkSync(elsewhere, path.join(root, '.ostrel_library'));
  expect(path.dirname(await rewriteTempPathFor(path.join(root, 'a.ostrel'), root))).toBe(root);
  expect(await sweepRewriteTmp(root, Date.now() + 8 * DAY_MS)).toMatchObject({ error: 'tmp dir escaped root' });
  expect(readdirSync(path.join(elsewhere, 'tmp'))).toHaveLength(1);
});
