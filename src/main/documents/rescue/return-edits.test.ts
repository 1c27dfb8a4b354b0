/*
 * Checks that text blurs typed in an edit that was cut off are still there wherever the work ends
 * up: in a kept copy, in a folder that has to wait, or in a draft back in Review. Each test lets a
 * save fail as its package is begun, leaves unwritten blurs on disk, starts again with them and
 * counts what the next edit restores. The blur room and the documents are separate rigs, joined
 * where a restart is given `blurs`.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { asDataUrl, secretPicture, startBlurs } from '../../../../test/support/blur-rig.ts';
import { sopsIn } from '../../../../test/support/documents-room.ts';
import { reviewTeam } from '../../../../test/support/review-team.ts';
import { startReviewer } from '../../../../test/support/reviewer.ts';
import { sopInRoom, startsPackage } from '../../../../test/support/sop-in-room.ts';
import { pngPicture } from '../../../../test/support/sop-package.ts';
import { failWith } from '../../../../test/support/watched-files.ts';

type Blurs = ReturnType<typeof startBlurs>;

/** The blur room of the next start, after a kill in an edit of this SOP for which "acme" had been typed. */
async function blursLeftOn(sop: string) {
  const before = startBlurs();
  await before.ask('step-blur-open', { scope: 'sop', sop });
  await before.sop.op({ op: 'text', text: 'acme' });
  // The second start reads the same home, so it must not begin before the typed blur has reached
  // the disk. The first room is not closed, just as in a kill.
  await expect.poll(() => readdirSync(before.home)).toContain('unwritten.json');
  return startBlurs(before.home);
}

/** With how many blurs the next edit of each begins. */
function blursOf(blurs: Blurs, sops: string[]) {
  return Promise.all(
    sops.map(async (sop) => {
      const reply = await blurs.ask('step-blur-open', { scope: 'sop', sop });
      // A refused open gives false, not 0, so it cannot pass for an edit that begins without
      // blurs.
      return reply.ok && reply.restored;
    }),
  );
}

const newPhoto = async () => ({
  id: 'new',
  instruction: 'mine',
  has_screenshot: true,
  image_data: asDataUrl(await secretPicture()),
});

/** A photo was added under a text blur, and the program ended before it was packed. */
async function cutOff() {
  const made = await sopInRoom({ steps: [{ instruction: 'first', picture: pngPicture() }] });
  const { room, view, id } = made;
  const steps = [...view.steps, await newPhoto()];
  room.set.onFileCall = failWith('ENOSPC', startsPackage);
  await room.save(view, { steps });
  const blurs = await blursLeftOn(id);
  async function copies() {
    const kept = (await sopsIn(room.root)).filter(({ manifest }) => manifest.kept_copy);
    // Two pictures, the packed one and the new photo, show that the copy holds the unsaved step.
    // Without copies both sides are empty and this passes, so the callers' arrays have to prove
    // the number.
    expect(kept.map(({ pictures }) => pictures.size)).toEqual(kept.map(() => 2));
    return kept.map(({ manifest }) => `${manifest.id}`);
  }
  return { ...made, steps, blurs, copies };
}

test('work that comes back as a copy begins its next edit with the blurs that were not written', async () => {
  const { id, blurs, restart, copies } = await cutOff();
  await restart({ blurs });
  // Three entries also prove that exactly one copy came back; "other" had no blurs to begin with.
  expect(await blursOf(blurs, [...(await copies()), id, 'other'])).toEqual([1, 1, 0]);
});

test('work that has to wait keeps its blurs, also when the next edit of its SOP settles them', async () => {
  const { id, blurs, restart, copies } = await cutOff();
  const room = await restart({ blurs, role: 'reader' });
  expect(await blursOf(blurs, [id])).toEqual([1]);
  await blurs.ask('step-blur-close', { scope: 'sop' });
  room.set.role = 'editor';
  await room.documents.rescueKeptEdits('capabilities');
  // The edit opened and closed above settled the SOP's own blur, hence 0, while the copy still
  // gets its 1.
  expect(await blursOf(blurs, [...(await copies()), id])).toEqual([1, 0]);
});

test('a save that another file replaced is set beside it with its blurs', async () => {
  const { id, file, steps, blurs, restart, copies } = await cutOff();
  const old = readFileSync(file);
  const room = await restart({ blurs, role: 'reader' });
  room.set.role = 'editor';
  await room.save(await room.open(id), { steps });
  // Puts back the bytes from before the save, so the next open finds a package without the saved
  // step.
  writeFileSync(file, old);
  await room.open(id);
  expect(await blursOf(blurs, await copies())).toEqual([1]);
});

test('a draft that comes back to Review has its blurs, too', async () => {
  const { home, clock, cy } = await reviewTeam();
  const id = await cy.write('Vat');
  cy.set.onFileCall = failWith('ENOSPC', startsPackage);
  await cy.save(await cy.open(id), { steps: [await newPhoto()] });
  const blurs = await blursLeftOn(id);
  const again = await startReviewer({ home, user: 'Cy', role: 'contributor', clock, blurs });
  const copy = (await again.list()).items.find((item) => item.copy);
  expect(await blursOf(blurs, [`${copy?.id}`])).toEqual([1]);
});
