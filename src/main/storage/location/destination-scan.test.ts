/*
 * Builds a small world of folders on disk and judges each one twice: as the destination of a move
 * and as a suggested folder. Further tests feed verdicts straight into the planning of the
 * question, without a disk, and check its buttons, its wording and its counts. The last one
 * resolves a suggested folder for each platform.
 */
import path from 'node:path';
import { expect, test } from 'vitest';
import { putFiles, tempFolder } from '../../../../test/support/temp-folder.ts';
import { sanitizeStorage } from '../../../shared/storage-suggestion.ts';
import { scanDestination } from './destination-scan.ts';
import { describeLibraryItems, planRelocation } from './relocation-question.ts';
import { checkSuggestedFolder, platformPathOf } from './suggested-folder.ts';

const OURS = '3f0c9a52-6b1e-4c7d-9a44-0d2f5e8b7c11';
const IDENTITY = '.ostrel_library/library.json';
const identity = (id: string) => JSON.stringify({ id });

/**
 * Each folder stands for one situation. `synced` has the same id in capitals, which must still
 * match; `arriving` has an empty identity file, which counts as not yet arrived; `bare` has a
 * hidden folder but no identity file.
 */
const computer = () =>
  tempFolder({
    [`current/${IDENTITY}`]: identity(OURS),
    [`current/inner/${IDENTITY}`]: identity(OURS),
    [`synced/${IDENTITY}`]: identity(OURS.toUpperCase()),
    'synced/Plant/a.txt': '',
    [`above/other/${IDENTITY}`]: identity(OURS.replace('3f', '4f')),
    'bare/.ostrel_library/versions/a': '',
    'stubs/deep/.a.ostrel.icloud': '',
    [`arriving/${IDENTITY}`]: '',
    [`broken/${IDENTITY}`]: identity('no id'),
    'wide/a/b/c/d/notes.txt': '',
    'free/notes.txt': '',
  });

// The two verdicts differ on purpose: `free` and `wide` can't be opened as the suggested library,
// so both are "other-library" there, though only one is clear as a destination.
test.each([
  ['current', 'unchanged', 'active'],
  ['current/inner', 'overlaps-current', 'unusable'],
  ['.', 'overlaps-current', 'unusable'],
  ['synced', 'same-library', 'here'],
  ['synced/Plant', 'inside-library', 'unusable'],
  ['above', 'contains-library', 'unusable'],
  ['above/other', 'other-library', 'other-library'],
  ['bare', 'other-library', 'other-library'],
  ['stubs', 'other-library', 'other-library'],
  ['arriving', 'syncing', 'syncing'],
  ['broken', 'unreadable', 'unusable'],
  ['wide', 'too-large', 'other-library'],
  ['free', 'clear', 'other-library'],
  ['missing', 'clear', 'not-here'],
])('%s is %s, and as a suggested folder %s', async (name, verdict, state) => {
  const home = computer();
  const [target, sourceRoot] = [path.join(home, name), path.join(home, 'current')];
  // With a limit of 4, `wide` is too large: `wide`, `a`, `b` and `c` are read, and `d` would be
  // the fifth. The call passes no `fetchMarker`, so `arriving` stays "syncing".
  expect(await scanDestination({ target, sourceRoot, sourceId: OURS, dirLimit: 4 })).toMatchObject({ verdict });
  expect(await checkSuggestedFolder({ target, libraryId: OURS, currentRoot: sourceRoot, currentId: OURS })).toBe(state);
});

test.each([
  [{ ok: true }, { verdict: 'same-library' }],
  [{ ok: false, canceled: true }, { verdict: 'download-cancelled' }],
  [
    { ok: false, error: 'Too slow.', reason: 'timeout' },
    { verdict: 'download-failed', error: 'Too slow.' },
  ],
] as const)('an identity in the cloud is fetched before it is judged: %o', async (answer, scan) => {
  const home = computer();
  // Writes the identity whatever the answer is. The cancelled and failed cases therefore show that
  // the answer decides, not the file that is there afterwards.
  async function fetchMarker(folder: string) {
    putFiles(folder, { [IDENTITY]: identity(OURS) });
    return answer;
  }
  const [target, sourceRoot] = [path.join(home, 'arriving'), path.join(home, 'current')];
  expect(await scanDestination({ target, sourceRoot, sourceId: OURS, fetchMarker })).toMatchObject(scan);
});

// Button numbers are places in `modes`, where null is cancel. For another library the default is
// 1, so pressing Enter cancels; for the same library it is 0 and opens it.
test.each([
  ['clear', true, true, { modes: ['move', 'create', null], question: { defaultButton: 0, cancelButton: 2 } }],
  ['clear', false, true, { modes: ['create', null] }],
  ['clear', false, false, { kind: 'refuse' }],
  ['same-library', false, false, { modes: ['adopt', null], question: { defaultButton: 0 } }],
  ['other-library', false, false, { modes: ['adopt', null], question: { kind: 'warning', defaultButton: 1 } }],
  ['too-large', true, true, { kind: 'refuse', verdict: 'too-large' }],
] as const)('a folder that is %s, for who may move (%s) and create (%s)', (verdict, canMove, canCreate, plan) => {
  expect(planRelocation({ verdict, target: '/x', canMove, canCreate })).toMatchObject(plan);
});

test('another of the account’s own libraries is opened by name, and without a warning', () => {
  const plan = planRelocation({ verdict: 'other-library', target: '/x', ownLibrary: 'Plant' });
  expect(plan).toMatchObject({
    modes: ['adopt', null],
    question: { kind: 'question', message: 'Open “Plant”?', defaultButton: 0 },
  });
});

test.each([
  [false, 'moved to the Trash'],
  [true, 'The old folder is kept, read-only'],
])('the question before a move says what becomes of the old folder (used elsewhere: %s)', (isUsedElsewhere, said) => {
  const plan = planRelocation({ verdict: 'clear', target: '/x', isUsedElsewhere });
  // If the plan were a refusal, the left side would be false and the check would fail, so this
  // also proves that a question is asked.
  expect(plan.kind === 'ask' && plan.question.detail).toContain(said);
});

test('the question counts what there is', () => {
  const counts = [
    [0, 0],
    [1, 0],
    [0, 2],
    [3, 1],
  ] as const;
  // A kind with none is left out, unless both are zero: then "0 SOPs" stands alone.
  expect(counts.map(([sops, processes]) => describeLibraryItems(sops, processes))).toEqual([
    '0 SOPs',
    '1 SOP',
    '2 Processes',
    '3 SOPs and 1 Process',
  ]);
});

// The first row has the variable's name in capitals and blanks around its value: both are
// tolerated, and the slash becomes a backslash. A relative value gives no folder.
test.each([
  ['win32', { ONEDRIVE: ' D:\\Cloud ' }, 'D:\\Cloud\\Team SOPs'],
  ['win32', { OneDrive: 'relative' }, null],
  ['win32', {}, null],
  ['darwin', {}, '/Users/ada/Team SOPs'],
  ['linux', {}, null],
] as const)('on %s with %o the suggested folder is %s', (platform, env, folder) => {
  const storage = sanitizeStorage({ windows: '%OneDrive%/Team SOPs', macos: '~/Team SOPs' });
  expect(platformPathOf(storage, { platform, env, homedir: '/Users/ada' })).toBe(folder);
});
