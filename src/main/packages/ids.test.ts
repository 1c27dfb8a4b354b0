/*
 * Pins how deriveStem turns titles into file stems, by worked examples and by random titles, and
 * how nextFreeStem gets past taken ones.
 */
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { isDeviceName, isSafeFileStem } from '../kit/safe-names.ts';
import { deriveStem, nextFreeStem } from './ids.ts';

// The order of steps shows in 'A: B/C': the colon and slash are deleted before the space becomes
// an underscore, hence 'a_bc' and not 'a_b_c'.
test.each([
  ["Reset a user's password (Admin)", 'reset_a_user_s_password_admin'],
  ['A: B/C', 'a_bc'],
  ['Übersicht 2024', 'bersicht_2024'],
  ['Release notes 1.2.', 'release_notes_1.2.'],
  ['X'.repeat(70), 'x'.repeat(50)],
  ['Printer jams... what now', 'printer_jams._what_now'],
  ['.NET 8 install', 'net_8_install'],
  ['Con', 'con_'],
  ['aux.txt', 'aux_.txt'],
  [' ... ', 'untitled'],
  [5, 'untitled'],
])('the title %j gives the stem %j', (title, stem) => expect(deriveStem(title)).toBe(stem));

test('no title gives a stem that the program refuses or hides', async () => {
  // The fixed pieces make dots, separators and device names meet far more often than random
  // characters would.
  const piece = fc.oneof(fc.constantFrom('.', '..', ' ', '/', 'nul', 'COM1', '_', '?'), fc.string({ unit: 'binary' }));
  const property = fc.property(fc.array(piece), (pieces) => {
    const stem = deriveStem(pieces.join(''));
    return isSafeFileStem(stem) && !stem.startsWith('.') && !isDeviceName(stem) && stem.length <= 50;
  });
  await fc.assert(property, { numRuns: 2000 });
});

test('a taken stem gets a number, and after a hundred some random digits', async () => {
  expect(await nextFreeStem('list', (stem) => ['list', 'list_01'].includes(stem))).toBe('list_02');
  // Once 100 candidates are taken, the random one is returned without asking isTaken.
  expect(await nextFreeStem('list', () => true)).toMatch(/^list_[0-9a-f]{8}$/);
});
