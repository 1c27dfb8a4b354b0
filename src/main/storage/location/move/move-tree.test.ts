/*
 * Runs whole library moves between real temporary folders and compares the trees before and after.
 * Faults and rival writers come in through watchedFiles, whose callback hears of a file call
 * before it happens and can throw, change the disk or hang. A move that breaks off is played by a
 * child process that kills itself or by a call that never returns; a fresh createHalfCopies over
 * the same notes file then has to clear up. The last part takes the manifest of a finished move
 * and asks when the old folder may go.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { runChildScript } from '../../../../../test/support/child-script.ts';
import { putFiles, tempFolder } from '../../../../../test/support/temp-folder.ts';
import {
  type FileCall,
  type FileWatcher,
  failWith,
  systemError,
  watchedFiles,
} from '../../../../../test/support/watched-files.ts';
import type { LibraryMoveProgress } from '../../../../shared/requests/storage.ts';
import { diskFiles, type Files } from '../../../kit/files.ts';
import { scanDestination } from '../destination-scan.ts';
import { createHalfCopies } from './half-copies.ts';
import { moveLibraryTree } from './move-tree.ts';
import { removeMovedSource } from './remove-source.ts';
import { checkMoveAllowed, whyNotRemovable } from './source-checks.ts';

const ID = '3f0c9a52-6b1e-4c7d-9a44-0d2f5e8b7c11';
/**
 * The long name has 5 × 48 + 7 = 247 characters, close to the 255 that common file systems allow,
 * so a temporary name cannot simply add to it. Its file is empty, which covers size zero. The vat
 * has 1,048,577 bytes and brings the library just over 1 MB, a figure that the test for free space
 * relies on.
 */
const LIBRARY = {
  '.ostrel_library/library.json': JSON.stringify({ id: ID }),
  '.ostrel_library/versions/v1.ostrel': 'an earlier version',
  'Plant/pump.ostrel': 'start the pump',
  [`${'long '.repeat(48)}.ostrel`]: '',
  'vat.ostrel': 'x'.repeat(2 ** 20 + 1),
};

/** Every file with its text, every folder, and every link. */
function contentsOf(folder: string) {
  const entries = readdirSync(folder, { recursive: true, withFileTypes: true }).map((entry) => {
    const file = path.join(entry.parentPath, entry.name);
    // A link is neither file nor directory here, so it shows up as false and is not followed. A
    // folder is true, and a file is its text.
    return [path.relative(folder, file), entry.isFile() ? readFileSync(file, 'utf8') : entry.isDirectory()];
  });
  return Object.fromEntries(entries);
}

/**
 * The target already has a Plant folder with somebody's file in it. The library's own Plant must
 * therefore merge with it, and taking the copy back must leave both in place.
 */
function twoFolders() {
  const [sourceRoot, target] = [tempFolder(LIBRARY), tempFolder({ 'Plant/theirs.txt': 'was here' })];
  const move = (watcher: FileWatcher = () => {}) =>
    moveLibraryTree({ sourceRoot, target, log() {}, files: watchedFiles(watcher) });
  return { sourceRoot, target, move, pump: path.join(sourceRoot, 'Plant/pump.ostrel') };
}

/**
 * expect.unreachable throws, so a call to this trash comes back as a rejected promise.
 */
const neverTrash = async () => expect.unreachable();

type Folders = ReturnType<typeof twoFolders>;

/** Does its mischief just before the first call of this kind on a path that holds `about`. */
function before(name: string, about: string, mischief: (call: FileCall) => void): FileWatcher {
  // Makes the watcher work once only: a second call that matches, such as one for another file,
  // goes through undisturbed. Each test therefore needs a watcher of its own.
  let isDone = false;
  return (call) => {
    // The piece of path decides which file is meant: “.pump” fits the temporary
    // .pump.ostrel.move-tmp, but not pump.ostrel itself.
    if (isDone || call.name !== name || !call.file.includes(about)) return;
    isDone = true;
    mischief(call);
  };
}

test.each([
  ['hard links', () => {}],
  ['no hard links', failWith('ENOTSUP', ({ name }) => name === 'link')],
])('with %s everything arrives but the temporary area, and a private file stays private', async (_, watcher) => {
  const { sourceRoot, target, move, pump } = twoFolders();
  // Taken before the temporary area is filled, so a copied tmp folder would show up as one entry
  // too many.
  const expected = { ...contentsOf(target), ...contentsOf(sourceRoot) };
  putFiles(sourceRoot, { '.ostrel_library/tmp/half': '' });
  chmodSync(pump, 0o600);
  // Five is the number of files in LIBRARY. The one under tmp is neither counted nor reported as
  // skipped.
  expect(await move(watcher)).toMatchObject({ files: { length: 5 }, skipped: [] });
  expect(contentsOf(target)).toEqual(expected);
  // The mask keeps the bits for group and others; zero means that only the owner can open the
  // copy.
  expect(statSync(path.join(target, 'Plant/pump.ostrel')).mode & 0o077).toBe(0);
});

// The flipped byte is written to the temporary file after its text was copied. “start the lump”
// has 14 characters like “start the pump”, so the size still fits and only the checksum can tell.
test.each<[string, string, (folders: Folders) => FileWatcher]>([
  ['a full disk', 'ENOSPC', () => failWith('ENOSPC', ({ file }) => file.includes('vat.ostrel.move-tmp'))],
  ['no way to create exclusively', 'destination-unsupported', () => failWith('ENOSYS', ({ to }) => to !== '')],
  [
    'a flipped byte',
    'verification-failed',
    () => before('link', '.pump', ({ file }) => writeFileSync(file, 'start the lump')),
  ],
  [
    'a link in a file’s place',
    'source-changed',
    ({ pump }) =>
      before('open', pump, () => {
        // The link leads to the very same bytes, so the copy would look intact. The move has to
        // refuse because of the link itself.
        renameSync(pump, `${pump}.real`);
        symlinkSync(`${pump}.real`, pump);
      }),
  ],
])('after %s the destination is as it was', async (_, code, watcher) => {
  const folders = twoFolders();
  const was = contentsOf(folders.target);
  await expect(folders.move(watcher(folders))).rejects.toMatchObject({ code });
  expect(contentsOf(folders.target)).toEqual(was);
});

test.each([
  ['the new', 'The new location can’t be reached any more', (folders: Folders) => folders.target],
  ['the old', 'The library folder can’t be reached', (folders: Folders) => folders.sourceRoot],
])('when %s folder’s drive is pulled out, the user hears so', async (_, sentence, pulledOut) => {
  const folders = twoFolders();
  const folder = pulledOut(folders);
  // Renaming the folder stands in for the lost drive. By then copying is under way, so the raw
  // error comes from some file call, and the sentence has to be found by looking which folder is
  // missing.
  const moving = folders.move(before('unlink', '.pump', () => renameSync(folder, `${folder}.away`)));
  await expect(moving).rejects.toThrow(sentence);
  expect(await checkMoveAllowed(folder)).toEqual({ ok: false, error: expect.stringContaining('can’t be reached') });
});

test('a name that appears at the destination is neither overwritten nor taken back', async () => {
  const { target, move } = twoFolders();
  const was = contentsOf(target);
  // The name was free when the move looked for files in the way, and is taken just before the link
  // is made. Making a hard link fails on an existing name instead of replacing it.
  const moving = move(before('link', '.pump', ({ to }) => writeFileSync(to, 'theirs')));
  await expect(moving).rejects.toMatchObject({ code: 'destination-occupied' });
  expect(contentsOf(target)).toEqual({ ...was, 'Plant/pump.ostrel': 'theirs' });
});

test('what others save, rename or delete during the copy does not stop it', async () => {
  const { sourceRoot, target, move, pump } = twoFolders();
  putFiles(sourceRoot, { 'gone.ostrel': 'gone' });
  // The new text has two spaces and so again 14 characters. The size does not give the change
  // away; only the time and the text do.
  const rewritten = before('open', '.pump.ostrel.move-tmp', () => {
    writeFileSync(pump, 'stop  the pump');
    utimesSync(pump, 1, 1);
  });
  // Writes a new file and renames it over the old one, as many editors save. The path then leads
  // to another file than the one that the walk saw.
  const saved = before('open', 'vat.ostrel', ({ file }) => {
    writeFileSync(`${file}.new`, 'clean the vat');
    renameSync(`${file}.new`, file);
  });
  const removed = before('open', 'gone.ostrel', ({ file }) => rmSync(file));
  // All three watchers hear every call, and each waits for its own file. Nothing is returned, so
  // the calls themselves go ahead.
  await move((call) => [rewritten, saved, removed].forEach((mischief) => void mischief(call)));
  // The source is read after the move: the copy must match the library with the changes in it, and
  // so have no gone.ostrel.
  expect(contentsOf(target)).toEqual({ ...contentsOf(sourceRoot), 'Plant/theirs.txt': 'was here' });
});

test('a drive with too little room is refused before anything is copied', async () => {
  const { sourceRoot, target } = twoFolders();
  const was = contentsOf(target);
  // 10 blocks of 4096 bytes are 40,960 bytes free, shown as 1 MB because sizes are rounded up. The
  // library's 1,048,654 bytes become 2 MB in the same way.
  const statfs = async () => ({ blocks: 100, bavail: 10, bsize: 4096 });
  const files: Files = Object.assign({}, diskFiles, { statfs });
  const moving = moveLibraryTree({ sourceRoot, target, log() {}, files });
  await expect(moving).rejects.toThrow('Your library needs 2 MB, and the new location has only 1 MB free.');
  expect(contentsOf(target)).toEqual(was);
});

test('a name that the new drive does not take is told', async () => {
  const { move } = twoFolders();
  // The drive refuses the temporary name, but the message must show the name that the user knows.
  const refused = failWith('EINVAL', ({ name, file }) => name === 'open' && file.includes('.pump.ostrel.move-tmp'));
  await expect(move(refused)).rejects.toThrow('under the name “Plant › pump.ostrel”');
});

test('a file that stands in the way is named before anything is copied, but not what every folder holds', async () => {
  const { sourceRoot, target, move } = twoFolders();
  // Each file holds the path of its own folder, so its text tells later which of the two has
  // survived.
  for (const folder of [sourceRoot, target]) putFiles(folder, { '.DS_Store': folder, 'Plant/notes.txt': folder });
  const was = contentsOf(target);
  await expect(move()).rejects.toThrow('“Plant › notes.txt” is at the new location already.');
  expect(contentsOf(target)).toEqual(was);

  rmSync(path.join(target, 'Plant/notes.txt'));
  const manifest = await move();
  expect(readFileSync(path.join(target, '.DS_Store'), 'utf8')).toBe(target);
  // Null means that nothing spoke against removal: the .DS_Store that stayed behind does not count
  // as something not copied.
  expect(await removeMovedSource({ manifest, trash: async () => {}, shared: false })).toBeNull();
});

test('nothing is written or removed through a link that takes a destination folder’s place', async () => {
  const { sourceRoot, target } = twoFolders();
  const elsewhere = tempFolder({ 'v1.ostrel': 'somebody else’s' });
  const versions = path.join(target, '.ostrel_library/versions');
  function swap({ phase, done }: LibraryMoveProgress) {
    // The first report, with nothing done yet, comes after the folders are made and before any
    // file is copied. At that moment versions is empty and can be swapped for a link.
    if (phase !== 'copying' || done > 0) return;
    rmSync(versions, { recursive: true });
    symlinkSync(elsewhere, versions);
  }
  const moving = moveLibraryTree({ sourceRoot, target, log() {}, tell: swap });
  await expect(moving).rejects.toMatchObject({ code: 'destination-unsafe' });
  // The name v1.ostrel exists in the library too, so both writing through the link and cleaning up
  // through it would show here.
  expect(contentsOf(elsewhere)).toEqual({ 'v1.ostrel': 'somebody else’s' });
});

test.each<[string, string, FileWatcher]>([
  ['Wait... then go.ostrel', 'two dots', () => {}],
  [
    'Locked/a.ostrel',
    '“Locked” can’t be read',
    failWith('EACCES', ({ name, file }) => name === 'readdir' && file.endsWith('Locked')),
  ],
  ['.away.ostrel.icloud', 'still in the cloud', () => {}],
])('%s would be left behind, so nothing is copied', async (name, sentence, watcher) => {
  const { sourceRoot, target, move } = twoFolders();
  putFiles(sourceRoot, { [name]: '' });
  const error = expect.stringContaining(sentence);
  // The check beforehand and the move itself must give the same sentence, or the user would be let
  // into a move that then refuses.
  expect(await checkMoveAllowed(sourceRoot, { files: watchedFiles(watcher) })).toEqual({ ok: false, error });
  await expect(move(watcher)).rejects.toThrow(sentence);
  expect(readdirSync(target)).toEqual(['Plant']);
});

test.each([true, false])(
  'killed at any change to the disk, a move leaves the old library whole, and its copy is taken back (hard links: %s)',
  async (links) => {
    // All runs share this one source, even side by side. That works only because a move changes
    // nothing in it.
    const sourceRoot = tempFolder(LIBRARY);
    const whole = contentsOf(sourceRoot);
    // The script gets absolute file URLs, so its imports do not depend on where it is run from.
    const from = (file: string) => JSON.stringify(new URL(file, import.meta.url).href);

    async function killedAt(change: number) {
      const target = tempFolder({ 'Plant/theirs.txt': 'was here' });
      // The notes lie outside both folders and outlive the process. They are what the clearing up
      // has to go by.
      const notes = path.join(tempFolder(), 'moves.json');
      // SIGKILL cannot be caught, so no rollBack runs in the child. It strikes before the chosen
      // change is made: with 3, two changes are on the disk.
      const { killed } = await runChildScript(`
      import { createHalfCopies } from ${from('./half-copies.ts')};
      import { moveLibraryTree } from ${from('./move-tree.ts')};
      import { systemError, watchedFiles } from ${from('../../../../../test/support/watched-files.ts')};
      let changes = 0;
      const files = watchedFiles(({ name, writes }) => {
        if (writes && ++changes === ${change}) process.kill(process.pid, 'SIGKILL');
        if (name === 'link' && !${links}) throw systemError('ENOTSUP');
      });
      const halfCopies = createHalfCopies({ file: ${JSON.stringify(notes)}, log() {}, trash() {} });
      await moveLibraryTree({ ...${JSON.stringify({ sourceRoot, target })}, files, halfCopies, log() {} });`);
      // Has to come before the clearing up, as it judges the half copy as the killed move left it.
      const { verdict } = await scanDestination({ target, sourceRoot, sourceId: ID });

      // A run that finishes never calls keep, so its note still stands and its copy is taken back
      // like the others.
      await createHalfCopies({ file: notes, log() {}, trash: neverTrash }).clearAway([sourceRoot]);
      expect(contentsOf(target)).toEqual({ Plant: true, 'Plant/theirs.txt': 'was here' });
      return killed ? verdict : 'finished';
    }

    // Each of the five files gets its name in two steps.
    const verdicts = await Promise.all(Array.from({ length: 11 }, (_, at) => killedAt(at + 1)));
    // Ten changes are counted, and the last two belong to library.json. Killed before the tenth,
    // the copy already counts as the same library where hard links work, and as one still syncing
    // where they do not.
    const [whenNamed, atTheEnd] = links ? ['same-library', 9] : ['syncing', 9];
    // Nine verdicts for changes 1 to 9, one for the tenth, and the eleventh run finds no change
    // left to die at: 9 + 1 + 1 = 11.
    expect(verdicts).toEqual([...Array(atTheEnd).fill('other-library'), whenNamed, 'finished']);
    expect(contentsOf(sourceRoot)).toEqual(whole);
  },
);

const GONE = { Plant: true, 'Plant/theirs.txt': 'was here' };

// Each row gives what happens between the break and the clearing up, what must then be left in the
// target, and which texts went to the Trash. Only a copy that nobody touched, and whose original
// can still be seen, may go.
test.each<[string, (folders: Folders) => void, object, string[]]>([
  [
    'of an SOP that was edited since goes to the Trash',
    ({ pump }) => writeFileSync(pump, 'stop it'),
    GONE,
    ['start the pump'],
  ],
  [
    'that somebody has written in stays',
    ({ target }) => putFiles(target, { 'Plant/pump.ostrel': 'slowly' }),
    { ...GONE, 'Plant/pump.ostrel': 'slowly' },
    [],
  ],
  ['whose original has gone stays', ({ pump }) => rmSync(pump), { ...GONE, 'Plant/pump.ostrel': 'start the pump' }, []],
  [
    'out of reach of its originals stays',
    ({ sourceRoot }) => renameSync(sourceRoot, `${sourceRoot}.away`),
    expect.objectContaining({ 'Plant/pump.ostrel': 'start the pump' }),
    [],
  ],
  [
    'in which somebody has put the whole library stays',
    ({ target }) => putFiles(target, LIBRARY),
    expect.objectContaining(LIBRARY),
    [],
  ],
])('half a copy %s', async (_, since, left, expectedInTrash) => {
  const folders = twoFolders();
  const { sourceRoot, target } = folders;
  const inTrash: string[] = [];
  async function trash(file: string) {
    // The text is read before the file goes, so the test can tell which version was trashed.
    inTrash.push(readFileSync(file, 'utf8'));
    rmSync(file);
  }
  // Each call builds a new object over the same notes file, so the second one knows only what was
  // written down, as after a restart.
  const halfCopies = () => createHalfCopies({ file: notes, log() {}, trash });
  const notes = path.join(tempFolder(), 'moves.json');
  const cutOff = Promise.withResolvers<void>();
  const files = watchedFiles(({ name, file }) => {
    if (name !== 'link' || !file.includes('vat')) return;
    cutOff.resolve();
    // A promise that never settles holds the move at this link. It neither fails nor rolls back,
    // much like a process that is gone.
    return new Promise(() => {});
  });
  void moveLibraryTree({ sourceRoot, target, log() {}, files, halfCopies: halfCopies() });
  await cutOff.promise;
  // Files are copied side by side, and this one may be later than the one that hangs.
  await vi.waitFor(() => expect(contentsOf(target)).toMatchObject({ 'Plant/pump.ostrel': 'start the pump' }));
  since(folders);
  await halfCopies().clearAway([sourceRoot]);
  expect(contentsOf(target)).toEqual(left);
  expect(inTrash).toEqual(expectedInTrash);
});

test('half a copy goes with what a colleague saved while it was made', async () => {
  const { sourceRoot, target, pump } = twoFolders();
  const notes = path.join(tempFolder(), 'moves.json');
  const halfCopies = () => createHalfCopies({ file: notes, log() {}, trash: neverTrash });
  const cutOff = Promise.withResolvers<void>();
  const files = watchedFiles(({ name, file }) => {
    // The save comes after the walk noted 14 bytes and before the file is read. The copy therefore
    // matches the original as it is now, but not the size in the notes, and must still be known as
    // the move's own.
    if (name === 'open' && file === pump) writeFileSync(pump, 'stop it');
    // library.json comes after all documents, so the pump has arrived for certain once this link
    // is reached, and nothing needs to be waited for.
    if (name !== 'link' || !file.includes('library.json')) return;
    cutOff.resolve();
    return new Promise(() => {});
  });
  void moveLibraryTree({ sourceRoot, target, log() {}, files, halfCopies: halfCopies() });
  await cutOff.promise;
  expect(contentsOf(target)).toMatchObject({ 'Plant/pump.ostrel': 'stop it' });
  await halfCopies().clearAway([sourceRoot]);
  expect(contentsOf(target)).toEqual(GONE);
});

test('half a copy that has become a library of this computer’s is left alone', async () => {
  const { sourceRoot, target } = twoFolders();
  const notes = path.join(tempFolder(), 'moves.json');
  const halfCopies = createHalfCopies({ file: notes, log() {}, trash: neverTrash });
  await moveLibraryTree({ sourceRoot, target, log() {}, halfCopies });
  // keep was not called, so the note is still there. What protects the copy is that its folder is
  // now passed as a library in use.
  await halfCopies.clearAway([target]);
  expect(contentsOf(target)).toMatchObject(LIBRARY);
});

describe('the old folder', () => {
  test.each<
    [string | null, { shared?: boolean; link?: boolean; after?(folders: Folders): void; trashFails?: boolean }]
  >([
    [null, {}],
    ['synced-folder', { shared: true }],
    ['skipped-items', { link: true }],
    ['changed-since-copy', { after: ({ pump }) => utimesSync(pump, 1, 1) }],
    ['changed-since-copy', { after: ({ sourceRoot }) => mkdirSync(path.join(sourceRoot, 'New')) }],
    ['trash-failed', { trashFails: true }],
  ])('is kept for the reason %s', async (reason, { shared = false, link, after, trashFails }) => {
    const folders = twoFolders();
    // Made before the move, so the walk lists it among the skipped items. What `after` does comes
    // later and must be noticed as a change.
    if (link) symlinkSync(folders.pump, path.join(folders.sourceRoot, 'shortcut'));
    const manifest = await folders.move();
    after?.(folders);
    const trash = vi.fn(async () => (trashFails ? Promise.reject(systemError('EIO')) : undefined));
    expect(await removeMovedSource({ manifest, trash, shared })).toBe(reason);
    // The folder goes to the Trash in a single call. The other reasons must be found before that,
    // so the Trash is not touched at all.
    expect(trash.mock.calls.length).toBe(reason === null || trashFails ? 1 : 0);
    // Holds even for null, because this trash removes nothing: the old folder is only handed over,
    // not deleted directly.
    expect(existsSync(folders.pump)).toBe(true);
  });

  test.each([
    ['/', 'filesystem-root'],
    ['/people', 'home-or-above'],
    ['/people/ada/Documents', 'top-level-folder'],
    ['/people/ada/Library/CloudStorage/Box-Box', 'cloud-drive-root'],
    ['/mnt/g/Shared drives/Plant', 'cloud-drive-root'],
    ['/Volumes/Stick', 'drive-top-level'],
    ['/media/ada/stick', 'drive-top-level'],
    ['/media/ada/stick/SOPs', null],
    ['/people/ada/Documents/Ostrel', null],
  ])('at %s cannot be removed because: %s', async (folder, reason) => {
    // The stick has another device number than its parent, which marks it as the top of a drive.
    // /Volumes/Stick gets the same number as everything around it, so it has to be recognised by
    // its path.
    const stat = async (at: string) => ({ dev: at.startsWith('/media/ada/stick') ? 2 : 1 });
    const files: Files = Object.assign({}, diskFiles, { stat });
    expect(await whyNotRemovable(folder, { homeDir: '/people/ada', files })).toBe(reason);
  });
});
