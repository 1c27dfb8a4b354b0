// Adding a library to an organisation: the open folder, a folder that the user picks, or a new one. A picked or new
// folder is opened first; a refusal after that leaves it open, and not added.

import fs from 'node:fs/promises';
import path from 'node:path';
import type { Question } from '../../../desktop/desktop.ts';
import { libraryEntry } from '../../../shared/capabilities.ts';
import { fieldsOf } from '../../../shared/plain.ts';
import { failure, type Reply } from '../../../shared/reply.ts';
import type { AddLibraryReply, OrgEntry } from '../../../shared/requests/organisations.ts';
import { libraryIdOf } from '../../../shared/service-ids.ts';
import { orFailure } from '../../shell/or-failure.ts';
import { readIdentity } from '../../storage/identity/identity-file.ts';
import { refusalMessage, scanDestination } from '../../storage/location/destination-scan.ts';
import { describeLibraryItems, type LibraryCounts } from '../../storage/location/relocation-question.ts';
import { managesOrg, orgLabel } from '../organisations/org-picker.ts';
import { folderNameOf } from '../short-path.ts';
import { ADD_ERRORS, type Adder, addRefused, type Expectation } from './add-current.ts';
import { createNewFolders, NEW_ERRORS } from './new-folder.ts';
import type { Standing } from './standing.ts';
import { CANCELED, folderRefusal, NO_WINDOW, type Switching } from './switching.ts';

function addQuestion(
  root: string,
  org: OrgEntry,
  { sopCount, procCount }: LibraryCounts,
  email: string | null,
): Question {
  // Paragraphs that do not apply are false or null and are filtered out below. An empty folder
  // with no known email leaves just the last one.
  const paragraphs = [
    sopCount + procCount > 0 && `This folder already holds ${describeLibraryItems(sopCount, procCount)}.`,
    email && `You’re signed in as ${email}.`,
    org.personal
      ? 'If this library belongs to another account, adding it links it to this one: both accounts would work in the same files.'
      : `It becomes one of ${org.name}’s libraries, managed by its owners and admins.`,
  ];
  // Button 0 adds and button 1 cancels. Cancel is also the default, and confirmAdd takes nothing
  // but 0 as a yes.
  return {
    kind: 'warning',
    title: 'Add a library',
    message: `Add “${folderNameOf(root)}” to ${org.personal ? 'your libraries' : org.name}?`,
    detail: paragraphs.filter(Boolean).join('\n\n'),
    buttons: ['Add it', 'Cancel'],
    defaultButton: 1,
    cancelButton: 1,
  };
}

/**
 * The add handler settles the organisation and session first, then picks one of three ways by
 * source. Each way ends in adder.addCurrent with the expectation gathered on its path, which is
 * compared there with what is open by then.
 */
export function registerAddRequests(
  standing: Standing,
  switching: Switching,
  adder: Adder,
  accountEmail: () => string | null,
) {
  const { picker, roles, activeRoot, currentId } = standing;
  const { guardedHandle, prompts, mainWindow, setStorageRoot } = switching;
  const newFolders = createNewFolders(switching);
  // A function, so that each scan is measured against the library open at that moment and not the
  // one open at registration.
  const fromOpenLibrary = () => ({ sourceRoot: activeRoot(), sourceId: currentId() });

  // Refuses before any question is shown or folder made: an unknown organisation first, then one
  // the user does not manage, then a personal add that is barred.
  function orgToAddTo(payload: unknown): Reply<{ org: OrgEntry }> {
    const org = picker.org(fieldsOf(payload).orgId);
    if (!org) return failure('Choose an organization first.');
    if (!managesOrg(org)) return failure(ADD_ERRORS['not-allowed']);
    return standing.personalAddBarred(org) ? addRefused('barred') : { ok: true, org };
  }

  // Counting the items is a wait, so the window is looked up after it. Without a window nobody can
  // say yes, and the answer is no.
  async function confirmAdd(root: string, org: OrgEntry): Promise<boolean> {
    const question = addQuestion(root, org, await switching.countLibraryItems(root), accountEmail());
    const window = mainWindow();
    return window !== null && (await prompts.ask(window, question)) === 0;
  }

  async function addOpenFolder(org: OrgEntry, session: Expectation['session']): Promise<AddLibraryReply> {
    // Taken before the question, since the folder or account can change while it stands open.
    // addCurrent then compares this with what it finds.
    const expected = { session, root: activeRoot(), id: currentId() };
    if (!expected.id) return addRefused('not-ready');
    return (await confirmAdd(expected.root, org)) ? adder.addCurrent(org.orgId, expected) : CANCELED;
  }

  // The session is compared directly before the switch, with no wait between, so a folder is not
  // opened for somebody who has signed in since.
  async function switchTo(root: string, mode: 'create' | 'adopt', session: Expectation['session']) {
    return session === roles.sessionKey() ? orFailure(() => setStorageRoot(root, { mode })) : addRefused('changed');
  }

  // The folder is made on disk before it is scanned, so a refused scan or a failed switch leaves
  // one to clear away. The scan decides whether it may become a library; nesting gets its own
  // wording.
  async function addNewFolder(
    org: OrgEntry,
    session: Expectation['session'],
    payload: unknown,
  ): Promise<AddLibraryReply> {
    const made = await newFolders.makeNewFolder(payload);
    if (!made.ok) return made;
    const { target } = made;
    const { verdict } = await scanDestination({ target, ...fromOpenLibrary() });
    const isNested = verdict === 'inside-library' || verdict === 'overlaps-current';
    const switched =
      verdict === 'clear'
        ? await switchTo(target, 'create', session)
        : failure(isNested ? NEW_ERRORS.inside : (refusalMessage(verdict) ?? NEW_ERRORS['not-made']));
    // No id is given, because the library was not open when the user asked. addCurrent takes the
    // one it finds open at this root.
    if (switched.ok) return adder.addCurrent(org.orgId, { session, root: target });
    // Only while it is empty, and not from under a switch that failed halfway.
    if (activeRoot() !== target) await fs.rmdir(target).catch(() => {});
    return switched;
  }

  /** A folder that holds a library may hold somebody's work, so the user is asked unless it is listed already. */
  async function addHeldLibrary(org: OrgEntry, session: Expectation['session'], folder: string, isOpen: boolean) {
    const idThere = async () => libraryIdOf((await readIdentity(folder)).id);
    // The open root is read before the wait for the identity file, so it is the one from before
    // the question.
    const [rootBefore, id] = [activeRoot(), await idThere()];
    // A library already listed under this very organisation needs no question. Listed under
    // another one, it does.
    const alreadyIn = libraryEntry(roles.libraries(), id)?.org.id === org.orgId;
    if (!alreadyIn && !(await confirmAdd(folder, org))) return CANCELED;
    // The question can stand open for long, and a sync may replace the identity file meanwhile. A
    // yes given for one library must not count for another.
    if ((await idThere()) !== id) return addRefused('changed');
    // Passes the root as it was open, not the picked path, because addCurrent compares the two as
    // plain strings.
    if (isOpen) return adder.addCurrent(org.orgId, { session, id, root: rootBefore });
    // “adopt” is for a folder that holds a library already; the empty ones are opened with
    // “create”.
    const switched = await switchTo(folder, 'adopt', session);
    return switched.ok ? adder.addCurrent(org.orgId, { session, id, root: folder }) : switched;
  }

  // The scan's verdict chooses the way: a library, open or not, goes to addHeldLibrary, a clear
  // folder becomes a new library, and the rest are refused. An empty folder brings no question, as
  // picking it was the user's choice.
  async function addPickedFolder(org: OrgEntry, session: Expectation['session']): Promise<AddLibraryReply> {
    const window = mainWindow();
    if (!window) return NO_WINDOW;
    const chosen = await prompts.folder(window, {
      title: `Add a library to ${org.name}`,
      message:
        'Pick an empty folder for a new library, or a folder that already holds one. Ideally inside your cloud-synced folder.',
      startAt: path.dirname(activeRoot()),
      mayCreate: true,
    });
    if (!chosen) return CANCELED;
    const target = path.resolve(chosen);
    const refused = await folderRefusal(target);
    if (refused) return refused;

    // Lets the scan fetch a marker that is not on this disk yet. The user can cancel that, which
    // counts as cancelling the add and not as an error.
    const fetchMarker = switching.markerDownloader.run;
    const { verdict, error } = await scanDestination({ target, ...fromOpenLibrary(), fetchMarker });
    if (verdict === 'download-cancelled') return CANCELED;
    if (verdict === 'unchanged' || verdict === 'same-library') return addHeldLibrary(org, session, target, true);
    if (verdict === 'other-library') return addHeldLibrary(org, session, target, false);
    // The scan's own error comes first, then the wording for the verdict, then a general sentence,
    // so the user gets a reason in any case.
    if (verdict !== 'clear')
      return failure(error ?? refusalMessage(verdict) ?? 'That folder can’t be used for a library.');
    const switched = await switchTo(target, 'create', session);
    return switched.ok ? adder.addCurrent(org.orgId, { session, root: target }) : switched;
  }

  guardedHandle('org-libraries-add', (_, payload) => {
    // The session is read as the request arrives, before the first wait, and handed down so that
    // later steps can tell a new sign-in.
    const [wanted, session, { source }] = [orgToAddTo(payload), roles.sessionKey(), fieldsOf(payload)];
    if (!wanted.ok) return wanted;
    // Entered before any folder is made or opened. A source other than “new” or “folder” means the
    // open folder.
    return adder.asUsersAdd(() => {
      if (source === 'new') return addNewFolder(wanted.org, session, payload);
      return source === 'folder' ? addPickedFolder(wanted.org, session) : addOpenFolder(wanted.org, session);
    });
  });

  guardedHandle('library-new-places', (_, payload) => {
    const wanted = orgToAddTo(payload);
    // Runs the same checks as the add itself, so an organisation that cannot take a library is
    // refused before places are offered.
    return wanted.ok ? { ok: true, orgName: orgLabel(wanted.org), ...newFolders.places() } : wanted;
  });
  guardedHandle('library-new-pick', newFolders.pick);
  guardedHandle('library-new-preview', (_, payload) => newFolders.preview(payload));
}
