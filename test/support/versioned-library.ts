// A library on real folders in which SOPs get versions as a person makes them, and a look at what it then holds.

import { readdirSync } from 'node:fs';
import path from 'node:path';
import { expect } from 'vitest';
import { allDocs } from '../../src/shared/listing.ts';
import type { EditPayload } from '../../src/shared/sop-view.ts';
import { type Room, startRoom, stepsSaying } from './documents-room.ts';
import { hastyClock } from './fake-clock.ts';
import { readSop, type SopDraft, writeSop } from './sop-package.ts';
import { tempFolder } from './temp-folder.ts';

/** The answer of a request that must succeed. */
export function done<Answer extends { ok: boolean; error?: string }>(answer: Answer): Extract<Answer, { ok: true }> {
  if (!answer.ok) throw new Error(`refused: ${answer.error}`);
  return answer as Extract<Answer, { ok: true }>;
}

/** Every reading of this clock is a second later, so that no two versions are made in one instant. */
export function runningClock(from = Date.parse('2026-03-01T12:00:00.000Z')) {
  let now = from;
  return { ...hastyClock(), now: () => (now += 1000) };
}

/** The commands of the pages, each of which must succeed. */
export function commandsIn(room: Room) {
  const { ask } = room;
  const commit = async (token: string, version_kind = 'incremental', origin = 'existing') =>
    done(await ask('document-commit-version', { token, version_kind, origin, author: 'Ann' })).id;
  const edit = async (token: string, change: Partial<EditPayload>) =>
    done(await room.save(await room.open(token), change));
  const history = async (token: string) => done(await ask('lineage-history', token));

  /** One more finished version for each text. Answers their ids. */
  async function grow(from: string, ...texts: string[]): Promise<string[]> {
    const ids: string[] = [];
    for (const text of texts) {
      const token = await commit(ids.at(-1) ?? from);
      await edit(token, { steps: stepsSaying(text) });
      done(await ask('document-finalize-version', { token, aiChangelog: false }));
      ids.push(token);
    }
    return ids;
  }

  /** "1.1 text" for each version, oldest first. Each must open, and each must follow the one before. */
  async function chain(token: string): Promise<string[]> {
    const { versions } = await history(token);
    expect(versions.map((row) => row.parent_version_id)).toEqual([null, ...versions.slice(0, -1).map(({ id }) => id)]);
    const views = await Promise.all(versions.map(({ id }) => ask('document-load-version', { token, versionId: id })));
    return views.map((view, at) => `${versions[at]?.version} ${done(view).steps.map((step) => step.instruction)}`);
  }

  const rows = async () => allDocs((await room.library.getLibrary()).tree);
  const note = async (token: string, versionId: string, version: string, change: string) =>
    done(await ask('document-update-changelog', { token, versionId, version, change }));

  /** The chain of every listed SOP, in an order that does not depend on their ids. */
  const chains = async () => (await Promise.all((await rows()).map(({ id }) => chain(id)))).sort();

  return { commit, edit, history, grow, chain, chains, rows, note };
}

export async function versionedLibrary(home = tempFolder(), clock = runningClock()) {
  const room = await startRoom({ home, clock });
  /** Puts a first version into the library, with the one step given. */
  async function add(name: string, text: string, draft: SopDraft = {}): Promise<string> {
    const created_at = new Date(clock.now()).toISOString();
    const { id } = await writeSop(path.join(room.root, `${name}.ostrel`), { steps: [text], created_at, ...draft });
    await room.library.index.refresh();
    return id;
  }
  return {
    home,
    clock,
    room,
    ask: room.ask,
    add,
    ...commandsIn(room),
    visible: (name: string) => path.join(room.root, `${name}.ostrel`),
    slot: (lineageId: string, id: string) =>
      path.join(room.root, '.ostrel_library', 'versions', lineageId, `${id}.ostrel`),
    restart: () => versionedLibrary(home, clock),
  };
}

export type VersionedLibrary = Awaited<ReturnType<typeof versionedLibrary>>;

/** The step texts of all packages below the folders, visible or not. */
export async function textsBelow(...folders: string[]): Promise<string[]> {
  const packages = folders.flatMap((folder) =>
    readdirSync(folder, { recursive: true, encoding: 'utf8' }).flatMap((name) =>
      name.endsWith('.ostrel') ? path.join(folder, name) : [],
    ),
  );
  const read = await Promise.all(packages.map(readSop));
  return read.flatMap(({ manifest }) => manifest.steps.map((step) => step.instruction ?? '')).sort();
}

/** What all versions say that somebody can open from the library, each once. */
export async function textsShown({ ask, rows, history }: VersionedLibrary): Promise<unknown[]> {
  const shown = new Set<unknown>();
  for (const { id: token } of await rows()) {
    for (const { id: versionId, missing } of (await history(token)).versions) {
      const view = missing ? null : done(await ask('document-load-version', { token, versionId }));
      for (const step of view?.steps ?? []) shown.add(step.instruction);
    }
  }
  return [...shown].sort();
}
