// Picking an organisation, seeing its libraries, and opening one of them.

import { fieldsOf, textOr } from '../../../shared/plain.ts';
import { failure } from '../../../shared/reply.ts';
import type { AccessInfo, OpenLibraryReply, OrgEntry, OrgSelection } from '../../../shared/requests/organisations.ts';
import { shortId } from '../../../shared/service-ids.ts';
import { orFailure } from '../../shell/or-failure.ts';
import { checkSuggestedFolder } from '../../storage/location/suggested-folder.ts';
import { managesOrg, orgLabel } from '../organisations/org-picker.ts';
import { folderNameOf } from '../short-path.ts';
import { ADD_ERRORS } from './add-current.ts';
import { type LocatedLibrary, landingFor, orgLibrariesView } from './org-libraries.ts';
import type { Standing } from './standing.ts';
import { CANCELED, networkRefusal, type Switching } from './switching.ts';

const NOT_HERE = failure('That library isn’t on this computer yet.');
const NOT_DOWNLOADED = failure(
  'That library couldn’t be downloaded from your cloud yet. Check your connection and try again.',
);
export const UNTITLED = 'Untitled library';

/**
 * Answers four requests over one shared standing and picker. Picking an organisation and opening a
 * library both go through openRow, and activate follows only when that has neither failed nor been
 * cancelled, so a failed attempt leaves the active organisation as it was.
 */
export function registerOpenRequests(
  standing: Standing,
  switching: Switching,
  accountEmail: () => string | null,
): void {
  const { picker, activeRoot, currentId } = standing;
  const { guardedHandle, setStorageRoot, markerDownloader } = switching;

  /** Makes a folder readable that was not looked at, or not there; answers why that can't be done, or null. */
  async function reach({ state }: LocatedLibrary, root: string): Promise<OpenLibraryReply | null> {
    // Answered before anything reads the folder, since a share may hang.
    if (state === 'network') return networkRefusal(root);
    if (state !== 'syncing') return null;
    // A cancel is passed on as an ok reply with canceled set, so callers must look at both fields
    // before they treat the library as open.
    const download = await markerDownloader.run(root);
    if (download.ok) return null;
    return 'canceled' in download ? CANCELED : failure(download.error);
  }

  async function openRow(row: LocatedLibrary): Promise<OpenLibraryReply> {
    const { root, libraryId } = row;
    if (root === null) return NOT_HERE;
    const stopped = await reach(row, root);
    if (stopped) return stopped;
    // The row was made before the download and may be out of date, so the folder is checked again
    // for this very library just before the switch.
    const state = await checkSuggestedFolder({
      target: root,
      libraryId,
      currentRoot: activeRoot(),
      currentId: currentId(),
    });
    if (state === 'active') return { ok: true, action: 'unchanged', activeRoot: activeRoot() };
    // A row that was syncing had its download succeed, so the user is told to try again; for
    // others the folder is simply no longer there.
    if (state !== 'here') return row.state === 'syncing' ? NOT_DOWNLOADED : NOT_HERE;
    return orFailure(() => setStorageRoot(root, { mode: 'adopt' }));
  }

  /** Only once one of its libraries is open: else its locks and branding would apply to another's. */
  async function activate(orgId: string) {
    standing.settle(orgId);
    return picker.select(orgId);
  }

  // Each reply that does not activate carries picker.current(), so the page keeps showing the
  // organisation that is really active. The picked one is then named only as pendingOrgId, when
  // the user still has to choose or the opening failed.
  async function selectOrg(orgId: string | null): Promise<OrgSelection> {
    if (orgId === null) return { ...picker.current(), landing: 'none' };
    if (!picker.org(orgId)) return { ...picker.current(), status: 'unknown-org', landing: 'none' };
    const landing = landingFor(await standing.view(orgId), standing.mru.get(orgId));
    if (landing.action === 'choose') return { ...picker.current(), landing: 'choose', pendingOrgId: orgId };
    // What is left is 'stay': one of its libraries is open already, so the organisation can be
    // activated without opening a folder.
    if (landing.action !== 'open') return { ...(await activate(orgId)), landing: 'stay' };

    const opened = await openRow(landing.row);
    if (!opened.ok) return { ...picker.current(), landing: 'failed', pendingOrgId: orgId, error: opened.error };
    return opened.canceled
      ? { ...picker.current(), landing: 'none' }
      : { ...(await activate(orgId)), landing: 'opened' };
  }

  function orgToAddTo(): AccessInfo['addTo'] {
    const candidates = [picker.activeOrgId(), picker.personalOrgId()].map(picker.org);
    // The active organisation comes before the personal one, and the first that the user manages
    // is taken. If adding to that one is barred the answer is null; the other is not tried.
    const org = candidates.find((candidate): candidate is OrgEntry => candidate !== null && managesOrg(candidate));
    return org && !standing.personalAddBarred(org) ? { orgId: org.orgId, name: orgLabel(org) } : null;
  }

  async function otherLibraries(): Promise<Pick<AccessInfo, 'openable' | 'elsewhere'>> {
    // Fetched once and shared by the views of all organisations. Rows that are 'network' or
    // 'syncing' end up in neither list, and a personal library that is not here is not named in
    // elsewhere.
    const here = await standing.librariesHere();
    const byOrg = picker.current().orgs.map(async (org) => {
      const rows = await orgLibrariesView(org.orgId, here);
      return rows.map((row) => ({ ...row, org, name: row.name || UNTITLED }));
    });
    const rows = (await Promise.all(byOrg)).flat();
    const openable = rows.filter(({ state }) => state === 'here');
    return {
      openable: openable.map(({ org, libraryId, name }) => ({
        orgId: org.orgId,
        orgName: orgLabel(org),
        libraryId,
        name,
        shortId: shortId(libraryId),
      })),
      elsewhere: rows.flatMap(({ state, org, name }) => (state === 'not-here' && !org.personal ? [name] : [])),
    };
  }

  // A missing or empty orgId means the personal organisation. If there is none, selectOrg gets
  // null and answers with landing 'none'.
  guardedHandle('orgs-select', (_, payload) => selectOrg(textOr(fieldsOf(payload).orgId) || picker.personalOrgId()));

  guardedHandle('org-libraries-list', async (_, payload) => {
    const org = picker.org(textOr(fieldsOf(payload).orgId) || picker.activeOrgId());
    if (!org) return { ...failure('unknown-org'), libraries: [] };
    // The folder is taken out of each row here, because the page must not learn where a library
    // lies.
    const libraries = (await standing.view(org.orgId)).map(({ root: _root, ...row }) => row);
    const { id: libraryId, registration } = standing.identity().current();
    const canAdd = managesOrg(org);
    return {
      ok: true,
      orgId: org.orgId,
      canAdd,
      addBlocked: canAdd && standing.personalAddBarred(org) ? ADD_ERRORS.barred : null,
      libraries,
      current: { libraryId, registration, inThisOrg: libraries.some(({ state }) => state === 'active') },
    };
  });

  guardedHandle('org-libraries-open', async (_, payload) => {
    const [org, wanted] = [picker.org(fieldsOf(payload).orgId), textOr(fieldsOf(payload).libraryId).toLowerCase()];
    if (!org || !wanted) return failure('No library given.');
    // Only the rows of the given organisation are searched, so a library of another one is refused
    // even if it is on this computer.
    const row = (await standing.view(org.orgId)).find(({ libraryId }) => libraryId === wanted);
    if (!row) return failure('That library isn’t one of this organization’s.');
    const opened = await openRow(row);
    if (opened.ok && !opened.canceled) await activate(org.orgId);
    return opened;
  });

  guardedHandle('library-access-info', async () => {
    // otherLibraries goes through the organisations that the picker holds and would find nothing
    // in an empty list, so they are fetched first.
    if (picker.current().orgs.length === 0) await picker.list();
    const others = await otherLibraries();
    return { ok: true, email: accountEmail(), folderName: folderNameOf(activeRoot()), ...others, addTo: orgToAddTo() };
  });
}
