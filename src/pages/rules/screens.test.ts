/*
 * Checks when the reader gives way to what lies beneath it. Each case changes a few fields of one
 * base setting, the SOP screen with a single reader entry.
 */
import { expect, test } from 'vitest';
import { shouldCloseReader } from './screens.ts';

/**
 * Its id matches `activeId` in one case and differs in the other, which alone decides whether the
 * reader stays.
 */
const editing = { id: 'a', mode: 'edit', promoted: true, isNew: false, held: false } as const;

test.each<[string, Partial<Parameters<typeof shouldCloseReader>[0]>, boolean]>([
  ['over the library', { screen: 'library' }, false],
  ['when a process opens', { screen: 'process', hasActiveDoc: true }, true],
  ['with nothing to edit', {}, true],
  ['with a document in the editor', { hasActiveDoc: true }, false],
  ['while its SOP still loads into the editor', { current: editing, activeId: 'a' }, false],
  ['while another SOP loads', { current: editing, activeId: 'b' }, true],
])('the reader makes way %s: %o → %s', (_name, setting, closes) => {
  expect(shouldCloseReader({ screen: 'sop', entries: 1, ...setting })).toBe(closes);
});
