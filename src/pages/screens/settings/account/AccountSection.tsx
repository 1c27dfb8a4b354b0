// Who is signed in, and the ways to sign out and to change the password.

import { useState } from 'react';
import type { OrgEntry } from '../../../../shared/requests/organisations.ts';
import { useApp } from '../../../commands/context.ts';
import { useStore } from '../../../state/store.ts';
import { Button } from '../../../ui/Button.tsx';
import { TeamRow } from '../organisation/TeamRow.tsx';
import { Row, SettingsSection } from '../Rows.tsx';
import { ChangePasswordDialog } from './ChangePasswordDialog.tsx';
import { SignOutDialog } from './SignOutDialog.tsx';
import './AccountSection.css';

function Avatar({ name }: { name: string }) {
  // Takes the first character of each word, of which the first two are shown: "red green blue"
  // gives "RG". Splitting an empty name yields one empty word, whose missing first character is
  // dropped, so the question mark appears.
  const initials = name
    .trim()
    .split(/\s+/)
    .flatMap(([first]) => first ?? []);
  return (
    <span className="avatar" aria-hidden>
      {initials.slice(0, 2).join('').toUpperCase() || '?'}
    </span>
  );
}

/**
 * Works without a signed-in user too, showing "You" and a dash and leaving out the team row. An
 * account without a display name goes by the part of its email before the @.
 */
export function AccountSection({ orgs }: { orgs: readonly OrgEntry[] }) {
  const user = useStore(useApp().stores.session, (session) => session.user);
  // One value for both dialogs, so they can't be open together.
  const [dialog, setDialog] = useState<'sign-out' | 'password' | null>(null);
  const close = () => setDialog(null);
  return (
    <SettingsSection title="Account">
      <Row>
        <Avatar name={user?.display_name || user?.email || ''} />
        <div className="grow">
          <p className="account-name cut">{user?.display_name || user?.email.split('@')[0] || 'You'}</p>
          <p className="settings-note cut">{user?.email || '—'}</p>
        </div>
      </Row>
      <Row>
        <Button onClick={() => setDialog('sign-out')}>Sign out</Button>
        <Button onClick={() => setDialog('password')}>Change password</Button>
      </Row>
      {user && <TeamRow orgs={orgs} />}
      {dialog === 'sign-out' && <SignOutDialog onClose={close} />}
      {dialog === 'password' && <ChangePasswordDialog onClose={close} />}
    </SettingsSection>
  );
}
