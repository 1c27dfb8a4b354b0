// Reads what a page sends with a build.

import type { SequenceItem, UploadedFile } from '../../../shared/content-sources.ts';
import { fieldsOf, listOf, textOr } from '../../../shared/plain.ts';
import type { BuildRequest } from '../../../shared/requests/capture.ts';

export function readAuthorship(request: unknown): Required<Pick<BuildRequest, 'author' | 'department' | 'assumed'>> {
  const { author, department, assumed } = fieldsOf<BuildRequest>(request);
  const fields = (['author', 'department'] as const).filter((field) => listOf(assumed).includes(field));
  return { author: textOr(author), department: textOr(department), assumed: fields };
}

/** An upload is its bytes; one without any is an empty file, and is refused by name like any other. */
export function readUploadedFiles(list: unknown): UploadedFile[] {
  return listOf(list).map((entry) => {
    const { buffer, filename, type, note } = fieldsOf<UploadedFile>(entry);
    const bytes = buffer instanceof Uint8Array ? buffer : new Uint8Array();
    return { buffer: bytes, filename: textOr(filename), type: textOr(type), note: textOr(note) };
  });
}

export function readSequence(list: unknown): SequenceItem[] {
  return listOf(list).flatMap((entry): SequenceItem[] => {
    const { kind, key, text } = fieldsOf(entry);
    if (kind === 'frame') return [{ kind, key: textOr(key) }];
    return kind === 'note' ? [{ kind, text: textOr(text) }] : [];
  });
}
