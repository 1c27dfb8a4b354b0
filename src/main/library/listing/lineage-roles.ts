// One SOP can lie in the library as several files: conflict copies of a sync client, kept copies, and what somebody
// has copied or put away. This says which of them stands for the SOP. The others are its copies.

import { isKeptCopy, resolveCurrent } from '../current-version.ts';
import type { ReadPackage } from './library-walk.ts';
import { originalsFirst } from './originals.ts';

/** The file that requests for a document id go to, where that is known. */
export type PathOfId = (id: string) => string | null;

export type Member = Pick<ReadPackage, 'abs' | 'folder' | 'stem' | 'facts'>;

const hasGoneOnFrom = ({ facts: later }: Member, { facts: earlier }: Member): boolean =>
  later.manifest_updated_at !== earlier.manifest_updated_at &&
  later.sessions.includes(earlier.manifest_updated_at ?? '');

/**
 * Among files with one id: one that does not call itself a copy, and from which no other was written on, wherever each of
 * them lies. Of several, the original.
 */
export function ownerAmong<M extends Member>(files: readonly M[]): M | undefined {
  if (files.length < 2) return files[0];
  const ordinary = files.filter(({ facts }) => !isKeptCopy(facts));
  const pool = ordinary.length > 0 ? ordinary : files;
  const latest = pool.filter((one) => !pool.some((other) => hasGoneOnFrom(other, one)));
  return originalsFirst(latest.length > 0 ? latest : pool)[0];
}

export function pickMain<M extends Member>(members: M[], pathOfId: PathOfId): M | undefined {
  const { tip } = resolveCurrent(members.map(({ facts }) => facts));
  const files = tip ? members.filter(({ facts }) => facts.id === tip.id) : members;
  return files.find(({ abs }) => abs === pathOfId(tip?.id ?? '')) ?? ownerAmong(files);
}
