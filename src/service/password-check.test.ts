/*
 * Runs `checkPassword` against real records, a real hasher and the real limits, to show what one
 * wrong password costs an account and its sender. `withAda` opens records of its own for each
 * test, so no counts carry over from one to the next.
 */
import { expect, onTestFinished, test } from 'vitest';
import { fakeClock } from '../../test/support/fake-clock.ts';
import { tempFolder } from '../../test/support/temp-folder.ts';
import { refusal } from './call.ts';
import { checkPassword } from './password-check.ts';
import { openRecords } from './records.ts';

const RIGHT = 'the right password';

async function withAda() {
  // About a ninety-sixth of the default scrypt work (1024·8·1 against 32768·8·3), since the second
  // test alone hashes 120 times.
  const hashCost = { N: 1024, r: 8, p: 1 };
  const records = openRecords({ dataDir: tempFolder(), clock: fakeClock(), print() {}, hashCost });
  onTestFinished(records.close);
  const id = records.users.add('ada@example.org', await records.hasher.hash(RIGHT))?.id ?? '';
  async function guess(password: string, sender: string, email = 'ada@example.org') {
    const checked = await checkPassword(records, { email, password, sender }, refusal(401, 'wrong'));
    return 'refused' in checked ? checked.refused.status : 'in';
  }
  return { records, id, guess };
}

test('guesses at one account are counted together, whoever sends them', async () => {
  const { guess } = await withAda();
  // Ten held attempts fill the account's limit of 10, though each sender has only one. The
  // eleventh guess is refused before its password is looked at.
  for (let n = 0; n < 10; n++) await guess('wrong', `10.0.0.${n}`);
  expect(await guess(RIGHT, '10.0.0.99')).toBe(429);
});

test('guesses of one sender are counted together, and signing in to an own account does not wipe them', async () => {
  const { guess } = await withAda();
  // Each round leaves one attempt on the sender: the right guess is forgiven under both its keys,
  // the wrong one stays. After 60 rounds the sender's limit of 60 is full, while Ada's account
  // holds nothing and opens from elsewhere.
  for (let n = 0; n < 60; n++) {
    expect(await guess(RIGHT, '10.0.0.1')).toBe('in');
    await guess('wrong', '10.0.0.1', `victim${n}@example.org`);
  }
  expect([await guess(RIGHT, '10.0.0.1'), await guess(RIGHT, '10.0.0.2')]).toEqual([429, 'in']);
});

test('a password that is replaced while it is being checked lets nobody in', async () => {
  const { records, id, guess } = await withAda();
  // Not awaited: the call runs up to the hashing and has by then read the stored hash, so the next
  // line replaces it in between.
  const checking = guess(RIGHT, '10.0.0.1');
  records.users.setPasswordHash(id, 'replaced');
  expect(await checking).toBe(401);
});
