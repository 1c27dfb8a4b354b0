// Which library is open, the ways to another one, and where it lives on this computer.

import { useState } from 'react';
import type { OrgEntry, OrgLibraries } from '../../../../shared/requests/organisations.ts';
import { changeLibrary } from '../../../commands/change-library.ts';
import { useApp } from '../../../commands/context.ts';
import { useReply } from '../../../commands/use-reply.ts';
import {
  folderNameOf,
  LIBRARY_ROLE_LABELS,
  libraryPickerEntries,
  PICK,
} from '../../../rules/settings/library-entries.ts';
import { useStore } from '../../../state/store.ts';
import { Chip } from '../../../ui/Badges.tsx';
import { Button } from '../../../ui/Button.tsx';
import { ErrorLine } from '../../../ui/ErrorLine.tsx';
import { NewLibraryDialog } from '../../library/NewLibraryDialog.tsx';
import { Line, OutcomeLine, Row, SettingNote, type SettingOutcome, SettingsSection } from '../Rows.tsx';
import { LibraryPicker } from './LibraryPicker.tsx';
import { LocationRow } from './LocationRow.tsx';
import { RemoveLibraryDialog } from './RemoveLibraryDialog.tsx';
import type { LibraryChoice } from './use-library-choice.ts';

/**
 * Lists the libraries of the viewed organization and turns a pick into opening, adding, creating
 * or removing one. Opening and adding run through `choice.step`, which holds the busy flag and the
 * message shared with the Organization section, so an error from there appears here too. Creating
 * and removing start in a dialog, and their results come back through callbacks. The library list
 * is kept by `useLibraries` and asked for again when its dependencies change or `reload` is
 * called.
 */
const NOT_OPENED = 'Couldn’t open that library.';
const NOT_ADDED = 'Couldn’t add the library.';
const NOT_LISTED = 'Couldn’t list this organization’s libraries.';
const READ_ONLY = 'The folder open now isn’t one of this account’s libraries, so it’s read-only.';

/**
 * Keyed by the source that was asked for, except `linked`, which is chosen by the status in the
 * reply.
 */
const ADDED = {
  linked: 'Added to your libraries. It’s shared with you, so you can work in it under your own plan.',
  folder: 'Library added. You’re working in it now.',
  current: 'This folder is now a library in this organization.',
};

/** Listed again after every change of library, and whenever the rights in the open one change. */
function useLibraries(orgId: string) {
  const { bridge, stores } = useApp();
  const changes = useStore(stores.overlays, ({ libraryChanges }) => libraryChanges);
  const capabilities = useStore(stores.library, (library) => library.capabilities);
  // Serves only as a dependency of the request below: raising it makes the same question be asked
  // again.
  const [tries, setTries] = useState(0);
  const { reply } = useReply(orgId, () => bridge.orgLibrariesList(orgId), [changes, capabilities, tries]);
  return { reply, reload: () => setTries(tries + 1) };
}

/**
 * Ties the requests for one organization to the shared `choice.step`. The function given to it
 * answers with an outcome to show, or null to show nothing.
 */
function useLibrarySteps(choice: LibraryChoice, orgId: string) {
  const app = useApp();

  // Runs once a library has been opened, added or created. The picked organization is let go, so
  // the view falls back to the active one, and the organizations are loaded before the success
  // text is returned, so the text appears after that load.
  async function arrived(text?: string): Promise<SettingOutcome | null> {
    choice.setPickedOrgId(null);
    await choice.reloadOrgs();
    return text ? { kind: 'ok', text } : null;
  }

  return {
    open: (libraryId: string) =>
      choice.step(NOT_OPENED, async () => {
        // An empty or canceled reply ends the step silently, with the picked organization left as
        // it was. Only a reply with `ok` false gives an error, using its own text when it has one.
        const reply = await changeLibrary(app, () => app.bridge.orgLibrariesOpen(orgId, libraryId));
        if (reply && !reply.ok) return { kind: 'err', text: reply.error || NOT_OPENED };
        return reply && !reply.canceled ? arrived() : null;
      }),
    add: (source: 'current' | 'folder') =>
      choice.step(NOT_ADDED, async () => {
        const reply = await changeLibrary(app, () => app.bridge.orgLibrariesAdd(orgId, source));
        if (reply && !reply.ok) return { kind: 'err', text: reply.error || NOT_ADDED };
        // A `linked` status wins over the source: a folder added with that status shows the
        // `linked` text, not the one for `folder`.
        return reply && !reply.canceled ? arrived(ADDED[reply.status === 'linked' ? 'linked' : source]) : null;
      }),
    // The dialog has already created the library by now, so only the follow-up of `arrived`
    // remains.
    created: () => choice.step(NOT_LISTED, () => arrived('Library created. You’re working in it now.')),
  };
}

/**
 * The notes are independent of one another, so several can show together. The one about libraries
 * not being on this computer needs a list that isn't empty, because `every` is also true for an
 * empty one.
 */
function LibraryNotes({ listed, org, root }: { listed: OrgLibraries; org: OrgEntry; root: string | undefined }) {
  const email = useStore(useApp().stores.session, ({ user }) => user?.email);
  const { libraries, canAdd, current } = listed;
  // A missing email or root leaves a falsy part that is filtered out before joining, so no
  // separator is left dangling.
  const whoAndWhere = [email && `Signed in as ${email}`, root && `Open folder: ${folderNameOf(root)}`];
  return (
    <>
      <SettingNote>{whoAndWhere.filter(Boolean).join(' · ')}</SettingNote>
      {libraries.some(({ state, linked }) => state === 'active' && linked) && (
        <SettingNote>
          Shared with you. You can work in it under your own plan; the person who created it keeps it. To remove your
          link, open another library, then choose “Remove library…”.
        </SettingNote>
      )}
      {libraries.length === 0 && !canAdd && (
        <SettingNote>
          No libraries you can open yet. Ask an owner or admin of {org.name || 'this organization'} to add one.
        </SettingNote>
      )}
      {libraries.length > 0 && libraries.every(({ state }) => state === 'not-here') && (
        <SettingNote>
          None of these is on this computer yet. If you can reach the folder from here, open it with the button beside
          Library Location.
        </SettingNote>
      )}
      {current.registration === 'unregistered' && (
        <SettingNote>{canAdd ? `${READ_ONLY} If it’s yours, add it from the list.` : READ_ONLY}</SettingNote>
      )}
    </>
  );
}

function PickerRow({ choice, org }: { choice: LibraryChoice; org: OrgEntry }) {
  const { reply: listed, reload } = useLibraries(org.orgId);
  const steps = useLibrarySteps(choice, org.orgId);
  const [dialog, setDialog] = useState<'new' | 'remove' | null>(null);
  const close = () => setDialog(null);
  // Builds a handler that closes the dialog first and then starts the next step, so the step's
  // progress and message appear in the row and not behind a dialog.
  const closeAnd = (next: () => unknown) => () => {
    close();
    next();
  };

  // The `PICK` values share the value space with library ids, so they are compared first and
  // whatever is left is opened as a library. The old message is cleared here because the two
  // dialog choices don't pass through `choice.step`.
  function pick(value: string) {
    choice.setMessage(null);
    if (value === PICK.addCurrent) void steps.add('current');
    else if (value === PICK.addNew) setDialog('new');
    else if (value === PICK.remove) setDialog('remove');
    else void steps.open(value);
  }

  // Removal runs inside its dialog and not through `choice.step`, so the message is set directly
  // and the list is asked for again explicitly.
  function removed(text: string) {
    close();
    choice.setMessage({ kind: 'ok', text });
    reload();
  }

  // Undefined means that no answer has come yet. A null or failed reply goes to the branch below,
  // which offers another try.
  if (listed === undefined)
    return (
      <Row>
        <SettingNote>Loading…</SettingNote>
      </Row>
    );
  if (!listed?.ok) {
    return (
      <Row>
        <div className="grow">
          <ErrorLine error={NOT_LISTED} />
        </div>
        <Button size="small" onClick={reload}>
          Try again
        </Button>
      </Row>
    );
  }
  // The active library supplies both the selection and the role chip. With none active the picker
  // shows a placeholder, whose wording depends on whether the list is empty.
  const active = listed.libraries.find(({ state }) => state === 'active');
  return (
    <Row stacked>
      <Line>
        <LibraryPicker
          ariaLabel="Library"
          items={libraryPickerEntries(listed, org.personal)}
          selectedId={active?.libraryId}
          placeholder={listed.libraries.length === 0 ? 'No libraries yet' : 'Choose a library…'}
          disabled={choice.busy}
          onPick={pick}
        />
        {active && <Chip title="Your role in this library">{LIBRARY_ROLE_LABELS[active.role]}</Chip>}
      </Line>
      <LibraryNotes listed={listed} org={org} root={choice.location?.activeRoot} />
      <OutcomeLine outcome={choice.message} />
      {dialog === 'new' && (
        <NewLibraryDialog
          orgId={org.orgId}
          onClose={close}
          onCreated={closeAnd(steps.created)}
          onUseExisting={closeAnd(() => steps.add('folder'))}
        />
      )}
      {dialog === 'remove' && (
        <RemoveLibraryDialog
          libraries={listed.libraries}
          org={org}
          personalOrgId={choice.orgs.find(({ personal }) => personal)?.orgId}
          onClose={close}
          onDone={removed}
        />
      )}
    </Row>
  );
}

export function LibrarySection({ choice }: { choice: LibraryChoice }) {
  // The organization's id is the key of `PickerRow`, so viewing another one starts it afresh and a
  // dialog opened for the previous one can't stay open. Without an organization only the location
  // row is shown.
  const org = choice.viewedOrg;
  return (
    <SettingsSection title="Library">
      {org && <PickerRow key={org.orgId} choice={choice} org={org} />}
      <LocationRow location={choice.location} />
    </SettingsSection>
  );
}
