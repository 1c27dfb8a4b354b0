/*
 * Exercises reading, minting and remembering a library's identity on real folders. Each simulated
 * computer is a state folder of its own, so two of them working on one root act like two machines
 * sharing a synced folder. The tests check the returned result against the names left in the
 * hidden folder, since a mint must neither replace an identity nor leave anything beside it. The
 * later ones also read the stored records, which decide who may tidy up a losing id and where a
 * copy was seen.
 */
import { randomUUID } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { runChildScript } from '../../../../test/support/child-script.ts';
import { filesFailing } from '../../../../test/support/failing-files.ts';
import { putFiles, tempFolder } from '../../../../test/support/temp-folder.ts';
import { createAddSettle } from './add-settle.ts';
import { identityPath } from './identity-file.ts';
import { listKnownRoots, mintedHere, unlinkKnownRoots } from './known-roots.ts';
import { type EnsureOptions, ensureLibraryIdentity } from './library-identity.ts';

const IDENTITY = '.ostrel_library/library.json';
/**
 * Sorted, so that lists taken at different moments can be compared whole.
 */
const hidden = (root: string) => fs.readdirSync(path.join(root, '.ostrel_library')).sort();

function computer() {
  const stateDir = tempFolder();
  // The trash is a plain delete here, so a tidied file simply disappears from the folder.
  const ensure = (root: string, writing?: EnsureOptions['writing']) =>
    ensureLibraryIdentity({ root, stateDir, writing, log() {}, trash: (file) => fs.promises.rm(file) });
  return { stateDir, ensure };
}

// An empty or cut-off file may still be arriving and is deferred, while complete JSON with an
// unacceptable id is invalid. In the last row the path `library.json/x` turns library.json itself
// into a folder.
test.each([
  [{ [IDENTITY]: '' }, 'deferred', 'not-materialized'],
  [{ [IDENTITY]: '{"id":"12' }, 'deferred', 'not-materialized'],
  [{ [IDENTITY]: '{"id":"c232ab00-9414-11ec-b3c8-9f6bdeced846"}' }, 'invalid', 'no-valid-id'],
  [{ '.ostrel_library/.library.json.icloud': '' }, 'deferred', 'icloud-placeholder'],
  [{ [`${IDENTITY}/x`]: '' }, 'deferred', 'missing'],
])('nothing is minted over %j', async (files, state, reason) => {
  const root = tempFolder(files);
  const before = hidden(root);
  expect(await computer().ensure(root)).toMatchObject({ id: null, state, reason });
  expect(hidden(root)).toEqual(before);
});

test('nothing is minted through a linked hidden folder', async () => {
  const [root, elsewhere] = [tempFolder(), tempFolder()];
  // The state stays 'absent' because the reading after the attempted mint finds nothing either,
  // and the link's target must remain empty.
  fs.symlinkSync(elsewhere, path.join(root, '.ostrel_library'));
  expect(await computer().ensure(root)).toMatchObject({ state: 'absent' });
  expect(fs.readdirSync(elsewhere)).toEqual([]);
});

test('two processes that mint 200 times side by side always agree on one id', async () => {
  const top = tempFolder();
  // Each process makes its own folder in the root and waits for the other's, so that both start
  // minting at nearly the same moment. That folder then serves as the process's state folder.
  const minter = (me: string, other: string) => `
    import fs from 'node:fs';
    import { ensureLibraryIdentity } from ${JSON.stringify(import.meta.resolve('./library-identity.ts'))};
    for (let round = 0; round < 200; round++) {
      const root = ${JSON.stringify(top)} + '/' + round;
      fs.mkdirSync(root + '/${me}', { recursive: true });
      while (!fs.existsSync(root + '/${other}')) await new Promise(setImmediate);
      console.log((await ensureLibraryIdentity({ root, stateDir: root + '/${me}', log() {} })).id);
    }`;
  const [a, b] = await Promise.all([runChildScript(minter('a', 'b')), runChildScript(minter('b', 'a'))]);
  const roots = Array.from({ length: 200 }, (_, round) => path.join(top, String(round)));
  const onDisk = roots.map((root) => `${JSON.parse(fs.readFileSync(identityPath(root), 'utf8')).id}\n`).join('');
  // Comparing both outputs with the files catches a process that reports its own id after the
  // other one's has won.
  expect([a.out, b.out]).toEqual([onDisk, onDisk]);
  // Nothing but library.json may remain, which rules out leftover temporary files in any of the
  // 200 rounds.
  expect(new Set(roots.flatMap(hidden))).toEqual(new Set(['library.json']));
});

test('without hard links an id is minted too, but never over one that appeared meanwhile', async () => {
  const files = filesFailing('link', 'ENOTSUP');
  expect(await computer().ensure(tempFolder(), { files })).toMatchObject({ state: 'ready', minted: true });

  const [root, id] = [tempFolder(), randomUUID()];
  // Puts a foreign identity in place at the last moment before the rename. The result has to carry
  // that id and not the one about to be written.
  const beforeRename = () => putFiles(root, { [IDENTITY]: JSON.stringify({ id }) });
  expect(await computer().ensure(root, { files, beforeRename })).toMatchObject({ id });
  expect(hidden(root)).toEqual(['library.json']);
});

test('after a sync conflict only the loser tidies its own id away', async () => {
  const [root, loser, winner] = [tempFolder(), computer(), computer()];
  const lost = await loser.ensure(root);
  // Stands for a sync client that sets the loser's file aside under another name. With
  // library.json gone, the winner mints an id of its own.
  fs.renameSync(identityPath(root), path.join(root, '.ostrel_library', 'library (1).json'));
  const won = await winner.ensure(root);
  const contested = () => createAddSettle(winner).contested(root, won.id ?? '');
  // The winner's run has left the copy alone, since the id in it is not among those the winner
  // minted.
  expect([hidden(root), await contested()]).toEqual([['library (1).json', 'library.json'], true]);

  // The loser takes over the id from library.json. Its record still lists the lost id as minted
  // here, and that is what allows it to remove the copy.
  expect(await loser.ensure(root)).toMatchObject({ id: won.id, minted: false });
  expect([hidden(root), await contested()]).toEqual([['library.json'], false]);
  // The lost id is still among the minted ones, but it is no longer the id of this root, and both
  // are required.
  expect(await mintedHere(loser.stateDir, root, lost.id ?? '')).toBe(false);
});

test('a copied library is noticed, can be forgotten, and is linked again by opening it', async () => {
  const [root, copy, here] = [tempFolder(), tempFolder(), computer()];
  const { id } = await here.ensure(root);
  fs.cpSync(root, copy, { recursive: true });
  // The recorded path is the resolved one, so this holds as long as `tempFolder` gives a path
  // without links in it.
  expect(await here.ensure(copy)).toMatchObject({ id, seenAtOtherPaths: [root] });

  const unlinked = async () =>
    (await listKnownRoots(here.stateDir)).filter((known) => known.unlinkedAt).map((known) => known.root);
  // Both roots are on record with this id; `except` spares the original, so the copy alone is
  // marked.
  await unlinkKnownRoots(here.stateDir, id ?? '', { except: root });
  expect(await unlinked()).toEqual([copy]);
  // Opening writes a new record that does not take over `unlinkedAt`, and this links the copy
  // again.
  await here.ensure(copy);
  expect(await unlinked()).toEqual([]);
});
