// The event log and its sweep in the whole main process.

import { copyFileSync, globSync, renameSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fakeDesktop } from '../../../test/support/fake-desktop.ts';
import { fakeRun } from '../../../test/support/fake-run.ts';
import { pngPicture, writeSop } from '../../../test/support/sop-package.ts';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import { fieldsOf } from '../../shared/plain.ts';
import { main } from '../main.ts';

async function started() {
  const [fake, run] = [fakeDesktop(), fakeRun()];
  const { life, prompts, system } = fake.desktop;
  const library = path.join(life.folder('documents'), 'Ostrel');
  await writeSop(path.join(library, 'pump.ostrel'), { id: 'pump', steps: [{ picture: pngPicture() }] });
  await writeSop(path.join(library, 'Plant', 'vat.ostrel'), { id: 'vat' });
  copyFileSync(path.join(library, 'Plant', 'vat.ostrel'), path.join(library, 'vat copy.ostrel'));
  system.toTrash = async (file) => renameSync(file, path.join(tempFolder(), 'trashed'));
  prompts.ask = async (_, { buttons }) => buttons.findIndex((label) => /Move/.test(label));
  onTestFinished(async () => void (await Promise.all(fake.emit('quitting'))));
  await main(fake.desktop, run);
  const { page } = await vi.waitUntil(() => fake.seen.windows[0]);
  const ask = async (channel: string, ...args: unknown[]) => fieldsOf(await fake.from(page).ask(channel, ...args));

  /** Lets time pass until the log has such a line. */
  async function logged(line: RegExp): Promise<void> {
    const has = () => run.lines.some((one) => line.test(one));
    await vi.waitUntil(() => run.clock.advance(2000).then(has), { interval: 5 });
  }
  return { library, prompts, ask, logged };
}

test('the sweeps backfill a library, find that all agrees, and flag a copied package', async () => {
  const { ask, logged } = await started();
  await logged(/^\[engine\] startup\+backfill: 2\/2 agree, 0 differ/);
  await logged(/^\[reconcile\] .*1 lineage\(s\) need attention/);
  expect(JSON.stringify(await ask('library-list'))).toContain('"drift":{"drifted":true');
  expect(await ask('engine-shadow-status')).toMatchObject({
    on: false,
    loaded: false,
    loadFailed: 'ENOENT',
    compared: 0,
  });
});

test('a deleted SOP’s picture does not move with the library, and the old folder is given up', async () => {
  const { library, prompts, ask, logged } = await started();
  const blobsIn = (root: string) => globSync('.ostrel_library/blobs/*/*', { cwd: root });
  await logged(/^\[backfill\] startup: pump /);
  expect(blobsIn(library)).toHaveLength(1);
  await ask('document-delete', 'pump');
  const target = tempFolder();
  prompts.folder = async () => target;
  expect(await ask('storage-change-location')).toMatchObject({ ok: true, sourceRemoved: true });
  expect(blobsIn(target)).toEqual([]);
  await logged(/^\[engine\] startup: 1\/1 agree, 0 differ \(\d+ records from 2 device/);
});
