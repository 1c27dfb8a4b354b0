// The real program with an engine module: only here do the generated fronts stand before the rules.

import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { readSop, writeSop } from '../support/sop-package.ts';
import { done } from '../support/versioned-library.ts';
import { STAND_IN } from '../support/with-engine.ts';
import { startSignedIn } from './first-steps.ts';
import { newComputer } from './program.ts';

test('an engine is asked, a lie is logged as a hash, and a refused delete changes nothing', async () => {
  // Keyed by rule: the value under `lie` is what the engine answers for it.
  const told = { bumpVersion: { lie: '7.0' }, deleteTipNext: { lie: { done: true } } };
  const computer = await newComputer({ env: { OSTREL_ENGINE: STAND_IN, OSTREL_ENGINE_TOLD: JSON.stringify(told) } });
  const file = path.join(computer.library, 'Secret vat.ostrel');
  await writeSop(file, { id: 'vat', steps: ['Drain.'] });
  const program = await startSignedIn(computer);
  await program.page.getByRole('option', { name: 'Secret vat' }).click();
  await program.page.getByText('Drain.').first().waitFor();

  const { id } = done(
    await program.bridge('documentCommitVersion', {
      token: 'vat',
      author: 'Ada',
      versionKind: 'incremental',
      origin: 'existing',
    }),
  );
  // The lie reached the file, so the engine's answer does decide here.
  expect((await readSop(file)).manifest.version).toBe('7.0');
  // Read after the commit, so that the comparison below covers the delete alone.
  const before = readFileSync(file);
  expect(await program.bridge('versionDeleteCurrent', id)).toMatchObject({
    ok: false,
    error: expect.stringContaining('A safety check stopped this'),
  });
  expect(readFileSync(file).equals(before)).toBe(true);

  const status = await program.bridge('engineShadowStatus');
  // A wrong answer doesn't count as an error.
  expect(status).toMatchObject({ on: true, decide: true, errors: 0, info: { name: 'stand-in' } });
  expect(status.rules['package.readManifest']?.matched).toBeGreaterThan(0);
  // Other rules may be listed too; these five must have been asked.
  expect(Object.keys(status.rules)).toEqual(
    expect.arrayContaining(['capabilitiesFor', 'isSafeToken', 'makeRecord', 'writeRoute', 'commitReplay']),
  );
  const logged = readFileSync(path.join(computer.userData, 'engine-shadow', 'mismatches.jsonl'), 'utf8');
  expect(logged).toMatch(/"rule":"bumpVersion","cat":"decided:str-content","h":"[0-9a-f]{16}"/);
  // Neither the SOP's name, its step nor the false value may be readable in the log.
  expect(logged).not.toMatch(/vat|Drain|7\.0/);
  expect(await program.quit()).toBe(0);
});
