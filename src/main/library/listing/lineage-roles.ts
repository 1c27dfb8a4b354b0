// One SOP can lie in the library as several files: conflict copies of a sync client, kept copies, an older
// version that was never archived. This says which of them stands for the SOP, and what the others are.

import { deriveStem } from '../../packages/ids.ts';
import { byTipPreference, isKeptCopy, resolveCurrent } from '../current-version.ts';
import type { ReadPackage } from './library-walk.ts';

/** "older": a newer version was made from it exactly as it still is, so hiding it hides nothing. */
export type Role = 'main' | 'older' | 'copy';

/** The file that requests for a document id go to, where that is known. */
export type PathOfId = (id: string) => string | null;

export type Member = Pick<ReadPackage, 'abs' | 'stem' | 'facts'>;

const isNamedAfterTitle = ({ stem, facts }: Member) => stem === deriveStem(facts.title);

const hasGoneOnFrom = ({ facts: later }: Member, { facts: earlier }: Member): boolean =>
  later.manifest_updated_at !== earlier.manifest_updated_at &&
  later.sessions.includes(earlier.manifest_updated_at ?? '');

const laterSaved = (a: Member, b: Member): number =>
  (b.facts.manifest_updated_at ?? '').localeCompare(a.facts.manifest_updated_at ?? '');

/**
 * Among files with one id: first the one that was written from the other, wherever each of them lies. Else the one that
 * bears its title's name, for copies get other names, and saving a copy does not make it the SOP.
 */
export const byStanding = (a: Member, b: Member): number =>
  Number(hasGoneOnFrom(b, a)) - Number(hasGoneOnFrom(a, b)) ||
  Number(isNamedAfterTitle(b)) - Number(isNamedAfterTitle(a)) ||
  laterSaved(a, b) ||
  a.abs.localeCompare(b.abs);

function pickMain<M extends Member>(members: M[], pathOfId: PathOfId): M | undefined {
  const ordinary = members.filter(({ facts }) => !isKeptCopy(facts));
  const candidates = ordinary.length > 0 ? ordinary : members;

  const [onlyId, ...otherIds] = new Set(candidates.map(({ facts }) => facts.id));
  const indexed = onlyId && otherIds.length === 0 && candidates.find(({ abs }) => abs === pathOfId(onlyId));
  if (indexed) return indexed;

  const { tip, contenders } = resolveCurrent(candidates.map(({ facts }) => facts));
  if (contenders.length === 1) return candidates.find(({ facts }) => facts === tip);
  return candidates.toSorted((a, b) => byTipPreference(a.facts, b.facts) || byStanding(a, b))[0];
}

function wasMadeFrom({ facts: child }: Member, { facts: parent }: Member): boolean {
  return (
    child !== parent &&
    parent.id !== null &&
    parent.manifest_rev !== null &&
    parent.manifest_updated_at !== null &&
    child.parent_version_id === parent.id &&
    child.parent_manifest_rev === parent.manifest_rev &&
    child.parent_opened_updated_at === parent.manifest_updated_at
  );
}

export function classifyLineage<M extends Member>(members: M[], pathOfId: PathOfId) {
  const main = pickMain(members, pathOfId);
  function roleOf(member: M): Role {
    if (member === main) return 'main';
    const superseded = member.facts.id !== main?.facts.id && members.some((other) => wasMadeFrom(other, member));
    return superseded ? 'older' : 'copy';
  }
  return { main, roleOf };
}
