/*
 * Feeds draftStateFrom one set of facts per row and compares the state it names. Each row starts
 * from a consistent first draft and gives only what differs from it, so a wrong state points to
 * those facts.
 */
import { expect, test } from 'vitest';
import { type DraftFacts, draftStateFrom } from './draft-state.ts';

const first = { id: 'a', version_pending: true };
const later = { ...first, parent_version_id: 'parent' };
const proposed = { ...later, pending_publish: true };

// Pending means the boolean true: 'a finished version' carries the string 'true', so it is
// established before its null tip is looked at.
test.each<[string, Partial<DraftFacts>, string]>([
  ['a first version in the making', {}, 'draft'],
  ['nothing', { opened: null }, 'unknown'],
  ['a finished version', { opened: { id: 'a', version_pending: 'true' }, tip: null }, 'established'],
  ['a draft behind a finished tip', { tip: { id: 'b' } }, 'unknown'],
  ['a draft behind another draft', { tip: { ...first, id: 'b' } }, 'unknown'],
  ['a draft that went into a kept copy', { forked: true }, 'unknown'],
  ['a working copy of another SOP', { staged: { ...first, id: 'b' } }, 'unknown'],
  ['a working copy that was finalised', { staged: { id: 'a' } }, 'unknown'],
  ['a later version in the making', { opened: later, staged: later }, 'live-draft'],
  ['a waiting proposal', { opened: proposed, proposal: true }, 'draft'],
  ['a proposal without its mark', { opened: later, proposal: true }, 'unknown'],
  ['a proposal’s mark in the library', { opened: proposed }, 'unknown'],
  ['a new SOP held in review', { held: true }, 'draft'],
  ['a held change that knows its base', { opened: { ...later, parent_content_sha256: 'f00' }, held: true }, 'draft'],
  ['a held change that does not', { opened: later, held: true }, 'unknown'],
])('%s: %j is %s', (_, facts, state) => {
  // The row's facts are spread last, so that even a null for opened replaces the default.
  expect(draftStateFrom({ opened: first, tip: first, ...facts })).toBe(state);
});
