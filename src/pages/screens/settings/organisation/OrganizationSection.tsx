// Which organisation the user works in, their role there, and leaving it. What goes wrong is told in the Library section.

import { useState } from 'react';
import type { OrgEntry } from '../../../../shared/requests/organisations.ts';
import { changeLibrary } from '../../../commands/change-library.ts';
import { useApp } from '../../../commands/context.ts';
import { Chip } from '../../../ui/Badges.tsx';
import { Button } from '../../../ui/Button.tsx';
import { LibraryPicker } from '../library/LibraryPicker.tsx';
import type { LibraryChoice } from '../library/use-library-choice.ts';
import { Line, Row, SettingNote, SettingsSection } from '../Rows.tsx';

/**
 * Lets the user switch to another organization or leave the one in view. Both go through
 * `choice.step`, so they share the busy flag with the library section and their errors are shown
 * there. Selecting may end with a library still to be chosen; the picked organization is then
 * viewed while the active one stays in force, and a note says so.
 */
const ORG_ROLE_LABELS = Object.freeze({ owner: 'Owner', admin: 'Admin', member: 'Member' });
const NOT_OPENED = 'Couldn’t open that library.';
const NOT_LEFT = 'Couldn’t leave that organization.';

function LeaveRow({ choice, org }: { choice: LibraryChoice; org: OrgEntry }) {
  const app = useApp();
  const [isConfirming, setConfirming] = useState(false);

  // The open library may turn read-only, so what is being edited in it is saved first.
  const leave = () =>
    choice.step(NOT_LEFT, async () => {
      // The confirmation is folded up again however the request ends, so another attempt starts
      // with the first button.
      const reply = await changeLibrary(app, () => app.bridge.orgLeave(org.orgId)).finally(() => setConfirming(false));
      // An empty reply passes through as the step's result and shows no message; only an actual
      // failed reply becomes an error.
      if (!reply?.ok) return reply && { kind: 'err', text: reply.error || NOT_LEFT };
      // The reply doubles as the new snapshot. Clearing the picked id as well makes the view fall
      // back to the active organization that the snapshot names.
      choice.setSnapshot(reply);
      choice.setPickedOrgId(null);
      return null;
    });

  return (
    <Row>
      <Button disabled={choice.busy} onClick={() => setConfirming(!isConfirming)}>
        {isConfirming ? 'Cancel' : 'Leave organization'}
      </Button>
      {isConfirming && (
        <Button kind="destroy" className="settings-named" disabled={choice.busy} onClick={leave}>
          <span className="cut">Leave {org.name}</span>
        </Button>
      )}
    </Row>
  );
}

export function OrganizationSection({ choice }: { choice: LibraryChoice }) {
  const app = useApp();
  const { orgs, activeOrg, viewedOrg: org } = choice;
  if (!org || !activeOrg) return null;

  const select = (orgId: string) =>
    choice.step(NOT_OPENED, async () => {
      // Goes through `changeLibrary` because selecting an organization can also change the open
      // library. An empty reply leaves the snapshot and the picked organization untouched.
      const reply = await changeLibrary(app, () => app.bridge.orgsSelect(orgId));
      if (!reply) return null;
      // With either landing the organization is picked but has no open library yet. For `choose`
      // without a `pendingOrgId`, the id just clicked is kept as picked; with any other landing
      // the pick is cleared.
      const isPending = reply.landing === 'choose' || reply.landing === 'failed';
      choice.setSnapshot(reply);
      choice.setPickedOrgId(isPending ? (reply.pendingOrgId ?? orgId) : null);
      // The snapshot is taken over even when the landing failed, so the organization stays in view
      // and a library can be chosen by hand below the error.
      return reply.landing === 'failed' ? { kind: 'err', text: reply.error || NOT_OPENED } : null;
    });

  // Both phrases are for the note that shows while the viewed organization isn't the active one.
  // Comparing the two objects directly works because both are taken from the same `orgs` array.
  const wanted = org.personal ? 'one of your personal libraries' : `a ${org.name} library`;
  const current = activeOrg.personal ? 'your personal library' : activeOrg.name;
  return (
    <SettingsSection title="Organization">
      <Row stacked>
        <Line>
          <LibraryPicker
            ariaLabel="Organization"
            items={orgs.map(({ orgId, name, personal }) => ({
              value: orgId,
              name: personal ? 'Your personal organization' : name,
            }))}
            selectedId={org.orgId}
            placeholder="Choose an organization…"
            disabled={choice.busy}
            onPick={select}
          />
          <Chip title={`Your role in ${org.personal ? 'your personal organization' : org.name}`}>
            {ORG_ROLE_LABELS[org.role]}
          </Chip>
        </Line>
        {org !== activeOrg && (
          <SettingNote>{`Choose ${wanted} below to switch. Until you do, you’re still working in ${current}.`}</SettingNote>
        )}
      </Row>
      {!org.personal && org.role !== 'owner' && <LeaveRow key={org.orgId} choice={choice} org={org} />}
    </SettingsSection>
  );
}
