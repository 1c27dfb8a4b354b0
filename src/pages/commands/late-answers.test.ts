// A user who never waits, on a bridge that answers in any order.

import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { createFakeMain, type FakeMain } from '../../../test/support/pages/fake-main.ts';
import { startedApp } from '../../../test/support/pages/started-app.ts';
import type { App } from './app.ts';
import { beginEdit, doneEditing } from './edit.ts';
import { leavePlace, readerBack } from './leave.ts';
import { openSop, selectSop } from './open.ts';

/**
 * The common shape of the six commands. Those that take only the app ignore the id.
 */
type Move = (app: App, id: string) => Promise<boolean>;

const IDS = ['delivery', 'printer', 'shift'];
const SLOW = ['document-load', 'document-save', 'document-edit-begin', 'document-edit-end'] as const;
const MOVES: Move[] = [selectSop, openSop, beginEdit, doneEditing, readerBack, leavePlace];

/**
 * Releases carry weight 2 against 1 for a move and 1 for typing or pausing, so about half of the
 * steps let a held reply go.
 */
const step = fc.oneof(
  fc.record({ move: fc.constantFrom(...MOVES), id: fc.constantFrom(...IDS) }),
  { weight: 2, arbitrary: fc.record({ release: fc.nat() }) },
  fc.constantFrom('type' as const, 'pause' as const),
);

/** The replies that wait. Requests are carried out when they come. */
function holdReplies(main: FakeMain): (() => void)[] {
  // Shared with the collectors below, which keep adding to it while the test takes replies out.
  const waiting: (() => void)[] = [];
  for (const channel of SLOW) {
    const hold = main.hold(channel);
    const collect = async () => {
      for (;;) waiting.push((await hold.next()).release);
    };
    // Not awaited, because the loop never ends: it sits at `hold.next()` until the channel gets
    // another request.
    void collect();
  }
  return waiting;
}

test('id, title and text stay together, and nothing that was typed is lost', async () => {
  const property = fc.asyncProperty(fc.array(step, { minLength: 20, maxLength: 60 }), async (steps) => {
    const main = createFakeMain();
    const files = () => new Map(main.library.sops.map(({ doc }) => [doc.id, doc.title]));
    // A map of its own, since `files()` builds a new one at each call. It holds the titles that
    // typing should lead to, while the files may lag behind.
    const titles = files();
    // Comes before the app starts, so requests made during startup are held as well.
    const waiting = holdReplies(main);
    const { app, clock, settle } = await startedApp(main);
    const open = app.stores.openSop.get;
    // Asked about unsaved changes, this user always saves.
    app.stores.dialogs.subscribe(() => app.stores.dialogs.get().questions[0]?.answer('extra'));

    // Moves are started without waiting for their end, so several can overlap. A release picks by
    // remainder: 7 with three replies waiting gives 7 % 3 = 1, the second in the list. With none
    // waiting the remainder is NaN, `splice` takes nothing out and the step does nothing.
    for (const step of steps) {
      const { activeId, openNo } = open();
      if (step === 'pause') await clock.advance(700);
      else if (step === 'type') {
        // Typing is aimed at the opening read just before. Only a patch that was taken counts as
        // typed, so a locked or closed editor leaves the expected title as it is.
        const isTaken = app.editor.operations(openNo).patchDoc(({ title }) => ({ title: `${title}+` }));
        if (isTaken) titles.set(activeId, `${titles.get(activeId)}+`);
      } else if ('release' in step) waiting.splice(step.release % waiting.length, 1)[0]?.();
      else void step.move(app, step.id);
      await settle();

      const now = open();
      // With nothing open there is no record to compare. The titles in the files are checked at
      // the end.
      if (now.activeId === null) continue;
      expect(now.activeDoc).toMatchObject({ id: now.activeId, title: titles.get(now.activeId) });
      expect(app.stillOpen(now.activeId)).toBe(true);
    }

    // Lets the newest reply go first, then gives timers 2000 ms, in which new requests may join
    // the list. The body runs at least once, so a save that is still due gets its time even when
    // no reply is waiting.
    do {
      waiting.pop()?.();
      await clock.advance(2000);
    } while (waiting.length > 0);
    expect(files()).toEqual(titles);
  });
  await fc.assert(property, { numRuns: 2000 });
});
