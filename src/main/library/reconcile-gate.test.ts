/*
 * Checks how planned actions are sorted and counted, which lineage is picked, and when files count
 * as settled. The settling cases run the real probe on files in a temporary folder and pass what
 * it saw to the verdict.
 */
import { appendFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { hastyClock } from '../../../test/support/fake-clock.ts';
import { writeSop } from '../../../test/support/sop-package.ts';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import { healthRow, pathsTouchedBy, pickOne, settledVerdict } from './reconcile-gate.ts';
import { probeFilesSettled } from './reconcile-probe.ts';

const actions = [
  { kind: 'keep', path: 'a' },
  { kind: 'archive', from: 'b', to: 'c' },
  { kind: 'drop-duplicate', path: 'd', sameAs: 'a' },
];

// Of the three actions `keep` changes nothing, so two are left to confirm.
test('no change to files is automatic', () => {
  const plan = { actions, conflicts: [{ kind: 'divergent-branch' }], drifted: true };
  expect(healthRow({ lineageId: 'L', title: '', plan })).toMatchObject({
    autoFixable: 0,
    needsConfirm: 2,
    needsDecision: 1,
    kinds: { auto: [], oneClick: ['archive', 'drop-duplicate'], refused: ['divergent-branch'] },
  });
});

test('one lineage is picked, and each of its files is watched once', () => {
  // Lineage a has nothing to do, so b comes first in order although c was listed before it. Path a
  // is named by two actions and appears once.
  const picked = pickOne(['c', 'a', 'b'].map((lineageId) => ({ lineageId, auto: lineageId === 'a' ? [] : actions })));
  expect([picked?.lineageId, pathsTouchedBy(picked?.auto ?? [])]).toEqual(['b', ['a', 'b', 'c', 'd']]);
});

test.each([
  ['settled', {}],
  ['library-not-quiet', { quietForMs: 119_000 }],
  ['stability-not-sampled-long-enough', { sampleMs: 1999 }],
  ['files-still-changing', { grows: true }],
  ['files-not-fully-present', { stem: 'arriving' }],
])('%s', async (reason, scene: { quietForMs?: number; sampleMs?: number; grows?: boolean; stem?: string }) => {
  const { quietForMs = 120_000, sampleMs, grows, stem = 'whole' } = scene;
  const folder = tempFolder({ 'arriving.ostrel': 'PK' });
  const file = path.join(folder, `${stem}.ostrel`);
  await writeSop(path.join(folder, 'whole.ostrel'));
  const clock = hastyClock();
  // The file grows 1000 ms into the default sample of 2500 ms, so the two signatures differ.
  if (grows) clock.after(1000, () => appendFileSync(file, 'more'));

  const seen = await probeFilesSettled([file], { sampleMs, clock });

  // The arriving file fails three tests at once, being neither present nor stable and sampled for
  // 0 ms; the verdict names the first.
  const verdict = settledVerdict({ ...seen, quietForMs, minQuietMs: 120_000, minSampleMs: 2000 });
  expect(verdict).toEqual({ settled: reason === 'settled', reason });
});
