/*
 * Stages a program end between the typing of a blur text and the packing of the photo it should
 * cover, then checks what comes back. cutOff makes the package write fail, so the new photo is
 * left in the working folder, while blursLeftOn leaves the typed text in the home of the blur rig.
 * Both have to meet again after a restart. The copies are then searched for red pixels, where
 * false means that the secret is covered.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { asDataUrl, secretPicture, startBlurs } from '../../../../test/support/blur-rig.ts';
import { sopsIn } from '../../../../test/support/documents-room.ts';
import { hasRedPixel } from '../../../../test/support/exported-files.ts';
import { reviewTeam } from '../../../../test/support/review-team.ts';
import { startReviewer } from '../../../../test/support/reviewer.ts';
import { sopInRoom, startsPackage } from '../../../../test/support/sop-in-room.ts';
import { pngPicture, readSop } from '../../../../test/support/sop-package.ts';
import { failWith } from '../../../../test/support/watched-files.ts';

/** The blur room of the next start, after a kill in an edit of this SOP for which "acme" had been typed. */
async function blursLeftOn(sop: string) {
  const before = startBlurs();
  await before.ask('step-blur-open', { scope: 'sop', sop });
  await before.sop.op({ op: 'text', text: 'acme' });
  // The text reaches the disk some time after it is typed. A second start before unwritten.json
  // exists would find nothing to restore.
  await expect.poll(() => readdirSync(before.home)).toContain('unwritten.json');
  return startBlurs(before.home);
}

const newPhoto = async () => ({
  id: 'new',
  instruction: 'mine',
  has_screenshot: true,
  image_data: asDataUrl(await secretPicture()),
});

/** A photo was added under a text blur, and the program ended before it was read or packed. */
async function cutOff() {
  const made = await sopInRoom({ steps: [{ instruction: 'first', picture: pngPicture() }] });
  const { room, view, id } = made;
  const steps = [...view.steps, await newPhoto()];
  room.set.onFileCall = failWith('ENOSPC', startsPackage);
  await room.save(view, { steps });
  const blurs = await blursLeftOn(id);
  async function copies() {
    // The SOP itself also lies in this root, without the new step, so the kept_copy mark is what
    // picks out the rescued work.
    const kept = (await sopsIn(room.root)).filter(({ manifest }) => manifest.kept_copy);
    return Promise.all(
      kept.map(async ({ manifest, pictures }) => ({
        texts: manifest.steps.map(({ instruction }) => instruction),
        red: await Promise.all([...pictures.values()].map(hasRedPixel)),
      })),
    );
  }
  return { ...made, steps, blurs, copies };
}

const COVERED = [{ texts: ['first', 'mine'], red: [false, false] }];

// A reader that works lets the blur be found again, and the bin stays empty. With the reader down
// the photo is hidden whole, and its clear file is the one red picture in the bin, hence [true].
test.for([
  ['reads', []],
  ['down', [true]],
] as const)('a new photo comes back covered when the reader %s, and is never lost', async ([mood, inBin]) => {
  const { blurs, restart, copies } = await cutOff();
  blurs.reader.mood = mood;
  const { bin } = await restart({ blurs });
  expect(await copies()).toEqual(COVERED);
  const binned = readdirSync(bin).map((name) => hasRedPixel(readFileSync(path.join(bin, name))));
  expect(await Promise.all(binned)).toEqual(inBin);
});

test('work that has to wait keeps its blurs, also when the next edit of its SOP settles them', async () => {
  const { id, blurs, restart, copies } = await cutOff();
  // A reader may not add copies, so the rescue at this start has to leave the work waiting.
  const room = await restart({ blurs, role: 'reader' });
  expect(await blurs.ask('step-blur-open', { scope: 'sop', sop: id })).toEqual({ ok: true, restored: 1 });
  await blurs.ask('step-blur-close', { scope: 'sop' });
  room.set.role = 'editor';
  await room.documents.rescueKeptEdits('capabilities');
  expect(await copies()).toEqual(COVERED);
});

test('a save that another file replaced is not set beside it before its blurs are found again', async () => {
  const { id, file, steps, blurs, restart, copies } = await cutOff();
  const old = readFileSync(file);
  const room = await restart({ blurs, role: 'reader' });
  room.set.role = 'editor';
  await room.save(await room.open(id), { steps });
  writeFileSync(file, old);
  await room.open(id);
  expect(await copies()).toEqual([]);
  await room.documents.rescueKeptEdits('capabilities');
  // Two copies: the edit cut off before the restart, which had waited for the role, and the save
  // that the old file replaced.
  expect(await copies()).toEqual([...COVERED, ...COVERED]);
});

test('a draft gets its new photo back covered, in Review', async () => {
  const { home, clock, cy } = await reviewTeam();
  const id = await cy.write('Vat');
  cy.set.onFileCall = failWith('ENOSPC', startsPackage);
  await cy.save(await cy.open(id), { steps: [await newPhoto()] });
  const again = await startReviewer({ home, user: 'Cy', role: 'contributor', clock, blurs: await blursLeftOn(id) });
  const copy = (await again.list()).items.find((item) => item.copy);
  const { pictures } = await readSop(await again.fileOf(`${copy?.id}`));
  expect(await Promise.all([...pictures.values()].map(hasRedPixel))).toEqual([false]);
});
