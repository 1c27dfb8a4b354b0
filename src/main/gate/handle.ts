// What a room is handed in order to answer requests and to tell the main window of events.

import type { Message } from '../../desktop/desktop.ts';
import type { EventName, Events, ReplyOf, RequestName } from '../../shared/requests/declared.ts';

/** The arguments come from a page: the handler tests each one before any work. */
export type Handler<Name extends RequestName> = (
  message: Message,
  ...args: unknown[]
) => ReplyOf<Name> | Promise<ReplyOf<Name>>;

/** Registers a handler behind the whole chain: guard, organisation pin, write guard. */
export type GuardedHandle = <Name extends RequestName>(channel: Name, handler: Handler<Name>) => void;

/** Sends an event to the main window; without one the event is dropped. */
export type SendEvent = <Name extends EventName>(
  event: Name,
  ...payload: Events[Name] extends undefined ? [] : [Events[Name]]
) => void;
