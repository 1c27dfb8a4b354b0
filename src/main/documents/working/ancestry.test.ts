/*
 * Pins how a chain of edit sessions is read, extended and capped, and how it decides whether a
 * replaced save was lost. The cases are plain manifests passed straight to the functions, so no
 * disk or lock is involved.
 */
import { expect, test } from 'vitest';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { chainFromOpened, nextEditSessions, overwrittenSave } from './ancestry.ts';
import { type Baseline, baselineFor } from './baseline.ts';

/**
 * Equal times make the chain count as current; overriding `updated_at` alone makes it stale.
 */
const withChain = (...edit_sessions: string[]) => ({
  id: 'sop',
  updated_at: 't9',
  edit_sessions,
  edit_sessions_at: 't9',
});

test('a chain that was not stamped for this state ends in a gap', () => {
  expect(chainFromOpened(withChain('t1', 't2'))).toEqual(['t1', 't2']);
  expect(chainFromOpened({ ...withChain('t1'), updated_at: 't10' })).toEqual(['t1', '?']);
  expect(chainFromOpened({})).toEqual(['?']);
});

test('a full chain drops its oldest entries but never forgets a gap', () => {
  // The gap and t0 to t62 fill all 64 places. Adding "new" pushes the gap out, so it is written
  // over t0, while t62 is already last and adds nothing.
  const full = ['?', ...Array.from({ length: 63 }, (_, n) => `t${n}`)];
  expect(nextEditSessions(full, 'new')).toEqual(['?', ...full.slice(2), 'new']);
  expect(nextEditSessions(full, 't62')).toEqual(full);
});

// We opened t2, which was built on t1, and saved t3.
const ours = { id: 'sop', updated_at: 't3' };
const saved: Baseline = {
  ...baselineFor('', null, ours),
  origin: 'save',
  sessionOpened: 't2',
  openedChain: ['?', 't1'],
};

// Rows follow the order of the checks, since the first that applies gives the reason. With t2, ?,
// t8 only t8 follows the gap, so our t3 may be hidden in it; with ?, t1 the unbroken end reaches
// t1, so t3 was ignored.
test.each<[string, boolean, StoredManifest, Partial<Baseline>?]>([
  ['not-our-save', false, withChain('t2'), { origin: 'open' }],
  ['working-copy-not-the-save', false, withChain('t2'), { updatedAt: 'before-more-edits' }],
  ['different-document', false, { ...withChain('t2'), id: 'other' }],
  ['unchanged', false, ours],
  ['replaced-in-the-same-instant', true, { ...ours, steps: [{ heading: 'Rinse' }] }],
  ['replaced-by-the-file-we-started-from', true, { id: 'sop', updated_at: 't2' }],
  ['no-ancestry', false, { ...withChain('t2'), updated_at: 'another-program' }],
  ['built-on-our-save', false, withChain('?', 't2', 't3')],
  ['no-ancestry', false, withChain('t2', '?', 't8')],
  ['replaced-without-building-on-it', true, withChain('?', 't1', 't2')],
  ['replaced-without-building-on-it', true, withChain('?', 't1')],
])('a save is judged %s (case %#)', (reason, lost, disk, change) => {
  expect(overwrittenSave({ baseline: { ...saved, ...change }, working: ours, disk })).toEqual({ lost, reason });
});
