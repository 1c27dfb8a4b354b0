/*
 * Checks each move on the reader's stack by the stack it leaves and the effects it asks for, in
 * order. Stacks are written as short texts, which one helper turns into entries both for the start
 * and for the expected end. Nothing is carried out: the effects are only compared as data.
 */
import { expect, test } from 'vitest';
import {
  dropSaveEffects,
  type NavResult,
  navBack,
  navCloseAll,
  navJump,
  navOpen,
  navRenameId,
  navReplaceTop,
  navStep,
  type ReaderNavStack,
} from './nav-stack.ts';

/** "a:p b:epn" is a promoted entry under one that is being edited, promoted and new; h stands for held. */
function stack(written: string): ReaderNavStack {
  // An empty text gives an empty stack, because the blank word is filtered out.
  const entries = written
    .split(' ')
    .filter(Boolean)
    .map((word) => {
      const [id = '', flags = ''] = word.split(':');
      const has = (flag: string) => flags.includes(flag);
      return { id, mode: has('e') ? 'edit' : 'read', promoted: has('p'), isNew: has('n'), held: has('h') } as const;
    });
  return { entries };
}

const blankB = { hasContent: (id: string) => id !== 'b' };
/**
 * Has the id of an entry below the top in the replace case, so that move must be refused.
 */
const [editedB] = stack('b:ep').entries;

// The columns are name, stack before, move, stack after and effects. In the first row "b" is
// promoted and new but blank, so it is deleted instead of finalised, after its save. In the rename
// "b a:ep" the old "b" gives way, and "a" takes its id with its own flags.
test.each<[string, string, (nav: ReaderNavStack) => NavResult, string, string[]]>([
  [
    'opening closes everything from the top down',
    'a:p b:epn',
    (nav) => navOpen(nav, 'c', blankB),
    'c',
    ['flush-save b', 'delete-blank-draft b', 'finalize a'],
  ],
  ['a new SOP opens for editing', '', (nav) => navOpen(nav, 'a', { isNew: true }), 'a:epn', []],
  ['a held SOP is never new', '', (nav) => navOpen(nav, 'a', { isNew: true, held: true }), 'a:h', []],
  ['no id, no move', 'a:e', (nav) => navOpen(nav, ''), 'a:e', []],
  ['a jump saves what it covers but does not close it', 'a:ep', (nav) => navJump(nav, 'b'), 'a:p b', ['flush-save a']],
  ['a jump to the top does nothing', 'a:e', (nav) => navJump(nav, 'a'), 'a:e', []],
  ['a jump brings an entry up instead of doubling it', 'a:p b c', (nav) => navJump(nav, 'a'), 'b c a:p', []],
  ['a step closes the top', 'a b:ep', (nav) => navStep(nav, 'c'), 'a c', ['flush-save b', 'finalize b']],
  ['a step to an entry further down', 'a b', (nav) => navStep(nav, 'a'), 'a', []],
  ['back uncovers the entry below', 'a b:p', navBack, 'a', ['finalize b']],
  ['back from the last entry', 'a', navBack, '', ['to-library']],
  ['without a content test nothing is deleted', 'b:pn', navCloseAll, '', ['finalize b', 'to-library']],
  ['a held SOP is saved, no more', 'b:epnh', (nav) => navCloseAll(nav, blankB), '', ['flush-save b', 'to-library']],
  ['only the same SOP replaces the top', 'b a', (nav) => navReplaceTop(nav, editedB ?? expect.fail()), 'b a', []],
  ['a renamed entry keeps its flags and stays single', 'b a:ep', (nav) => navRenameId(nav, 'a', 'b'), 'b:ep', []],
  ['a late rename leaves what is open by then alone', 'b:ep', (nav) => navRenameId(nav, 'a', 'b'), 'b:ep', []],
  [
    'saving is dropped for one SOP only',
    'a:p b:ep',
    (nav) => dropSaveEffects(navCloseAll(nav), 'b'),
    '',
    ['finalize a', 'to-library'],
  ],
])('%s', (_name, before, move, after, effects) => {
  const result = move(stack(before));
  expect(result.nav).toEqual(stack(after));
  // An effect becomes its type and then its id, as in "finalize a"; "to-library" has no id and
  // stands alone. This relies on the type being written first in the effect objects.
  expect(result.effects.map((effect) => Object.values(effect).join(' '))).toEqual(effects);
});
