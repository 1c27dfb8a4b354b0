// Whose name and department new content carries: the organisation's word where it is binding, else the user's own.

import { textOr } from '../../shared/plain.ts';
import type { ManagedField, ManagedSettingsView, Profile } from '../../shared/requests/accounts.ts';
import type { Assumed } from '../../shared/requests/capture.ts';

const AUTHOR = 'profile.display_name';
const DEPARTMENT = 'profile.department';

function decide(field: ManagedField | undefined, own: string | null | undefined): string {
  const mine = own?.trim() ? own : '';
  const theirs = textOr(field?.value);
  return field?.locked ? theirs || mine : mine || theirs;
}

type Person = Profile & { email?: string };

const authorSet = (managed: ManagedSettingsView | null, user: Person | null) =>
  decide(managed?.fields[AUTHOR], user?.display_name);

/** Empty when the organisation wants none. Null while nobody has set it. */
function departmentSet(managed: ManagedSettingsView | null, user: Person | null): string | null {
  const field = managed?.fields[DEPARTMENT];
  return field?.locked && field.blank ? '' : decide(field, user?.department) || null;
}

/** Who changes something that has an author already. Empty when nobody is known, and then it keeps its author. */
export const signerOf = (managed: ManagedSettingsView | null, user: Person | null): string =>
  authorSet(managed, user) || user?.email?.split('@')[0] || '';

export const defaultAuthor = (managed: ManagedSettingsView | null, user: Person | null): string =>
  signerOf(managed, user) || 'Author';

export const defaultDepartment = (managed: ManagedSettingsView | null, user: Person | null): string =>
  departmentSet(managed, user) ?? 'General';

/** Which of the two nobody has set: a document that becomes an SOP may name its own. */
export function assumedOf(managed: ManagedSettingsView | null, user: Person | null): Assumed | undefined {
  const assumed: Assumed = [];
  if (!authorSet(managed, user)) assumed.push('author');
  if (departmentSet(managed, user) === null) assumed.push('department');
  return assumed.length > 0 ? assumed : undefined;
}
