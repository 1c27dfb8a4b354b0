// One SOP can lie in the library as several files: conflict copies of a sync client, kept copies, and what somebody
// has copied or put away. This says which of them stands for the SOP. The others are its copies.

import { deriveStem } from '../../packages/ids.ts';
import { byTipPreference, isKeptCopy, resolveCurrent } from '../current-version.ts';
import type { ReadPackage } from './library-walk.ts';

/** The file that requests for a document id go to, where that is known. */
export type PathOfId = (id: string) => string | null;

export type Member = Pick<ReadPackage, 'abs' | 'stem' | 'facts'>;

const isNamedAfterTitle = ({ stem, facts }: Member) => stem === deriveStem(facts.title);

const hasGoneOnFrom = ({ facts: later }: Member, { facts: earlier }: Member): boolean =>
  later.manifest_updated_at !== earlier.manifest_updated_at &&
  later.sessions.includes(earlier.manifest_updated_at ?? '');

/** Two computers can bring an SOP here at the same moment. Each remembers its own file as the SOP; this they both see. */
const whoPlaced = ({ facts: { placed_by: a } }: Member, { facts: { placed_by: b } }: Member): number =>
  a && b ? a.localeCompare(b) : 0;

const laterSaved = (a: Member, b: Member): number =>
  (b.facts.manifest_updated_at ?? '').localeCompare(a.facts.manifest_updated_at ?? '');

/** What the file was when the library was last read: the SOP itself, not there, or a copy. */
export type RankOf = (member: Member) => 'home' | 'newcomer' | 'copy';

const RANKS = ['home', 'newcomer', 'copy'];

/**
 * Among files with one id: first one that does not call itself a copy, then the one that was written from the other,
 * wherever each of them lies, then the one that was the SOP before, unless it came here twice. Only where none of this is known do the names tell:
 * copies get others than their title's.
 */
export const byStanding = (a: Member, b: Member, rankOf: RankOf = () => 'newcomer'): number =>
  Number(isKeptCopy(a.facts)) - Number(isKeptCopy(b.facts)) ||
  Number(hasGoneOnFrom(b, a)) - Number(hasGoneOnFrom(a, b)) ||
  whoPlaced(a, b) ||
  RANKS.indexOf(rankOf(a)) - RANKS.indexOf(rankOf(b)) ||
  Number(isNamedAfterTitle(b)) - Number(isNamedAfterTitle(a)) ||
  laterSaved(a, b) ||
  a.abs.localeCompare(b.abs);

export function pickMain<M extends Member>(members: M[], pathOfId: PathOfId): M | undefined {
  const ordinary = members.filter(({ facts }) => !isKeptCopy(facts));
  const candidates = ordinary.length > 0 ? ordinary : members;

  const [onlyId, ...otherIds] = new Set(candidates.map(({ facts }) => facts.id));
  const indexed = onlyId && otherIds.length === 0 && candidates.find(({ abs }) => abs === pathOfId(onlyId));
  if (indexed) return indexed;

  const { tip, contenders } = resolveCurrent(candidates.map(({ facts }) => facts));
  if (contenders.length === 1) return candidates.find(({ facts }) => facts === tip);
  return candidates.toSorted((a, b) => byTipPreference(a.facts, b.facts) || byStanding(a, b))[0];
}
