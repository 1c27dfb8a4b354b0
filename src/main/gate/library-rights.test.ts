/*
 * Puts the same capabilities to both library checks, moving it and creating one elsewhere, and
 * compares the refusal codes. An undefined code means that the check returned null and refuses
 * nothing.
 */
import { expect, test } from 'vitest';
import { capabilitiesOf } from '../../../test/support/capabilities.ts';
import { type CapabilitiesView, capabilitiesFor } from '../../shared/capabilities.ts';
import { checkLibraryCreateElsewhere, checkLibraryMove } from './library-rights.ts';

// The stranger may create elsewhere because his reason is not among those of organisation members,
// though he lacks manageLibrary just like the editor.
test.each<[string, CapabilitiesView | null, string | undefined, string | undefined]>([
  ['an ungoverned user', { ...capabilitiesOf('editor'), ...capabilitiesFor() }, undefined, undefined],
  ['an owner', capabilitiesOf('owner'), undefined, undefined],
  ['a team’s editor', capabilitiesOf('editor'), 'manageLibrary', 'manageLibrary'],
  [
    'a stranger to the library',
    { ...capabilitiesOf('reader'), reason: 'registered-to-another-org' },
    'manageLibrary',
    undefined,
  ],
  ['somebody whose role is not known', null, 'undecided', undefined],
])('moving the library and starting one elsewhere, for %s', (_, caps, move, create) => {
  expect([checkLibraryMove(caps)?.code, checkLibraryCreateElsewhere(caps)?.code]).toEqual([move, create]);
});
