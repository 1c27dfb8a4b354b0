// The requests of processes over a real library, behind the real write guard.

import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { PlainRecord } from '../../src/shared/plain.ts';
import type { OpenedProcess, ProcessPlace } from '../../src/shared/requests/processes.ts';
import type { Room } from './documents-room.ts';
import { SOP_TIME, type WrittenSop } from './sop-package.ts';

export const sopStep = ({ lineage_id, title, version }: Pick<WrittenSop, 'lineage_id' | 'title' | 'version'>) => ({
  type: 'sop',
  ref_lineage_id: lineage_id,
  title_snapshot: title,
  version_snapshot: version,
  added_at: SOP_TIME,
});

export const noteStep = (text_title: string, text_body = '') => ({
  type: 'text',
  text_title,
  text_body,
  added_at: SOP_TIME,
});

/** Writes the file as another computer would. `name` is its path in the library without the ending. */
export function writeProcess(root: string, name: string, fields: PlainRecord = {}): ProcessPlace & { id: string } {
  const { dir: folderRel, base: slug } = path.parse(name);
  const id = String(fields.id ?? `id-${slug}`);
  const process = {
    schema: 'ostrel.process/3',
    id,
    title: slug,
    created_at: SOP_TIME,
    updated_at: SOP_TIME,
    ...fields,
  };
  mkdirSync(path.join(root, folderRel), { recursive: true });
  writeFileSync(path.join(root, `${name}.osproc`), JSON.stringify(process));
  return { id, slug, folderRel };
}

export const readProcess = (root: string, name: string) =>
  JSON.parse(readFileSync(path.join(root, `${name}.osproc`), 'utf8'));

export function addProcessRequests(room: Room) {
  /** As it reaches a page: without anything that JSON cannot carry. */
  async function openProcess(place: ProcessPlace): Promise<OpenedProcess> {
    const reply = await room.ask('process-open', place);
    if (!reply.ok) throw new Error(`${place.slug} does not open: ${reply.error}`);
    return JSON.parse(JSON.stringify(reply));
  }

  return { ...room.processes, openProcess };
}
