// What the owner or an admin is told about the open folder: that several folders claim its library, or that it does
// not match the service's proof. A sync takes its time, so a mismatch is shown only once it has lasted.

import type { LibraryEntry } from '../../../shared/capabilities.ts';
import type { ProofView } from '../../../shared/requests/organisations.ts';
import { shortPath } from '../short-path.ts';
import { proofOf } from './secrets.ts';
import {
  checkSecrets,
  learnAccepted,
  makeSecret,
  managedLibraries,
  type ProofSurroundings,
  readFolder,
  watchOpen,
} from './surroundings.ts';

const MISMATCH_GRACE_MS = 30 * 60_000;
const MISSING_GRACE_MS = 24 * 3_600_000;
const NOTHING: ProofView = Object.freeze({ kind: 'none' });

export function createFolderCheck(around: ProofSurroundings, send: (view: ProofView) => void) {
  const { client, locations, memory, marks, clock } = around;
  let shown = NOTHING;
  /** The folders behind the keys of an "ask" view. */
  let offered: string[] = [];

  const openManaged = () => managedLibraries(around).find(({ id }) => id === around.activeId());
  const about = ({ id, name }: LibraryEntry) => ({ libraryId: id, name: name || 'This library' });

  function show(view: ProofView, folders: string[] = []): void {
    const changed = JSON.stringify(view) !== JSON.stringify(shown);
    [shown, offered] = [view, folders];
    if (changed) send(view);
  }

  async function askWhichFolder(library: LibraryEntry, root: string, isHere: () => boolean): Promise<void> {
    const claim = await locations.claim(library.id, root);
    if (!isHere()) return;
    if (claim.status !== 'ask') return show(NOTHING);
    const folders = claim.folders.map((folder, key) => ({ key, place: shortPath(folder), open: folder === root }));
    show({ kind: 'ask', ...about(library), folders }, claim.folders);
  }

  function noteMismatch(library: LibraryEntry, root: string, missing: boolean): Promise<void> {
    const since = marks.get('since', library.id) ?? clock.now();
    const hasLasted = clock.now() - since >= (missing ? MISSING_GRACE_MS : MISMATCH_GRACE_MS);
    show(hasLasted ? { kind: 'mismatch', ...about(library), missing, place: shortPath(root) } : NOTHING);
    return marks.set('since', library.id, since);
  }

  async function compare(library: LibraryEntry, root: string, isHere: () => boolean): Promise<void> {
    const { id } = library;
    const { secrets, whole } = await readFolder(around, root, id);
    const checked = isHere() && (await checkSecrets(around, id, secrets));
    if (!checked || checked.word === 'unknown' || !isHere()) return;
    if (checked.word === 'mismatch') return whole ? noteMismatch(library, root, secrets.length === 0) : show(NOTHING);
    show(NOTHING);
    await marks.clear('since', id);
    if (checked.word === 'match') await learnAccepted(around, id, checked.group);
  }

  async function look(): Promise<void> {
    const [library, root] = [openManaged(), around.activeRoot()];
    // Also when the service is out of reach, a notice about another library must go.
    if (shown.kind !== 'none' && shown.libraryId !== library?.id) show(NOTHING);
    if (library)
      await (library.proof?.set ? compare : askWhichFolder)(library, root, watchOpen(around, root, library.id));
  }

  /** False when that is not a folder that was offered for this library. */
  async function choose(libraryId: string | null, key: number | null): Promise<boolean> {
    const folder = offered[key ?? -1];
    if (shown.kind !== 'ask' || shown.libraryId !== libraryId || folder === undefined) return false;
    return locations.choose(libraryId, folder);
  }

  /** Ties the library to the open folder. */
  async function reset(libraryId: string | null, password: string) {
    const [library, root] = [openManaged(), around.activeRoot()];
    if (library?.id !== libraryId || !library.proof?.set) return 'changed';
    if (password === '') return 'wrong-password';
    const { id } = library;
    const isHere = watchOpen(around, root, id);

    const { state, secrets } = await readFolder(around, root, id);
    const mayMake = state !== 'absent' || (await around.mayMint(root));
    const secret = memory.justMade(id, secrets) ?? (mayMake ? await makeSecret(around, root, id) : null);
    if (!secret) return 'no-folder';
    if (!isHere()) return 'changed';
    const word = await client.resetProof(id, proofOf(id, secret), password);
    if (word !== 'reset') return word;

    if (isHere()) show(NOTHING);
    await Promise.all([memory.noteAccepted(id, secret), marks.clear('since', id), marks.clear('owed', id)]);
    void around.refreshLibraries();
    return word;
  }

  return { view: () => shown, look, choose, reset, showNothing: () => show(NOTHING) };
}
