// A random hand at the real keyboard and mouse. `test/undone.test.ts` plays the same against real files.

import { expect, test } from 'vitest';
import { seededDice } from '../support/seeded.ts';
import { openEditor } from './editor-window.ts';

const MOVES = 40;

test.for([1, 2])('whatever a hand does is undone to the beginning and redone to the end (%i)', async (seed) => {
  const { page, field, button } = await openEditor({
    tags: ['vat'],
    warnings: ['Hot.'],
    steps: [{ instruction: 'Drain.', frame_path: '/frames/portal-list.png' }, 'Rinse.', 'Dry.'],
  });
  // The same seed gives the same choices, so a failing run can be repeated.
  const dice = seededDice(seed);
  const pick = <T>(choices: readonly T[]) => choices[dice.below(choices.length)] as T;
  // Clicks one of the matches by chance. `force` skips the wait for a button to be enabled or
  // uncovered, since a random move may well hit one that is not. At least one match must exist,
  // which the loop below sees to.
  const clickAny = async (selector: string) => {
    const found = page.locator(`.edit-surface ${selector}`);
    await found.nth(dice.below(await found.count())).click({ force: true });
  };
  // What counts as the same state: the text of each field in order, and the number of pictures.
  const sheet = () =>
    page.evaluate(() => [
      ...Array.from(document.querySelectorAll<HTMLTextAreaElement>('.edit-text'), (one) => one.value),
      `${document.querySelectorAll('.edit-surface .step-image').length} pictures`,
    ]);
  const moves = [
    () => clickAny('.edit-text'),
    () => page.keyboard.type(pick(['a', 'valve ', 'Stop. ', 'x\n', ' 😀'])),
    () => page.keyboard.type(pick(['more', 'of it, '])),
    () => page.keyboard.press(pick(['Backspace', 'Control+a', 'Home', 'End', 'Delete', 'Control+Backspace'])),
    () => clickAny('[aria-label="Move down"]'),
    () => clickAny('[aria-label="Delete step"]'),
    () =>
      button(pick(['+ Text', '+ Section', '+ Add warning']))
        .last()
        .click(),
    () => page.keyboard.press(pick(['Control+z', 'Control+Shift+z'])),
    () => page.waitForTimeout(pick([100, 900])),
  ];
  /** By key and by button in turn. */
  async function travel(name: 'Undo' | 'Redo', key: string) {
    // The count comes first because `isEnabled` would wait for a button that is not there until it
    // timed out.
    const isPossible = async () => (await button(name).count()) > 0 && (await button(name).isEnabled());
    for (let byKey = true; await isPossible(); byKey = !byKey) {
      await (byKey ? page.keyboard.press(key) : button(name).click());
    }
  }

  const start = await sheet();
  for (let move = 0; move < MOVES; move++) {
    // Keeps two steps or more before each move, so that one is left even after a deletion. The
    // added step goes into the history like any other and is undone too.
    if ((await button('Delete step').count()) < 2) await button('+ Text').last().click();
    await pick(moves)();
  }
  const end = await sheet();
  // The last move may have left the focus anywhere, or on something since deleted; the keys need
  // it inside the editor.
  await field('Title').focus();
  await travel('Undo', 'Control+z');
  expect(await sheet()).toEqual(start);
  await travel('Redo', 'Control+y');
  expect(await sheet()).toEqual(end);
});
