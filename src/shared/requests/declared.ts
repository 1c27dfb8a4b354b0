// Every request and event whose subject is built, gathered from the subjects' own files.
// The handlers, the bridge objects and the pages' client all take their types from here.

import type { AccountEvents, AccountRequests } from './accounts.ts';
import type { AuthoringRequests } from './authoring.ts';
import type { BoardRequests } from './board.ts';
import type { CaptureEvents, CaptureRequests } from './capture.ts';
import type { DocumentEvents, DocumentRequests } from './documents.ts';
import type { DuplicateEvents, DuplicateRequests } from './duplicates.ts';
import type { EventLogRequests } from './event-log.ts';
import type { ExportEvents, ExportRequests } from './export.ts';
import type { LibraryEvents, LibraryRequests } from './library.ts';
import type { PictureEvents, PictureRequests } from './pictures.ts';
import type { ProcessEvents, ProcessRequests } from './processes.ts';
import type { ReviewRequests } from './review.ts';
import type { SetupRequests } from './setup.ts';
import type { ShellEvents, ShellRequests } from './shell.ts';
import type { StepBlurRequests } from './step-blur.ts';
import type { StorageEvents, StorageRequests } from './storage.ts';
import type { UpdateEvents, UpdateRequests } from './updates.ts';
import type { VersionRequests } from './versions.ts';
import type { VideoImportEvents, VideoImportRequests } from './video-import.ts';
import type { VideoPrivacyEvents, VideoPrivacyRequests } from './video-privacy.ts';

/** Channel name → `{ args: [...]; reply: ... }`. */
export type Requests = VersionRequests &
  ShellRequests &
  EventLogRequests &
  SetupRequests &
  BoardRequests &
  UpdateRequests &
  AuthoringRequests &
  CaptureRequests &
  PictureRequests &
  StepBlurRequests &
  VideoImportRequests &
  StorageRequests &
  DocumentRequests &
  DuplicateRequests &
  ExportRequests &
  VideoPrivacyRequests &
  LibraryRequests &
  ProcessRequests &
  ReviewRequests &
  AccountRequests;

/** Event name → its payload; `undefined` for an event that carries none. */
export type Events = ShellEvents &
  CaptureEvents &
  VideoImportEvents &
  PictureEvents &
  ExportEvents &
  VideoPrivacyEvents &
  StorageEvents &
  UpdateEvents &
  DocumentEvents &
  DuplicateEvents &
  LibraryEvents &
  ProcessEvents &
  AccountEvents;

/**
 * The keys of an intersection are the keys of all its parts together, so a channel becomes a legal
 * name once its subject's interface is joined into `Requests`; importing the interface is not
 * enough. Two subjects that declare the same channel raise no error here: their entries are
 * intersected, and a caller would have to satisfy both.
 */
export type RequestName = keyof Requests;
export type EventName = keyof Events;
/**
 * A tuple, so it can be spread as a parameter list with its optional places kept:
 * 'capture-frame-reorder' gives `[from: number, to: number]`. `Name` should be one literal
 * channel, since a union of names gives a union of tuples that no longer tells which belongs to
 * which channel.
 */
export type ArgsOf<Name extends RequestName> = Requests[Name]['args'];
/**
 * Looked up by the same `Name` as the arguments, which ties the two together: 'board-vote' gives
 * `BoardReply`.
 */
export type ReplyOf<Name extends RequestName> = Requests[Name]['reply'];
