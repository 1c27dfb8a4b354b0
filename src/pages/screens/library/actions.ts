// What the library browser asks of its host. The browser holds view state only and changes nothing itself.

import type { ProcessRow } from '../../../shared/listing.ts';
import type { NamedFolder } from '../../commands/library.ts';
import type { MoveSubject } from '../../rules/folders.ts';

export interface LibraryActions {
  newSop(): void;
  openSop(id: string): void;
  deleteSop(id: string, title: string): void;
  newProcess(): void;
  openProcess(row: ProcessRow): void;
  deleteProcess(row: ProcessRow): void;
  /** False when the user backed out. */
  deleteSops(ids: string[]): Promise<boolean>;
  /** False when nothing was merged. */
  mergeSops(ids: string[]): Promise<boolean>;
  unmergeSop(id: string, title: string): void;
  move(subject: MoveSubject, destRel: string, destLabel: string): void;
  showFolder(rel: string): void;
  createFolder(parentRel: string, name: string): Promise<NamedFolder>;
  renameFolder(rel: string, name: string): Promise<NamedFolder>;
  deleteFolder(rel: string, name: string): void;
  toggleFavorite(rel: string, isFavorite: boolean): void;
  search(query: string, includeKeywords: boolean): void;
  /** For a refusal that has no field left to stand under. */
  tell(sentence: string): void;
}
