/*
 * Drives the SOP editor in a browser window with mouse and keyboard input, and checks text, caret,
 * focus, undo and what reaches the stored document. Each test opens its own window through
 * `openEditor`, which hands back the page, a fake main process and the stored file. Timing is
 * steered from the fake side: `main.answer` sets the reply of a channel, and `main.hold` keeps
 * calls waiting until the test lets them go. That way a test can type, click or leave while a save
 * is under way. Where the caret matters, `textWithCaret` puts text and caret into one string to
 * compare.
 */
import { expect, test } from 'vitest';
import { failure } from '../../src/shared/reply.ts';
import { dialogs } from '../support/locators.ts';
import { openEditor, textWithCaret } from './editor-window.ts';

test('a save that comes back moves neither text nor caret, even when the file tidied the text', async () => {
  const { page, main, file, field, saved } = await openEditor();
  const saves = main.hold('document-save');
  await field('Title').click();
  await page.keyboard.type(' day');
  await page.keyboard.press('Home');
  await page.keyboard.type('New ');
  let save = await saves.next();
  // Autosave may send the title half typed, so earlier saves are let through until one carries the
  // whole text. 'New ' in front of ' day' puts two spaces in a row, which is what the loop waits
  // for.
  while (save.args[0].data.title !== 'New  day') {
    save.release();
    save = await saves.next();
  }
  file.doc = { ...file.doc, title: 'New day' };
  saves.end();
  await saved();
  await page.keyboard.type('hire');
  // The field keeps its own text: 'New ', 'hire' and ' day'. Had the stored 'New day' been put in,
  // the same typing after the fourth character would give 'New hireday'.
  expect(await textWithCaret(field('Title'))).toBe('New hire| day');
});

test('whatever was done last is undone first, a phrase at a time, and the caret goes to where the text changes', async () => {
  const { page, field, button, step, expectFocusIn } = await openEditor({ steps: ['Drain.', 'Rinse.', 'Dry.'] });
  const [first, second] = [field('Step 1 instruction'), field('Step 2 instruction')];
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  await first.press('Home');
  // This typing makes two undo entries, 'Stop. ' and 'Wait. '. The Backspace after it is a third,
  // and the deletion of step 3 a fourth.
  await page.keyboard.type('Stop. Wait. ');
  await press('Backspace');
  await step(3).getByRole('button', { name: 'Delete step' }).click();
  await second.click();
  // The caret stands in step 2, but the last change was the deletion, so the step comes back and
  // takes the focus.
  await press('Control+z');
  await expectFocusIn('Step 3 instruction');
  await press('Control+z', 'Control+z');
  await expectFocusIn('Step 1 instruction');
  expect(await textWithCaret(first)).toBe('Stop. |Drain.');
  // Both redo shortcuts are tried: one types 'Wait. ' again, the other repeats the Backspace, so
  // no space is left before 'Drain.'.
  await press('Control+Shift+z', 'Control+y');
  expect(await textWithCaret(first)).toBe('Stop. Wait.|Drain.');
  await button('Undo').click();
  await page.keyboard.type('Then ');
  expect(await textWithCaret(first)).toBe('Stop. Wait. Then |Drain.');
  expect(await button('Redo').count()).toBe(0);

  await button('+ Add tag').click();
  await page.keyboard.type('x');
  // In the field of a new tag, Control+z takes back only what was typed there; the instruction
  // changed earlier stays.
  await press('Control+z');
  expect([await field('New tag').inputValue(), await first.inputValue()]).toEqual(['', 'Stop. Wait. Then Drain.']);
});

test('a date can be typed anew, and one left empty comes back', async () => {
  const { page, field, saves } = await openEditor();
  const date = field('Date created');
  // Backspace clears one part of the date, and a date input with a part missing reports an empty
  // value.
  await date.press('Backspace');
  expect(await date.inputValue()).toBe('');
  await date.fill('2026-03-05');
  await expect.poll(saves).toHaveLength(1);
  await date.press('Backspace');
  await field('Title').click();
  await page.getByText('March 5, 2026').waitFor();
  expect(await date.inputValue()).toBe('2026-03-05');
});

test('a title left empty stays empty under the caret, and takes the stored one back afterwards', async () => {
  const { page, field, saved, saves } = await openEditor();
  await field('Title').fill('');
  await expect.poll(saves).toHaveLength(1);
  await saved();
  expect(await field('Title').inputValue()).toBe('');
  await page.keyboard.press('Tab');
  expect(await field('Title').inputValue()).toBe('Clean the vat');
});

test('a save that comes back in the middle of Japanese input doubles nothing', async () => {
  const { page, main, file, field, saved } = await openEditor({ steps: [''] });
  const input = await page.context().newCDPSession(page);
  // Sets the text that is still being composed, with the caret at its end. Each call replaces the
  // composition before it, as an input method does.
  const compose = (text: string) =>
    input.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
  const saves = main.hold('document-save');
  await field('Step 1 instruction').focus();
  await compose('に');
  // This save starts while the composition is open. An answer that rewrote the field now could
  // leave 'に' standing beside the final '日本'.
  await saves.next();
  saves.end();
  await saved();
  await compose('にほん');
  await input.send('Input.insertText', { text: '日本' });
  expect(await textWithCaret(field('Step 1 instruction'))).toBe('日本|');
  await expect.poll(() => file.doc.steps[0]?.instruction).toBe('日本');
  await page.keyboard.press('Control+z');
  expect(await field('Step 1 instruction').inputValue()).toBe('');
});

test.for(['Title', 'Step 2 instruction'])(
  'nothing is typed while leaving waits, and the caret returns to %s',
  async (name) => {
    const { page, main, field, button, expectFocusIn } = await openEditor();
    main.answer('document-save', () => failure('The file is busy.'));
    const saves = main.hold('document-save');
    await field(name).fill('ad');
    await page.keyboard.press('ArrowLeft');
    await page.keyboard.type('b');
    await button('Back').click();
    await page.getByText('Saving…').waitFor();
    // Bare coordinates are clicked because a locator's own click would first wait for the field to
    // be ready for it, and here the click has to happen while the save is pending.
    const box = await page.locator(`[aria-label="${name}"]`).boundingBox();
    await page.mouse.click((box?.x ?? 0) + 20, (box?.y ?? 0) + 10);
    await page.keyboard.type('lost');
    saves.end();
    await button('Keep editing').click();
    await expectFocusIn(name);
    // The caret was left in 'ab|d', so 'c' must give 'abc|d'. A caret moved to either end, or
    // 'lost' getting through, would show.
    await page.keyboard.type('c');
    expect(await textWithCaret(field(name))).toBe('abc|d');
  },
);

test('a step that has moved shows what Undo gives back, and its hint whenever it is empty', async () => {
  const { field, button, step } = await openEditor();
  await step(1).getByRole('button', { name: 'Move down' }).click();
  await button('+ Add warning').click();
  const moved = field('Step 2 instruction');
  await moved.fill('');
  expect(await moved.getAttribute('placeholder')).toBe('Describe this step');
  // One Undo takes back the emptying alone. The move is older and stays, so step 1 still reads
  // 'Rinse.'.
  await button('Undo').click();
  expect(await moved.inputValue()).toBe('Drain.');
  expect(await field('Step 1 instruction').inputValue()).toBe('Rinse.');
});

test('a window that is hidden saves at once, without any timer', async () => {
  const { page, file, field } = await openEditor();
  // With `setTimeout` doing nothing, a save that waits for a delay would never be sent. The `&&
  // undefined` keeps `evaluate` from trying to hand the whole window object back to the test.
  await page.evaluate(() => Object.assign(window, { setTimeout: () => 0 }) && undefined);
  await field('Step 1 tip').fill('Slowly.');
  // The test's own connection keeps a page visible whatever lies in front of it.
  await page.evaluate(() => {
    Object.defineProperty(document, 'hidden', { value: true });
    document.dispatchEvent(new Event('visibilitychange'));
  });
  await expect.poll(() => file.doc.steps[0]?.notes).toBe('Slowly.');
});

test('each key has one effect, and only where the focus is', async () => {
  const { page, field, button, step, expectFocusIn } = await openEditor({
    tags: ['vat'],
    steps: [{ instruction: 'Drain.', frame_path: '/frames/portal-list.png' }, 'Rinse.', 'Dry.'],
  });
  const sheet = async () => ({
    texts: await page
      .locator('.edit-step .read-step-text > textarea')
      .evaluateAll((all: HTMLTextAreaElement[]) => all.map(({ value }) => value).join(' ')),
    tags: await page
      .locator('.edit-tag')
      .allInnerTexts()
      .then((tags) => tags.map((tag) => tag.trim())),
    dialogs: await dialogs(page).count(),
  });
  // The deletion leaves something to undo, so a Control+z that acts in the wrong place brings
  // 'Dry.' back into the texts.
  await step(3).getByRole('button', { name: 'Delete step' }).click();
  const start = { texts: 'Drain. Rinse.', tags: ['vat'], dialogs: 0 };
  const openPicture = () =>
    button('View step 1 full size')
      .click()
      .then(() => dialogs(page).waitFor());

  // A row names the place, the way there, the keys and what then differs from `start`. The rows
  // share one window and run in order: the second picture row has no way there, because the dialog
  // of the row before is still open for its Escape.
  const table: [string, () => Promise<unknown>, string[], Partial<typeof start>][] = [
    [
      'a field',
      () => field('Step 2 instruction').click(),
      ['End', '!', 'Control+z', 'Escape', 'Delete', 'ArrowUp'],
      {},
    ],
    ['a one-line field', () => field('Author').click(), ['Enter', 'Escape'], {}],
    ['a new tag', () => button('+ Add tag').click(), ['x', 'Escape'], {}],
    ['a tag', () => button('Change tag vat').click(), ['x', 'Escape'], {}],
    ['the picture', openPicture, ['Control+z', 'Delete', 'ArrowDown'], { dialogs: 1 }],
    ['the picture', async () => {}, ['Escape'], {}],
    [
      'a question',
      () =>
        button('Cancel')
          .click()
          .then(() => button('Discard changes').waitFor()),
      ['Control+z', 'Escape'],
      {},
    ],
    ['the page', () => page.getByText('Procedure', { exact: true }).click(), ['Escape', 'Delete'], {}],
  ];
  for (const [where, go, keys, change] of table) {
    await go();
    for (const key of keys) await page.keyboard.press(key);
    await expect.poll(sheet, { message: `${keys} in ${where}` }).toEqual({ ...start, ...change });
  }
  expect(await field('Author').inputValue()).toBe('Ines Duarte');

  await button('+ Add tag').click();
  await page.keyboard.type('acid\n');
  expect((await sheet()).tags).toEqual(['vat', 'acid']);
  await page.keyboard.press('Control+z');
  expect((await sheet()).tags).toEqual(['vat']);
  // However many changes lie on top, Undo is pressed until the step deleted at the start is back,
  // and no further.
  while ((await sheet()).texts !== 'Drain. Rinse. Dry.') await button('Undo').click();
  await expectFocusIn('Step 3 instruction');
});

test('a tag that is half typed outlasts an autosave, and is saved when the window closes', async () => {
  const { page, main, file, field, button, saves } = await openEditor();
  await field('Overview').fill('Weekly.');
  await button('+ Add tag').click();
  await page.keyboard.type('ac');
  await expect.poll(saves).toHaveLength(1);
  await page.keyboard.type('id');
  expect(main.calls('unsaved-state').at(-1)).toEqual([true]);
  main.emit('confirm-quit-unsaved');
  // The decision is 'discard' because nothing is left to lose: the tag is looked up in the file
  // right after it, without waiting.
  await expect.poll(() => main.calls('quit-unsaved-decision')).toEqual([['discard']]);
  expect(file.doc.tags).toEqual(['acid']);
});

test('what is added takes the focus, and a moved step stays under the pointer', async () => {
  const { page, file, button, step, expectFocusIn } = await openEditor({ steps: [...'abcdefghijklmnop'] });
  await button('+ Section').first().click();
  await expectFocusIn('Section 1 title');
  await button('+ Add warning').click();
  await expectFocusIn('Warning 1');
  await step(2).getByRole('button', { name: 'Move down' }).hover();
  // The pointer is placed once and then only pressed, so each press lands on whatever is there. If
  // the step slid away, the second press would move its neighbour instead.
  for (let click = 0; click < 3; click++) {
    await page.mouse.down();
    await page.mouse.up();
  }
  // Three presses take 'b' from second to fifth place: 'abcde' becomes 'acdeb'.
  await expect.poll(() => file.doc.steps.map(({ instruction }) => instruction).join('')).toBe('acdebfghijklmnop');
});

test('the second half of a double click does not press what the first half put under the pointer', async () => {
  const { page, file, button, field, saved, expectFocusIn } = await openEditor({
    tags: ['vat 1', 'vat 2'],
    warnings: ['Hot.', 'Wet.'],
    steps: [{ frame_path: '/frames/portal-list.png' }],
  });
  await page.setViewportSize({ width: 1280, height: 1200 });
  // Each click keeps the mouse button down for 100 ms, which gives the page time to change between
  // the two halves.
  const slowly = { delay: 100 };
  await button('Remove tag vat 1').dblclick(slowly);
  await button('Remove warning 1').dblclick(slowly);
  await saved();
  // Once the first entry is gone, the next may slide under the pointer, and it must survive. A
  // soft check lets the cases below run even if this fails.
  expect.soft([file.doc.tags, file.doc.warnings]).toEqual([['vat 2'], ['Wet.']]);

  // The Library button lies under this one.
  await button('View step 1 full size').click();
  await button('Close').dblclick(slowly);
  expect.soft(await field('Title').count()).toBe(1);

  await button('Library').click();
  await button('New SOP').click();
  await button('Start a blank SOP').dblclick(slowly);
  await expectFocusIn('Title');
});

test('lines pasted into a one-line field are joined, and typing goes on right after them', async () => {
  const { page, field } = await openEditor({ author: 'Duarte' });
  await field('Author').press('Home');
  // This inserts text without key events, so the line breaks come as pasted text and not as Enter.
  // Each one turns into a space, the last one being the space before the caret.
  await page.keyboard.insertText('Dr\nInes\n');
  expect(await textWithCaret(field('Author'))).toBe('Dr Ines |Duarte');
});

test('an SOP from outside the library shows no way to change it', async () => {
  const { page, main, button } = await openEditor();
  main.emit('deep-link', { action: 'open-path', params: { token: 'loose_1' } });
  // `count()` does not wait, so the other SOP must be on screen first, or the controls of the
  // editor it replaces would be counted.
  await page.getByText('opened from outside your library').waitFor();
  const controls = page.getByRole('textbox').or(button('Undo')).or(button('Done')).or(button('Delete this SOP'));
  expect(await page.locator('.sop-screen').locator(controls).count()).toBe(0);
});

test('in a long SOP the step being read stays in its place through Edit and Done', async () => {
  const steps = Array.from({ length: 120 }, (_, index) => 'Stir the curd gently. '.repeat(1 + (index % 7)));
  const { page, button, step } = await openEditor({ steps });
  const distanceFromTop = () =>
    step(80).evaluate((row) =>
      Math.abs(row.getBoundingClientRect().top - (row.closest('.sop-desk')?.getBoundingClientRect().top ?? 0)),
    );
  const settledDistance = async () => {
    for (let frame = 0; frame < 5; frame++) await page.evaluate(() => new Promise(requestAnimationFrame));
    return distanceFromTop();
  };
  await button('Done').click();
  await button('Edit').waitFor();
  // A font that arrives late wraps the lines anew, which is no doing of Edit or Done.
  await page.evaluate(() => Promise.all([...document.fonts].map((font) => font.load())).then(() => {}));
  await step(80).evaluate((row) => {
    const desk = row.closest('.sop-desk');
    // This leaves the row's top 5 pixels above the desk's top edge, a distance of 5. The limit of
    // 10 below allows for small shifts but not for a jump.
    desk?.scrollBy(0, row.getBoundingClientRect().top - desk.getBoundingClientRect().top + 5);
  });
  expect(await settledDistance(), 'at the start').toBeLessThan(10);
  for (const [press, then] of [
    ['Edit', 'Done'],
    ['Done', 'Edit'],
  ] as const) {
    await button(press).click();
    await button(then).waitFor();
    // The sheet could still jump when rows out of view begin to be skipped.
    if (press === 'Edit') await page.locator('.edit-long-list').waitFor();
    expect(await settledDistance(), `after ${press}`).toBeLessThan(10);
  }
});

test('a text to blur can follow another before that one is answered, and a refused one comes back', async () => {
  const { page, main, button } = await openEditor();
  await button('Done').click();
  for (const channel of ['step-blur-open', 'step-blur-photos', 'step-blur-op'] as const) {
    main.answer(channel, () => ({ ok: true }));
  }
  await button('Edit').click();
  await page.getByRole('tab', { name: 'Blurs' }).click();
  // Both names are entered while the answer to the first is held, so the field has to take the
  // second without waiting.
  const answers = main.hold('step-blur-op');
  const typed = page.getByLabel('Text to blur');
  await typed.click();
  await page.keyboard.type('Ada Lovelace\nGrace Hopper\n');
  answers.end();
  const texts = () => main.calls('step-blur-op').flatMap(([op]) => (op.op === 'text' ? [op.text] : []));
  await expect.poll(texts).toEqual(['Ada Lovelace', 'Grace Hopper']);

  main.answer('step-blur-op', () => failure('Type at least two letters or digits.'));
  await page.keyboard.type('x\n');
  await page.getByRole('alert').getByText('Type at least two letters').waitFor();
  expect(await typed.inputValue()).toBe('x');
});
