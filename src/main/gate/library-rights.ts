// Questions about the user's role that handlers ask for themselves. Without an answer, nothing is granted.

import type { CapabilitiesView } from '../../shared/capabilities.ts';
import { isOneOf } from '../../shared/plain.ts';
import { refusal, type WriteRefusal } from '../../shared/write-refusal.ts';

type Capabilities = CapabilitiesView | null | undefined;

const ORG_MEMBER_REASONS = ['library-role', 'member-without-role'];
const FOR_MANAGERS = refusal('manageLibrary', { action: 'manageLibrary' });

/** Whether a diverged save, or a rescued edit, may be put into the library as a visible copy. */
export const mayForkVisible = (caps: Capabilities): boolean => caps?.can.publish === true;

export const mayWriteDerivedCache = (caps: Capabilities): boolean => caps?.can.replaceTip === true;

/** Whether waiting proposals are listed and opened. */
export const mayPropose = (caps: Capabilities): boolean => caps?.can.newVersion === true;

export function checkLibraryMove(caps: Capabilities): WriteRefusal | null {
  if (!caps) return refusal('undecided');
  if (caps.governed && !caps.can.manageLibrary) return FOR_MANAGERS;
  return caps.can.delete ? null : refusal('delete', { action: 'delete' });
}

export function checkLibraryCreateElsewhere(caps: Capabilities): WriteRefusal | null {
  const isPlainMember = caps?.governed && !caps.can.manageLibrary && isOneOf(ORG_MEMBER_REASONS, caps.reason);
  return isPlainMember ? FOR_MANAGERS : null;
}

/** Whether the user adds SOPs to a library in which others may work too. */
export function isSharedLibrary({ can, governed, reason }: CapabilitiesView): boolean {
  return can.createSop && (governed || reason === 'open-library' || reason === 'linked-personal-library');
}
