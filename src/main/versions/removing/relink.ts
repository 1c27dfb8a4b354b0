// Gives versions another parent, and takes that back when the change that needed it cannot be finished.

import { noted, tidying } from '../../kit/plan-trace.ts';
import type { LineageNode } from '../lineage/nodes.ts';
import { type Refusal, refuse, type Store, sentenceOf, stampVersion } from '../store.ts';

export const notRelinked = (id: string, error: unknown): Refusal =>
  refuse('relink', `Could not re-link version ${id}: ${sentenceOf(error)}`);

export function createRelinker(store: Store) {
  const done: LineageNode[] = [];
  const pointAt = (child: LineageNode, parent_version_id: string | null) =>
    stampVersion(store, child.path, child.id, () => ({ parent_version_id }));

  /** Null when all of them have it. */
  async function relink(children: readonly LineageNode[], parentId: string | null): Promise<Refusal | null> {
    for (const child of children) {
      try {
        await noted('relink', () => pointAt(child, parentId), child.id);
        done.unshift(child);
      } catch (error) {
        return notRelinked(child.id, error);
      }
    }
    return null;
  }

  /** Answers the ids of those that could not be pointed back. */
  async function undo(): Promise<string[]> {
    const stuck: string[] = [];
    for (const child of done)
      await tidying('undo', () => pointAt(child, child.parent_version_id), child.id).catch(() => stuck.push(child.id));
    return stuck;
  }

  return { relink, undo };
}
