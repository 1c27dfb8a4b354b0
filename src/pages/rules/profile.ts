// Whose name and department new content carries: the organisation's word where it is binding, else the user's own.

import { textOr } from '../../shared/plain.ts';
import type { ManagedField, ManagedSettingsView, Profile } from '../../shared/requests/accounts.ts';

const AUTHOR = 'profile.display_name';
const DEPARTMENT = 'profile.department';

function decide(field: ManagedField | undefined, own: string | null | undefined): string {
  const mine = own?.trim() ? own : '';
  const theirs = textOr(field?.value);
  return field?.locked ? theirs || mine : mine || theirs;
}

export function defaultAuthor(managed: ManagedSettingsView | null, user: Profile | null): string {
  return decide(managed?.fields[AUTHOR], user?.display_name) || 'Author';
}

export function defaultDepartment(managed: ManagedSettingsView | null, user: Profile | null): string {
  const field = managed?.fields[DEPARTMENT];
  if (field?.locked && field.blank) return '';
  return decide(field, user?.department) || 'General';
}
