// Whoever was invited before they signed up finds their first folder read-only. This leads them to their team.

import { useApp } from '../../../commands/context.ts';
import { useReply } from '../../../commands/use-reply.ts';
import { useStore } from '../../../state/store.ts';
import { Button } from '../../../ui/Button.tsx';

export function WaitingInvitations() {
  const { bridge, stores } = useApp();
  // They are answered in the settings, so they are asked for again afterwards.
  const inSettings = useStore(stores.overlays, ({ overlay }) => overlay === 'settings');
  const { reply } = useReply('invitations', () => bridge.invitesMine(), [inSettings]);
  if (reply?.status !== 'ok' || reply.invites.length === 0) return null;
  return (
    <p>
      You’re invited to join {reply.invites.map(({ orgName }) => orgName).join(', ')}.{' '}
      <Button kind="link" size="small" onClick={() => stores.overlays.open('settings')}>
        Answer in Settings
      </Button>
    </p>
  );
}
