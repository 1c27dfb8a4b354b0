// The name and department that new SOPs are signed with. Each field is saved by itself when it is left,
// so neither a save nor its answer can touch the other.

import { useEffect, useState } from 'react';
import { textOr } from '../../../../shared/plain.ts';
import { failure } from '../../../../shared/reply.ts';
import type { Profile } from '../../../../shared/requests/accounts.ts';
import { refreshAuth } from '../../../commands/account.ts';
import { useApp } from '../../../commands/context.ts';
import { useStore } from '../../../state/store.ts';
import { Field } from '../../../ui/Field.tsx';
import { OutcomeLine, Row, SettingNote, type SettingOutcome, SettingsSection, useLock } from '../Rows.tsx';

const FIELD_MAX = 80;
const SAVED_SHOWN_MS = 4000;
const NOT_SAVED = 'Could not save profile';

/**
 * 'saving' is a plain string beside the outcome objects, so it must be ruled out before kind is
 * read.
 */
type Status = SettingOutcome | 'saving' | null;

/**
 * A draft lies over the stored value: null means untouched, and then the account's value shows. A
 * locked field shows the managed value instead of either.
 */
function ProfileRow(props: {
  field: keyof Profile;
  label: string;
  placeholder: string;
  onStatus(status: Status): void;
}) {
  const { field, label, placeholder, onStatus } = props;
  const app = useApp();
  const { session, overlays } = app.stores;
  const stored = useStore(session, ({ user }) => user?.[field] ?? '');
  const lock = useLock(`profile.${field}`);
  const [typed, setTyped] = useState<string | null>(null);

  // Runs when the field loses focus. Enter only blurs the field, so both ways lead here once.
  async function save() {
    if (typed === null || lock.locked) return;
    // Spaces around the text don't count as a change: with "Kim" stored, " Kim " sends nothing and
    // the field returns to "Kim".
    if (typed.trim() === stored) return setTyped(null);
    // A blank field is sent as null, not as an empty string.
    const value = typed.trim() || null;
    onStatus('saving');
    // Each request carries one field: the department goes second, with undefined in the name's
    // place.
    const request =
      field === 'department' ? app.bridge.authUpdateProfile(undefined, value) : app.bridge.authUpdateProfile(value);
    // A rejected request is turned into a failed reply, so both kinds of failure are handled
    // together below. The draft is kept in either case.
    const reply = await request.catch(() => failure(NOT_SAVED));
    onStatus(reply.ok ? { kind: 'ok', text: 'Saved' } : { kind: 'err', text: reply.error || NOT_SAVED });
    if (!reply.ok) {
      // Escape saves the name too, and then nobody sees the line.
      if (overlays.get().overlay !== 'settings') app.toast(reply.error || NOT_SAVED);
      return;
    }
    // The session must be refreshed before the comparison below, which would otherwise still see
    // the old value and keep the draft.
    await refreshAuth(app);
    // The account's word takes over once it has arrived, unless the user has typed on.
    if (session.get().user?.[field] === reply[field]) setTyped((now) => (now === typed ? null : now));
  }

  return (
    <Row label={label} lock={lock}>
      <Field
        label={label}
        hideLabel
        maxLength={FIELD_MAX}
        placeholder={placeholder}
        value={lock.locked ? textOr(lock.value) : (typed ?? stored)}
        disabled={lock.locked}
        onChange={setTyped}
        onBlur={save}
        onKeyDown={({ key, currentTarget }) => key === 'Enter' && currentTarget.blur()}
      />
    </Row>
  );
}

/**
 * Both rows report into one status, so the latest report replaces the one before, whichever row it
 * came from.
 */
export function ProfileSection() {
  const { clock } = useApp();
  const [status, setStatus] = useState<Status>(null);
  useEffect(() => {
    // Only a success is timed; an error stays until another report. A new status ends the effect,
    // whose cleanup is what clock.after returned.
    if (status !== 'saving' && status?.kind === 'ok') return clock.after(SAVED_SHOWN_MS, () => setStatus(null));
  }, [clock, status]);

  return (
    <SettingsSection title="Profile">
      <ProfileRow field="display_name" label="Display name" placeholder="Your name" onStatus={setStatus} />
      <ProfileRow field="department" label="Department" placeholder="Optional" onStatus={setStatus} />
      {status && (
        <Row>{status === 'saving' ? <SettingNote>Saving…</SettingNote> : <OutcomeLine outcome={status} />}</Row>
      )}
    </SettingsSection>
  );
}
