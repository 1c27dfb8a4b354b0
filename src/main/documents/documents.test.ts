// The promises of the whole room under pressure: many requests at once, two computers, and a kill at any moment.

import { execFile } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { type Room, sopsIn, startRoom, textsIn } from '../../../test/support/documents-room.ts';
import { sopInRoom } from '../../../test/support/sop-in-room.ts';
import { pngPicture, writeSop } from '../../../test/support/sop-package.ts';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import { systemClock } from '../../shared/clock.ts';
import { sideBySide } from '../kit/side-by-side.ts';

// Hundreds of flushes and dozens of processes: seconds on a quiet machine, minutes on a crowded one.
const ILLUSTRATED = ['one', 'two', 'three'].map((instruction, n) => ({ instruction, picture: pngPicture(8 + n) }));

// Each run draws fifty requests and a list of delays, sends them overlapping against one room,
// then restarts and compares the library with the last change that was confirmed.
test('fifty saves, loads and cancels at once: none hangs, fails or shows half an SOP', async () => {
  // Saves and loads are listed twice, so each is drawn about twice as often as a cancel.
  const requests = fc.array(fc.constantFrom('save', 'save', 'load', 'load', 'cancel'), {
    minLength: 50,
    maxLength: 50,
  });
  const property = fc.asyncProperty(requests, fc.array(fc.nat(3), { minLength: 97 }), async (kinds, delays) => {
    let drawn = 0;
    // Hands out the drawn numbers, 0 to 3, in turn and starts over at the end of the list. File
    // calls and the sending loop share this one counter.
    const nextDelay = () => delays[drawn++ % delays.length] ?? 0;
    const { room, view, id, restart } = await sopInRoom({ steps: ILLUSTRATED });
    // Every file call first lets 0 to 3 turns of the event loop pass, which gives other requests
    // room between two disk steps.
    room.set.onFileCall = async () => {
      for (let turns = nextDelay(); turns > 0; turns--) await new Promise(setImmediate);
    };
    await room.ask('document-edit-begin', { slug: id });
    // Holds the confirmed changes in the order of their replies; the last entry is what the
    // library must show at the end.
    const changes: string[] = [];

    async function send(kind: string, n: number): Promise<void> {
      if (kind === 'load') {
        expect((await room.open(id)).steps).toMatchObject(ILLUSTRATED.map(({ instruction }) => ({ instruction })));
      } else if (kind === 'save') {
        // The overview carries the request's number, so the final text tells which save came last.
        const reply = await room.ask('document-save', { slug: id, data: { overview: `${n}`, steps: view.steps } });
        expect(reply).toEqual({
          ok: true,
          id,
          step_count: 3,
          savedUpdatedAt: expect.any(String),
          record: expect.anything(),
        });
        changes.push(`${n}`);
      } else {
        const reply = await room.ask('document-edit-cancel', { slug: id });
        expect(reply).toMatchObject({ ok: true });
        // A cancel that restored nothing changed nothing, and so is not recorded.
        if (reply.ok && reply.restored) changes.push('cancelled');
      }
    }
    // Spread out, so that each kind meets the others in the middle of their work.
    const sent: Promise<void>[] = [];
    for (const [n, kind] of kinds.entries()) {
      sent.push(send(kind, n));
      // On a draw of 0 the loop waits for the fourth latest request. While fewer than four have
      // been sent, at(-4) is undefined and the loop goes on.
      if (nextDelay() === 0) await sent.at(-4);
    }
    await Promise.all(sent);

    const [sop, ...copies] = await sopsIn((await restart()).root);
    // An SOP without an overview reads as 'cancelled', the word noted for a restoring cancel:
    // after ['3', 'cancelled'] the overview must be missing. The empty list demands that no second
    // SOP came into being.
    expect([sop?.manifest.overview ?? 'cancelled', copies]).toEqual([changes.at(-1) ?? 'cancelled', []]);
    expect([...(sop?.pictures.values() ?? [])]).toEqual(ILLUSTRATED.map(({ picture }) => picture));
  });
  // endOnFailure reports the first failing draw as it is, without the long search for a smaller
  // one.
  await fc.assert(property, { numRuns: 3, endOnFailure: true });
});

test('two computers add steps to one SOP as fast as they can: every step that was saved is in some file', async () => {
  const home = tempFolder();
  const { id } = await writeSop(path.join(home, 'library', 'guide.ostrel'), { steps: ILLUSTRATED });
  // Their clocks differ, as those of two computers do.
  const clockOf = (hoursAhead: number) => ({ ...systemClock, now: () => Date.now() + hoursAhead * 3_600_000 });
  // Both rooms share one home, and so one library, but differ in user and clock.
  const start = (user: string, hoursAhead: number) => startRoom({ home, user, clock: clockOf(hoursAhead) });
  const saved: string[] = [];
  let collisions = 0;

  async function work(room: Room, user: string): Promise<void> {
    for (let n = 0; n < 25; n++) {
      // Each round opens the SOP afresh and adds one step to what it finds; a collision arises
      // when the other room saves in between.
      const view = await room.open(id);
      const instruction = `${user} ${n}`;
      const reply = await room.save(view, { steps: [...view.steps, { id: instruction, instruction }] });
      expect(reply).toMatchObject({ ok: true });
      saved.push(instruction);
      // A forked save still counts as saved, because its step went into another file.
      if (reply.ok && reply.forked) collisions++;
    }
  }
  await Promise.all([work(await start('Ann', 0), 'Ann'), work(await start('Bo', 1), 'Bo')]);
  await start('Ann', 0);
  const { root } = await start('Bo', 1);

  // Without a single collision, the check below would say nothing about writing at the same time.
  expect(collisions).toBeGreaterThan(0);
  // Looks through the texts of all files together; a step may stand in several of them.
  expect(Object.values(await textsIn(root)).flat()).toEqual(expect.arrayContaining(saved));
});

test('killed before any one change to the disk, the program loses nothing it had taken', async () => {
  const script = path.join(import.meta.dirname, '../../../test/support/dying-editor.ts');
  const env = { ...process.env, NODE_COMPILE_CACHE: tempFolder() };

  // Runs the editor in a process of its own on a fresh home. The signal is null after a normal
  // end, the signal's name after a kill, and the error output if the process failed by itself.
  async function liveUntil(change: number) {
    const home = tempFolder();
    const { id } = await writeSop(path.join(home, 'library', 'guide.ostrel'), { steps: ILLUSTRATED.slice(0, 1) });
    const { signal, said } = await new Promise<{ signal: unknown; said: string[] }>((resolve) =>
      execFile(process.execPath, [script, home, id, `${change}`], { env }, (error, out, err) =>
        resolve({ signal: error && (error.signal ?? err), said: out.split('\n').filter(Boolean) }),
      ),
    );
    return { home, signal, said };
  }

  /** What stands in the working copies, whether or not a save had answered yet. */
  function merged(home: string): string[] {
    const names = readdirSync(path.join(home, 'Ann'), { recursive: true, encoding: 'utf8' });
    const manifests = names.filter((name) => /guide\w*\.json$/.test(name) && !name.includes('.extract-'));
    const texts = manifests.map((name) => JSON.parse(readFileSync(path.join(home, 'Ann', name), 'utf8')));
    // The filter keeps only the editor's own texts, which begin with 'a'; the starting text 'one'
    // and the line 'theirs' drop out.
    return texts.map((manifest) => manifest.steps[0].instruction).filter((text) => text.startsWith('a'));
  }

  // With 0 the editor runs to its end, and the second word of its last line is the number of disk
  // changes. A count of 25 yields the runs 1 to 25 below.
  const whole = await liveUntil(0);
  expect(whole).toMatchObject({ signal: null, said: ['a', 'theirs', 'ab', 'abc', expect.any(String)] });
  const changes = Array.from({ length: Number(whole.said.at(-1)?.split(' ')[1]) }, (_, n) => n + 1);
  expect(changes.length).toBeGreaterThan(20);

  await sideBySide(changes, 4, async (change) => {
    const { home, signal, said } = await liveUntil(change);
    expect(signal, `change ${change}`).toBe('SIGKILL');
    // Gathered before the room starts again, because a start may clear or move the working copies.
    const owed = [...said, ...merged(home)];
    const sops = await sopsIn((await startRoom({ home })).root);
    const texts = sops.flatMap(({ manifest }) => manifest.steps.map((step) => step.instruction));
    // Each later text extends the one before, so a kept 'abc' also covers 'a' and 'ab'.
    const lost = owed.filter((text) => !texts.some((kept) => kept?.startsWith(text)));
    expect(lost, `change ${change}`).toEqual([]);
    for (const { name, pictures } of sops) expect(pictures.size, `${name} after change ${change}`).toBe(1);
  });
});
