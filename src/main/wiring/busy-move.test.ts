// The library moves while it is being written to in many ways: nothing may stay behind in the old folder.

import { globSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { readSop, writeSop } from '../../../test/support/sop-package.ts';
import { type Running, teamComputer } from '../../../test/support/team-computer.ts';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import { startTestService } from '../../../test/support/test-service.ts';
import { stepsOf } from '../../shared/manifest.ts';
import { openDir } from '../documents/working/working-area.ts';

const DRAFTS = 8;

function done<Reply extends { ok: boolean }>(reply: Reply) {
  expect(reply).toMatchObject({ ok: true });
  return reply as Extract<Reply, { ok: true }>;
}

/** As after a crash between the merge of an edit and its way into the package. */
function leaveUnsavedEdit(workingArea: string, token: string, slug: string): void {
  const file = path.join(openDir(workingArea, token), `${slug}.json`);
  const edited = { ...JSON.parse(readFileSync(file, 'utf8')), title: 'Rescued', updated_at: new Date().toISOString() };
  writeFileSync(file, JSON.stringify(edited));
}

/** A new version with a change in it, which gets its change text when it is left. */
async function changedVersion({ ask }: Running, of: string): Promise<string> {
  const committed = done(
    await ask('document-commit-version', { token: of, version_kind: 'incremental', origin: 'existing' }),
  );
  const slug = committed.id ?? '';
  const { steps } = done(await ask('document-load', slug));
  const data = { steps: [...steps, { id: 'new', instruction: 'Close the outlet.' }] };
  done(await ask('document-save', { slug, data } as never));
  return slug;
}

async function heldGroup({ ask }: Running): Promise<string> {
  const blank = { author: '', department: '' };
  const drafts = await Promise.all(Array.from({ length: DRAFTS }, () => ask('document-create-blank', blank)));
  return done(await ask('arrivals-process-group', { ids: drafts.map((draft) => done(draft).id), title: 'Week' })).id;
}

test('a move finds all that was being written when it began', async () => {
  const computer = teamComputer(await startTestService());
  const sop = (title: string) => writeSop(path.join(computer.library, `${title}.ostrel`), { title, steps: ['Drain.'] });
  const [pump, vat] = [await sop('pump'), await sop('vat')];
  const before = await computer.signedIn();
  await before.confirming(before.ask('org-libraries-add', { orgId: before.personalOrg(), source: 'current' }));
  const [version, group] = [await changedVersion(before, pump.id), await heldGroup(before)];
  done(await before.ask('document-load', vat.id));
  await before.stop();
  leaveUnsavedEdit(path.join(computer.userData, 'working'), vat.id, 'vat');

  const ada = await computer.start();
  const target = tempFolder();
  ada.desktop.prompts.folder = async () => target;
  ada.desktop.prompts.ask = async (_, { buttons }) => buttons.findIndex((label) => /Move/.test(label));
  await ada.ask('auth-check');
  await vi.waitUntil(() => ada.rights().startsWith('owner'));

  // Its answer never comes.
  const question = ada.line.hold(/messages/);
  const finalizing = ada.ask('document-finalize-version', { token: version, aiChangelog: true });
  await question.answered;
  const approving = ada.ask('arrivals-process-admit', { id: group });
  expect(await ada.ask('storage-change-location')).toMatchObject({ ok: true, action: 'move', activeRoot: target });

  expect(await finalizing).toMatchObject({ ok: true, finalized: true });
  expect(await approving).toMatchObject({ ok: true, admitted: DRAFTS });
  const { manifest } = await readSop(path.join(target, 'pump.ostrel'));
  expect([manifest.version_pending, stepsOf(manifest).length]).toEqual([false, 2]);
  const packages = globSync('*.os*', { cwd: target });
  expect(packages).toHaveLength(DRAFTS + ['pump', 'vat', 'its rescued copy', 'the process'].length);
  expect(globSync('*.os*', { cwd: computer.library }).sort()).toEqual(packages.sort());
});
