// Where a new library may go, and making its folder there. The page knows a place only by its id.

import fs from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '../../../shared/errors.ts';
import { fieldsOf } from '../../../shared/plain.ts';
import { failure, type Reply } from '../../../shared/reply.ts';
import type { ReplyOf } from '../../../shared/requests/declared.ts';
import type { NewLibraryPlace } from '../../../shared/requests/organisations.ts';
import { pathExists } from '../../kit/files.ts';
import { findAncestorLibrary } from '../../storage/library-bounds.ts';
import { libraryFolderName } from '../../storage/location/library-folder-name.ts';
import { type LibraryPlace, listPlaces, pickedPlace, usableFolder } from '../../storage/location/places.ts';
import { CANCELED, folderRefusal, NO_WINDOW, type Switching } from './switching.ts';

export const NEW_ERRORS = Object.freeze({
  'place-gone': 'That place isn’t available on this computer right now. Choose another.',
  'no-name': 'Give the library a name.',
  inside: 'That place is inside another Ostrel library. Choose a place outside it.',
  'too-long': 'That name is too long for this disk. Use a shorter one.',
  'not-made': 'Ostrel couldn’t make a folder there. Choose another place.',
});

const existsMessage = (name: string) => `There’s already a folder called “${name}” there.`;
const shown = ({ id, label, kind }: LibraryPlace): NewLibraryPlace => ({ id, label, kind });

export function createNewFolders({ documentsDir, prompts, mainWindow }: Switching) {
  // Folders chosen in the dialog, by the id that the page was given for them. They live only in
  // memory and are looked up here before the listed places.
  const pickedPlaces = new Map<unknown, LibraryPlace>();

  // A picked place is tested again at each use, and one whose folder is no longer usable gives
  // undefined without a look at the list. Other ids are sought in a fresh listing, so a place that
  // has vanished since the page saw it is not found either.
  function placeById(placeId: unknown): LibraryPlace | undefined {
    const picked = pickedPlaces.get(placeId);
    if (picked) return usableFolder(picked.path) ? picked : undefined;
    return listPlaces({ documentsDir }).find(({ id }) => id === placeId);
  }

  function places() {
    const listed = listPlaces({ documentsDir }).map(shown);
    // The first cloud place wins wherever it stands in the list; without one it is the first
    // place, and null when the list is empty.
    return { places: listed, defaultId: (listed.find(({ kind }) => kind === 'cloud') ?? listed[0])?.id ?? null };
  }

  async function pick(): Promise<ReplyOf<'library-new-pick'>> {
    const window = mainWindow();
    if (!window) return NO_WINDOW;
    const title = 'Choose where the new library goes';
    const chosen = await prompts.folder(window, { title, button: 'Choose', mayCreate: true });
    if (!chosen) return CANCELED;
    const place = pickedPlace(path.resolve(chosen));
    // Refusal comes before the place is remembered, so the id of a refused folder can't be used
    // later through pickedPlaces.
    const refused = await folderRefusal(place.path);
    if (refused) return refused;
    pickedPlaces.set(place.id, place);
    return { ok: true, place: shown(place) };
  }

  async function preview(payload: unknown): Promise<ReplyOf<'library-new-preview'>> {
    const tested = libraryFolderName(fieldsOf(payload).name);
    // An empty name is no problem while the user is still typing, so the preview stays silent;
    // makeNewFolder refuses the same name with 'no-name'.
    if (!tested.ok) return { ok: true, name: null, problem: tested.problem === 'empty' ? null : tested.problem };
    const { name } = tested;
    const place = placeById(fieldsOf(payload).placeId);
    if (!place) return { ok: true, name, problem: NEW_ERRORS['place-gone'] };
    return { ok: true, name, problem: (await pathExists(path.join(place.path, name))) ? existsMessage(name) : null };
  }

  async function makeNewFolder(payload: unknown): Promise<Reply<{ target: string }>> {
    const tested = libraryFolderName(fieldsOf(payload).name);
    if (!tested.ok) return failure(tested.problem === 'empty' ? NEW_ERRORS['no-name'] : tested.problem);
    const place = placeById(fieldsOf(payload).placeId);
    if (!place) return failure(NEW_ERRORS['place-gone']);
    // Asked here again because a listed place never went through pick(), and a picked one may have
    // changed since.
    const refused = await folderRefusal(place.path);
    if (refused) return refused;
    const target = path.join(place.path, tested.name);
    // Must come before mkdir, so that a refusal leaves no empty folder behind.
    if (await findAncestorLibrary(target)) return failure(NEW_ERRORS.inside);
    // Without the recursive option mkdir fails on a folder that exists, so one that appeared after
    // the preview is never taken for a new one. A parent that has gone ends as 'not-made'.
    return fs.mkdir(target).then(
      () => ({ ok: true, target }),
      (error) => {
        if (errorCode(error) === 'EEXIST') return failure(existsMessage(tested.name));
        return failure(NEW_ERRORS[errorCode(error) === 'ENAMETOOLONG' ? 'too-long' : 'not-made']);
      },
    );
  }

  return { places, pick, preview, makeNewFolder };
}
