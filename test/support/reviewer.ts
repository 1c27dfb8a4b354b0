// A computer whose new SOPs wait in Review, and the things that its user does there.

import { globSync } from 'node:fs';
import path from 'node:path';
import type { GovernedPosition } from '../../src/shared/capabilities.ts';
import type { StoredManifest } from '../../src/shared/manifest.ts';
import { startRoom, stepsSaying } from './documents-room.ts';
import { readSop } from './sop-package.ts';

/**
 * Adds to a room the steps by which documents are held, proposed, approved, discarded and
 * published. The helpers that hold or propose change the room's role or policy for the length of
 * their work and then put it back. They return ids as the requests gave them, for a test to pass
 * on to the next step. `textsUnder` looks at the result on disk instead, apart from any room.
 */
export type Reviewer = Awaited<ReturnType<typeof startReviewer>>;

/** The reply of a request that must succeed. */
export function granted<Answer extends { ok: boolean }>(reply: Answer): Answer & { ok: true } {
  if (reply.ok) return { ...reply, ok: true };
  throw new Error(`refused: ${JSON.stringify(reply)}`);
}

export async function startReviewer(options: Parameters<typeof startRoom>[0]) {
  // `holdsNew` stands before the spread, so the caller's options can override it.
  const room = await startRoom({ holdsNew: true, ...options });
  const list = async () => granted(await room.ask('arrivals-list'));
  const rewrite = async (id: string, text: string) => room.save(await room.open(id), { steps: stepsSaying(text) });

  // `room.set` is shared by the whole room, so calls must not overlap: a second one would take the
  // changed values for the old ones and restore those. The reset is in `finally`, so a refused
  // request does not leave the role or policy changed.
  async function as<T>(change: { role?: GovernedPosition; policy?: 'two-lane' }, work: () => Promise<T>): Promise<T> {
    const { role, policy } = room.set;
    Object.assign(room.set, change);
    return work().finally(() => Object.assign(room.set, { role, policy }));
  }
  async function commit(token: string): Promise<string> {
    return granted(
      await room.ask('document-commit-version', {
        token,
        version_kind: 'incremental',
        origin: 'existing',
        author: 'Bo',
      }),
    ).id;
  }

  return {
    ...room,
    list,
    rewrite,
    cardIds: async () => (await list()).items.map(({ id }) => id),
    /** A new SOP with one step, which says its title. */
    write: async (title: string, folderRel?: string, more: StoredManifest = {}) =>
      (
        await room.documents.writeNew({ ...more, title, steps: [{ id: 'step-1', instruction: title }] }, undefined, {
          folderRel,
        })
      ).id,
    holdEdit: (id: string, text: string) =>
      as({ policy: 'two-lane' }, async () => `${granted(await rewrite(id, text)).id}`),
    holdVersion: (id: string) => as({ policy: 'two-lane' }, () => commit(id)),
    propose: (id: string) => as({ role: 'contributor' }, () => commit(id)),
    fileOf: async (id: string) => `${await room.documents.resolveEditable(id)}`,

    /** As from its card, just listed. */
    async approve(id: string) {
      // An id that is not in the list gives undefined, and the request is then sent without an
      // expected time.
      const seen = (await list()).items.find((item) => item.id === id)?.updatedAt;
      return room.ask('arrivals-admit', { id, expectUpdatedAt: seen ?? undefined });
    },
    discard: (id: string) => room.ask('arrivals-discard', { id }),
    publish: async (token: string) =>
      room.ask('document-publish-version', { token, expectUpdatedAt: (await room.open(token)).updated_at }),
  };
}

/** The instructions of every package that the pattern finds under the folder. */
export async function textsUnder(folder: string, pattern: string): Promise<string[]> {
  // The texts are sorted at the end, so the result does not depend on the order in which files are
  // found. The sort is by characters: `step 10` comes before `step 2`.
  const sops = await Promise.all(globSync(pattern, { cwd: folder }).map((name) => readSop(path.join(folder, name))));
  return sops.flatMap(({ manifest }) => manifest.steps.map((step) => `${step.instruction}`)).sort();
}

export const HELD = '.ostrel_library/arrivals/*/*.ostrel';
