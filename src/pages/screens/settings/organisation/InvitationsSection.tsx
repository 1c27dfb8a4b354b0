// The organisations that have invited this account. Without an invitation, or a word about the last one, it is absent.

import { useState } from 'react';
import type { Invite } from '../../../../shared/requests/organisations.ts';
import { refreshAuth } from '../../../commands/account.ts';
import { useApp } from '../../../commands/context.ts';
import { useReply } from '../../../commands/use-reply.ts';
import {
  type InviteOutcome,
  inviteDescription,
  inviteExpiryText,
  inviteOutcome,
} from '../../../rules/settings/invitations.ts';
import { useStore } from '../../../state/store.ts';
import { Button } from '../../../ui/Button.tsx';
import { ErrorLine } from '../../../ui/ErrorLine.tsx';
import { Line, OutcomeLine, Row, SettingNote, SettingsSection } from '../Rows.tsx';

/**
 * Lists the invitations for the signed-in account and lets the user accept or decline them. A card
 * sends its own answer and keeps its own progress; when the outcome is final it reports to the
 * section, which hides the card and shows the outcome above the rest. If the account is now a
 * member, the section also tells its parent and refreshes the sign-in state.
 */
interface CardProps {
  invite: Invite;
  onDone(outcome: InviteOutcome, isMember: boolean): void;
}

function InvitationCard({ invite, onDone }: CardProps) {
  const { bridge, clock } = useApp();
  // Declining takes two clicks, by way of `confirming`, while joining goes straight to
  // `answering`.
  const [step, setStep] = useState<'idle' | 'confirming' | 'answering'>('idle');
  const [note, setNote] = useState<string | null>(null);
  const isAnswering = step === 'answering';

  async function answer(how: 'inviteAccept' | 'inviteDecline') {
    setStep('answering');
    // A failed request and an empty reply both count as `offline`, so `inviteOutcome` has a status
    // to work with in either case.
    const status = (await bridge[how](invite.id).catch(() => null))?.status ?? 'offline';
    const outcome = inviteOutcome(status, invite.orgName);
    // A final outcome leaves the card in `answering`, since the section takes it off the list.
    // Otherwise the text stays on the card, and going back to `idle` lets the user try again.
    // `already-member` counts as joined just as `accepted` does.
    if (outcome.done) return onDone(outcome, status === 'accepted' || status === 'already-member');
    setNote(outcome.text);
    setStep('idle');
  }

  return (
    <Row stacked>
      <b className="cut">{invite.orgName}</b>
      <SettingNote>
        {inviteDescription(invite)}
        <br />
        <span className="faint">{inviteExpiryText(invite, clock.now() / 1000)}</span>
      </SettingNote>
      <ErrorLine error={note} />
      <Line>
        {step === 'confirming' ? (
          <>
            <Button onClick={() => setStep('idle')}>Keep it</Button>
            <Button kind="destroy" onClick={() => answer('inviteDecline')}>
              Decline invitation
            </Button>
          </>
        ) : (
          <>
            <Button disabled={isAnswering} onClick={() => setStep('confirming')}>
              Decline
            </Button>
            <Button
              kind="ink"
              className="settings-named"
              busy={isAnswering && 'Joining…'}
              onClick={() => answer('inviteAccept')}
            >
              <span className="cut">Join {invite.orgName}</span>
            </Button>
          </>
        )}
      </Line>
    </Row>
  );
}

export function InvitationsSection({ onJoined }: { onJoined(): void }) {
  const app = useApp();
  const email = useStore(app.stores.session, ({ user }) => user?.email);
  // Asked again when the signed-in email changes, but not after an answer.
  const { reply } = useReply('invitations', app.bridge.invitesMine, [email]);
  // Ids that have been dealt with are remembered here, because the loaded reply goes on containing
  // them. Without this an accepted invitation would stay on screen.
  const [answered, setAnswered] = useState<string[]>([]);
  const [flash, setFlash] = useState<InviteOutcome | null>(null);
  const invites = reply?.status === 'ok' ? reply.invites.filter(({ id }) => !answered.includes(id)) : [];

  // The card is hidden and the outcome shown for a declined invitation too; only membership leads
  // on to the parent and the refresh.
  function done({ id }: Invite, outcome: InviteOutcome, isMember: boolean) {
    setAnswered((held) => [...held, id]);
    setFlash(outcome);
    if (!isMember) return;
    onJoined();
    void refreshAuth(app);
  }

  // The flash keeps the section in place after the last card has gone, so its message can still be
  // read.
  if (invites.length === 0 && !flash) return null;
  return (
    <SettingsSection title="Invitations">
      {flash && (
        <Row>
          <OutcomeLine outcome={flash} />
        </Row>
      )}
      {invites.map((invite) => (
        <InvitationCard key={invite.id} invite={invite} onDone={(...how) => done(invite, ...how)} />
      ))}
    </SettingsSection>
  );
}
