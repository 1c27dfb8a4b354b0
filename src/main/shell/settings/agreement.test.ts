/*
 * Follows one acceptance record from absent through accepted and accepted again to damaged, all in
 * a single launch, so each step builds on the file the last one left.
 */
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { shellRig } from '../../../../test/support/shell-rig.ts';

test('the agreement is remembered with its time', async () => {
  const { launched, userData } = shellRig();
  const { ask } = launched();
  expect(await ask('eula-get-acceptance')).toEqual({ ok: true, acceptance: null });
  expect(await ask('eula-accept')).toMatchObject({ ok: false });

  const acceptance = { version: '3', acceptedAt: '2026-03-05T12:00:00.000Z' };
  expect(await ask('eula-accept', '3', '')).toStrictEqual({ ok: true, acceptance });
  await ask('eula-accept', '3', 't1');
  expect(await ask('eula-get-acceptance')).toEqual({ ok: true, acceptance: { ...acceptance, termsVersion: 't1' } });

  // Half a JSON text must be reported as a failure, not as an agreement never given.
  writeFileSync(path.join(userData, 'eula_acceptance.json'), '{"vers');
  expect(await ask('eula-get-acceptance')).toMatchObject({ ok: false, acceptance: null });
});
