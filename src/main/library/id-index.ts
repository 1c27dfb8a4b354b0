// Requests name SOPs by id, but files move and get copied. This knows where each id lies. It is rebuilt after
// every change of the library, and told of the program's own changes at once, so the next request finds them.

import { existsSync } from 'node:fs';
import path from 'node:path';
import { errorMessage } from '../../shared/errors.ts';
import { createRefreshGate } from '../kit/index-refresh-gate.ts';
import type { LogLine } from '../kit/log-file.ts';
import { confinedRealFile } from '../kit/path-confine.ts';
import { OSTREL_EXT } from '../storage/library-names.ts';
import { versionsLineageSourceDirs } from '../storage/library-store.ts';
import type { LibraryChange } from '../storage/watcher/burst.ts';
import { buildIndexTables, type Duplicate, type IndexTables, type Sibling } from './index-tables.ts';
import { createLastKnown } from './last-known.ts';
import type { Member } from './listing/lineage-roles.ts';

interface Deps {
  root: () => string;
  readPackages: (root: string) => Promise<Member[]>;
  /** Null for a file that cannot be read now. */
  readPackage: (file: string) => Promise<Member | null>;
  log: LogLine;
}

type Patch = (tables: IndexTables) => void;

interface Walk {
  root: string;
  /** What we changed while it ran, and it may have missed. */
  patches: Patch[];
  /** Something was moved under its feet: it may have seen that in neither place. */
  spoiled: boolean;
}

export function createIdIndex({ root, readPackages, readPackage, log }: Deps) {
  let tables = buildIndexTables([]);
  const lastKnown = createLastKnown();
  let running: { walk: Walk; ended: Promise<void>; next?: Promise<void> } | null = null;
  let loggedDuplicates = '';
  let building: Promise<void> | null = null;

  function adopt(fresh: IndexTables): void {
    tables = fresh;
    lastKnown.learn(fresh);
    const ids = fresh.duplicates.map(({ id }) => id).join(', ');
    if (ids && ids !== loggedDuplicates) {
      log(`[id-index] ${fresh.duplicates.length} duplicate id(s) — deterministic winner chosen: ${ids}`);
    }
    loggedDuplicates = ids;
  }

  async function rebuild(walk: Walk): Promise<void> {
    let found: Member[];
    do {
      walk.spoiled = false;
      walk.patches = [];
      found = await readPackages(walk.root);
    } while (walk.spoiled);
    if (running?.walk !== walk || walk.root !== root()) return;
    const fresh = buildIndexTables(found);
    for (const patch of walk.patches) patch(fresh);
    adopt(fresh);
  }

  /**
   * Ends when a walk that began after this call has been taken over; never throws. However fast changes come,
   * one walk runs and one waits, and each is taken over. Only a new root does not wait its turn.
   */
  function refresh(): Promise<void> {
    if (running?.walk.root === root()) {
      running.next ??= running.ended.then(refresh);
      return running.next;
    }
    const walk: Walk = { root: root(), patches: [], spoiled: false };
    const ended = rebuild(walk)
      .catch((error: unknown) => log(`[id-index] refresh failed: ${errorMessage(error)}`))
      .finally(() => {
        if (running?.walk === walk) running = null;
      });
    running = { walk, ended };
    return ended;
  }

  function change(patch: Patch): void {
    patch(tables);
    running?.walk.patches.push(patch);
  }

  /** Reads a saved file and its siblings again. False when it is not the one that was known at this place. */
  async function reread(file: string): Promise<boolean> {
    const lineageId = lastKnown.lineageAtPath.get(file) ?? '';
    const known = tables.lineages.get(lineageId);
    if (!known?.siblings.some((sibling) => sibling.path === file)) return false;
    const read = await Promise.all(known.siblings.map((sibling) => readPackage(sibling.path)));
    const fresh = buildIndexTables(read.filter((member) => member !== null));
    const lineage = fresh.lineages.get(lineageId);
    const isAsKnown = ({ id, path }: Sibling) =>
      fresh.paths.get(id) === path && !tables.duplicates.some((duplicate) => duplicate.id === id);
    if (lineage?.siblings.length !== read.length || !known.siblings.every(isAsKnown)) return false;
    if (running || tables.lineages.get(lineageId) !== known) return false;
    tables.lineages.set(lineageId, lineage);
    const absorbed = fresh.merged.get(lineageId);
    if (absorbed) tables.merged.set(lineageId, absorbed);
    else tables.merged.delete(lineageId);
    for (const [id, place] of fresh.paths) tables.paths.set(id, place);
    for (const [place, title] of fresh.titles) tables.titles.set(place, title);
    return true;
  }

  /** A walk through a large library takes seconds, and while somebody types a change comes every second. */
  async function follow({ files, onlyThese }: LibraryChange): Promise<void> {
    if (!onlyThese) return refresh();
    for (const file of files) if (!(await reread(file))) return refresh();
  }

  /** A package, or a folder with all below it, now lies elsewhere. */
  function moved(from: string, to: string): void {
    const follow = (file: string) =>
      file === from || file.startsWith(from + path.sep) ? to + file.slice(from.length) : file;
    for (const [id, file] of tables.paths) tables.paths.set(id, follow(file));
    for (const duplicate of tables.duplicates) duplicate.paths = duplicate.paths.map(follow);
    for (const { siblings } of tables.lineages.values()) {
      for (const sibling of siblings) sibling.path = follow(sibling.path);
    }
    lastKnown.moved(follow);
    if (running) running.walk.spoiled = true;
  }

  /** The id of the lineage's visible version, for an id that has since gone to the archive. */
  function currentIdForStaleToken(token: string): string | null {
    const lineageId = lastKnown.lineageOfId.get(token);
    if (lineageId === undefined || tables.paths.has(token)) return null;
    const current = tables.lineages.get(lineageId)?.preferred;
    if (!current || current.id === token || !existsSync(current.path)) return null;
    const holdsToken = (folder: string) => confinedRealFile(path.join(folder, token + OSTREL_EXT), root()).ok;
    return versionsLineageSourceDirs(root(), lineageId).some(holdsToken) ? current.id : null;
  }

  return {
    /** The first walk, which `whenBuilt` waits for. */
    build(): Promise<void> {
      building = refresh().then(() => {
        building = null;
      });
      return building;
    },
    whenBuilt: <T>(work: () => T | Promise<T>): T | Promise<T> => (building ? building.then(work) : work()),
    refresh,
    follow,
    /** For lookups that missed: joins their running refresh or starts one; false when one began too recently. */
    refreshAfterMiss: createRefreshGate({ refresh }).run,

    pathOf: (id: string): string | null => tables.paths.get(id) ?? null,
    lastKnownPathOf: (id: string): string | null => lastKnown.pathOfId.get(id) ?? null,
    lastKnownLineageAt: (file: string): string | null => lastKnown.lineageAtPath.get(file) ?? null,
    /** Whether an SOP of the lineage has been here since the program started. */
    hasKnownLineage: (lineageId: string): boolean => lastKnown.lineageAtPath.values().some((one) => one === lineageId),
    siblingsOf: (lineageId: string): Sibling[] =>
      tables.lineages.get(lineageId)?.siblings.map((sibling) => ({ ...sibling })) ?? [],
    pathsOfLineage: (lineageId: string): string[] =>
      tables.lineages.get(lineageId)?.siblings.map(({ path }) => path) ?? [],
    /** By lineage, the visible package that stands for its current version. */
    currents: (): Map<string, Readonly<Sibling>> =>
      new Map(tables.lineages.entries().map(([id, { preferred }]) => [id, preferred])),
    lineageIds: (): string[] => [...tables.lineages.keys()],
    /** By which processes may name the SOP: its own, and those that were merged into it and did not come back. */
    lineagesMeaning: (lineageId: string): string[] => [
      lineageId,
      ...(tables.merged.get(lineageId) ?? []).filter((id) => !tables.lineages.has(id)),
    ],
    duplicates: (): readonly Duplicate[] => tables.duplicates,
    titles: (): string[] => [...tables.titles.values()].filter(Boolean),
    currentIdForStaleToken,

    /** Saving a copy must not draw the id away from the file that stands for it. */
    mayIndexAt(id: string, file: string, previous: string | null = null): boolean {
      const listed = tables.paths.get(id);
      return listed === undefined || [file, previous].some((given) => given && path.resolve(given) === listed);
    },
    record(id: string, file: string): void {
      change(({ paths }) => paths.set(id, path.resolve(file)));
      lastKnown.pathOfId.set(id, path.resolve(file));
    },
    /** The file now holds another version of the same lineage. */
    recordVersion(lineageId: string, formerId: string, version: Sibling): void {
      const now = { ...version, path: path.resolve(version.path) };
      change(({ paths, lineages }) => {
        if (paths.get(formerId) === now.path) paths.delete(formerId);
        paths.set(now.id, now.path);
        const others = lineages.get(lineageId)?.siblings.filter((sibling) => sibling.path !== now.path) ?? [];
        lineages.set(lineageId, { preferred: now, siblings: [now, ...others] });
      });
      lastKnown.pathOfId.set(now.id, now.path);
      for (const id of [formerId, now.id]) lastKnown.lineageOfId.set(id, lineageId);
    },
    /** Of a file that was deleted here. One that only went missing is still known. */
    forgetPath(file: string): void {
      const gone = path.resolve(file);
      lastKnown.forget(gone);
      change(({ paths }) => {
        for (const [id, listed] of paths) if (listed === gone) paths.delete(id);
      });
    },
    forgetLineage: (lineageId: string): void => change(({ lineages }) => lineages.delete(lineageId)),
    moved,
  };
}
