// Taking a library off the user's list: their link to it, the library itself, or its folders on this computer.
// No file is ever touched, and the open library is never taken away from under the user.

import { CONFIRM_WORD } from '../../../shared/account-rules.ts';
import { type LibraryEntry, libraryEntry } from '../../../shared/capabilities.ts';
import { fieldsOf, textOr } from '../../../shared/plain.ts';
import { failure } from '../../../shared/reply.ts';
import type { ReplyOf } from '../../../shared/requests/declared.ts';
import { shortId } from '../../../shared/service-ids.ts';
import type { GuardedHandle } from '../../gate/handle.ts';
import { sameLibraryId } from '../../storage/identity/identity-file.ts';
import { unlinkKnownRoots } from '../../storage/identity/known-roots.ts';
import { sameFolder } from '../../storage/same-folder.ts';
import { managesOrg } from '../organisations/org-picker.ts';
import { refusedAs } from '../refusals.ts';
import { shortPath } from '../short-path.ts';
import { UNTITLED } from './open-requests.ts';
import type { Standing } from './standing.ts';

/**
 * The keys are the status words that openness, removeInfo and the handlers hand to refused,
 * together with answers from the registry. A new status word wants its own sentence here.
 */
const REMOVE_ERRORS = Object.freeze({
  'signed-out': 'Sign in to remove a library.',
  unverified: 'Verify your email address first.',
  'in-use':
    'Other people work in this library, so it can’t be removed from your account until they remove it from their own lists.',
  'not-personal': 'Only your own personal library can be removed from your account here.',
  'not-found': 'Ostrel couldn’t check this library right now. Try again later.',
  'open-here': 'This library is open now. Open another library, or add one, then remove this one.',
  'not-ready': 'Ostrel is still checking which library is open. Try again in a moment, or open another library first.',
  'org-unknown': 'Ostrel is still checking who this library belongs to. Try again in a moment.',
  confirm: `Type ${CONFIRM_WORD} to confirm.`,
});
const NOT_LISTED = failure('That library isn’t in your list.');

const refused = (status: string) => refusedAs(status, REMOVE_ERRORS);

export function registerRemoveRequests(standing: Standing, guardedHandle: GuardedHandle): void {
  const { roles, picker, registry, mru, activeRoot, currentId } = standing;
  // The id sent in the payload serves only to find an entry among the libraries the user's roles
  // list. The handlers go on with entry.id from that list, and a missing or foreign id ends in a
  // refusal.
  const entryIn = (payload: unknown) => libraryEntry(roles.libraries(), textOr(fieldsOf(payload).libraryId));
  const foldersOf = async (id: string) => (await standing.knownRoots()).filter((known) => sameLibraryId(known.id, id));

  // An organisation the picker doesn't hold gives false here, the same as one that isn't the
  // user's own. Callers that must tell the two apart ask the picker themselves, as removeInfo does
  // for 'org-unknown'.
  function isOwnPersonal({ org, linked }: LibraryEntry): boolean {
    const owner = picker.org(org.id);
    return owner?.personal === true && owner.role === 'owner' && !linked;
  }

  // Tells whether a library may be taken away now. The id, the root and the watch are taken in one
  // step, before the first await, so they describe the same moment.
  async function openness(id: string): Promise<'closed' | 'open-here' | 'not-ready'> {
    const [openId, root, isUnchanged] = [currentId(), activeRoot(), standing.watch()];
    if (openId === null) return 'not-ready';
    if (openId === id) return 'open-here';
    // The ids can differ while the open folder is still one that is on record for this library, so
    // its folders are compared with the open root as well.
    for (const known of await foldersOf(id)) if (await sameFolder(known.root, root)) return 'open-here';
    // The comparisons above take time. If the user opened another folder or changed accounts
    // meanwhile, a "closed" would speak of the earlier state, so the answer becomes 'not-ready'.
    return isUnchanged() ? 'closed' : 'not-ready';
  }

  async function factsOf({ id, name, org }: LibraryEntry) {
    // The latest folder comes first. The times are compared as text, which relies on their all
    // having one sortable form. The sort works in place, but on the new array that filter made.
    const folders = (await foldersOf(id)).sort((a, b) => b.lastSeenAt.localeCompare(a.lastSeenAt));
    const owner = picker.org(org.id);
    return {
      libraryId: id,
      shortId: shortId(id),
      name: name || UNTITLED,
      orgName: owner && !owner.personal ? owner.name : null,
      lastFolder: folders[0] ? shortPath(folders[0].root) : null,
      hasLink: folders.some(({ unlinkedAt }) => !unlinkedAt),
      orgFolder: standing.managedSettings.suggestedFolders().some(({ libraryId, path }) => libraryId === id && path),
    };
  }

  // Decides what the user can be offered, from the cheapest test to the dearest: organisation
  // libraries first, then whether the library is open, then links. Only a closed personal library
  // of the user's own leads to a question to the registry.
  async function removeInfo(entry: LibraryEntry): Promise<ReplyOf<'org-libraries-remove-info'>> {
    const [facts, open] = await Promise.all([factsOf(entry), openness(entry.id)]);
    const canForget = facts.hasLink && open === 'closed';
    const info = { ok: true, ...facts } as const;
    // The refusal is spread last, so its fields win over the facts, which still go along for
    // display.
    const refuse = (status: string) => ({ ...facts, ...refused(status) });

    if (!entry.linked && !isOwnPersonal(entry)) {
      const org = picker.org(entry.org.id);
      if (!org) return refuse('org-unknown');
      return {
        ...info,
        kind: 'team',
        canForget,
        manages: managesOrg(org),
        canLeave: !org.personal && org.role !== 'owner',
      };
    }
    if (open === 'not-ready') return refuse(open);
    if (open === 'open-here') return { ...info, kind: open };
    if (entry.linked) return { ...info, kind: 'linked' };
    const answer = await registry.libraryRemovable(entry.id);
    if (answer === 'removable') return { ...info, kind: 'remove', confirmWord: CONFIRM_WORD };
    // 'in-use' is a kind of its own and no refusal, because the folders here can still be
    // forgotten. Only a closed library gets this far, so canForget now depends on hasLink alone.
    return answer === 'in-use' ? { ...info, kind: answer, canForget } : refuse(answer);
  }

  guardedHandle('org-libraries-remove-info', (_, payload) => {
    const entry = entryIn(payload);
    return entry ? removeInfo(entry) : NOT_LISTED;
  });

  guardedHandle('org-libraries-unlink', async (_, payload) => {
    const entry = entryIn(payload);
    if (!entry?.linked) return failure('Only a library shared with you can be removed here.');
    // Asked again here, since the library may have been opened after the user was shown the info.
    const open = await openness(entry.id);
    const status = open === 'closed' ? await registry.unlinkLibrary(entry.id) : open;
    // 'not-linked' counts as success: the link is already gone, for instance when the same request
    // comes twice.
    if (status !== 'unlinked' && status !== 'not-linked') return refused(status);
    await standing.catchUp();
    return { ok: true, status, libraryId: entry.id };
  });

  guardedHandle('org-libraries-remove', async (_, payload) => {
    const entry = entryIn(payload);
    if (!entry) return NOT_LISTED;
    // The word is compared exactly, before the registry is asked, so a request without it can't
    // remove anything.
    if (fieldsOf(payload).confirm !== CONFIRM_WORD) return refused('confirm');
    if (!isOwnPersonal(entry)) return refused('not-personal');
    const open = await openness(entry.id);
    const status = open === 'closed' ? await registry.removeLibrary(entry.id) : open;
    if (status !== 'removed') return refused(status);
    // Reached only after the registry has answered 'removed'. A refusal leaves the last-used list
    // as it was.
    mru.forget(entry.id);
    await roles.refresh();
    return { ok: true, status, libraryId: entry.id };
  });

  guardedHandle('org-libraries-forget', async (_, payload) => {
    const entry = entryIn(payload);
    if (!entry) return NOT_LISTED;
    const open = await openness(entry.id);
    if (open !== 'closed') return refused(open);
    // The registry isn't asked, so the library stays in the account. The open root is read anew
    // for the exception, as it may have changed while openness was waiting.
    const unlinked = await unlinkKnownRoots(standing.identityDir, entry.id, { except: activeRoot() });
    mru.forget(entry.id);
    return { ok: true, unlinked, libraryId: entry.id };
  });
}
