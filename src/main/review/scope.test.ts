/*
 * Runs one row for each kind of user through `reviewScope`, and passes the resulting scope on to
 * `holdsNewSops`.
 */
import { expect, test } from 'vitest';
import { capabilitiesOf } from '../../../test/support/capabilities.ts';
import type { CapabilitiesView } from '../../shared/capabilities.ts';
import { holdsNewSops, reviewScope } from './scope.ts';

const EDITOR = capabilitiesOf('editor');
/**
 * Keeps the editor's rights in `can`, so the check for creating SOPs passes and `reason` alone
 * decides between the last two rows.
 */
const UNGOVERNED = { ...EDITOR, governed: false, position: 'ungoverned' } as const;

test.each<[string, CapabilitiesView | null, object, boolean]>([
  ['nobody', null, { see: 'none' }, false],
  ['a reader', capabilitiesOf('reader'), { see: 'none' }, false],
  ['an editor who may not publish', { ...EDITOR, can: { ...EDITOR.can, publish: false } }, { see: 'none' }, false],
  ['a contributor', capabilitiesOf('contributor'), { see: 'own', land: false, send: true }, true],
  ['an owner', capabilitiesOf('owner'), { see: 'all', land: true, managed: true }, true],
  ['a member of an open library', { ...UNGOVERNED, reason: 'open-library' }, { see: 'all', managed: false }, true],
  ['somebody alone', { ...UNGOVERNED, reason: 'roles-not-yet-known' }, { see: 'own', land: true, shared: false }, true],
])('the scope of %s', (_, view, scope, holds) => {
  // A row names just the scope fields that matter to it, since toMatchObject ignores the others;
  // the boolean must match exactly.
  expect([reviewScope(view), holdsNewSops(reviewScope(view))]).toMatchObject([scope, holds]);
});
