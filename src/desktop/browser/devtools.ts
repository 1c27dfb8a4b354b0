// A typed client of the DevTools protocol over the browser's pipe: JSON messages, each ended by a zero byte.

import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';
import { codedError } from '../../shared/errors.ts';
import type { Off } from '../desktop.ts';
import { createEmitter, type Emitter } from '../emitter.ts';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;

/** The line to the browser itself, or to one of its pages. */
export interface Session {
  /**
   * The parameters are one optional argument after the method, as each command's type demands; the
   * promise rejects when the browser answers with an error or the line ends first.
   */
  send<M extends keyof Commands>(method: M, ...params: Commands[M]['paramsType']): Promise<Commands[M]['returnType']>;
  /** A command whose answer nobody needs; it fails unheard when the page has gone meanwhile. */
  post<M extends keyof Commands>(method: M, ...params: Commands[M]['paramsType']): void;
  on<E extends keyof Events>(event: E, run: (...params: Events[E]) => void): Off;
}

export interface DevTools {
  browser: Session;
  session(id: string): Session;
}

interface Incoming {
  id?: number;
  sessionId?: string;
  method?: keyof Events;
  params: never;
  result: never;
  error?: { message: string };
}

/**
 * What one session keeps: its listeners, and the calls still waiting for an answer, by message id.
 */
interface Line {
  events: Emitter<Events>;
  waiting: Map<number, { resolve(result: never): void; reject(error: Error): void }>;
}

export const goneError = () => codedError('PAGE_GONE', 'The page is gone.');

/**
 * All sessions share one pipe and one counter of ids, and the line under the key undefined is the
 * browser's own. A message finds its line by sessionId; one for a session that is not open is
 * dropped.
 */
export function connectDevTools(toBrowser: Writable, fromBrowser: Readable): DevTools {
  const lines = new Map<string | undefined, Line>();
  let lastId = 0;

  function open(sessionId?: string): Session {
    const line: Line = { events: createEmitter(), waiting: new Map() };
    lines.set(sessionId, line);
    const send: Session['send'] = (method, ...[params]) =>
      new Promise<never>((resolve, reject) => {
        // Once the line has ended no answer can come, so the call fails at once instead of waiting
        // forever.
        if (!lines.has(sessionId) || fromBrowser.destroyed) return reject(goneError());
        line.waiting.set(++lastId, { resolve, reject });
        toBrowser.write(`${JSON.stringify({ id: lastId, sessionId, method, params })}\0`);
      });
    return { send, post: (method, ...params) => void send(method, ...params).catch(() => {}), on: line.events.on };
  }

  // Rejects whatever still waits on the line and removes it, so that later sends fail too.
  function end(sessionId: string | undefined): void {
    for (const call of lines.get(sessionId)?.waiting.values() ?? []) call.reject(goneError());
    lines.delete(sessionId);
  }

  // A message with a method is an event, one without is an answer. Ids start at 1, so an answer
  // lacking one falls to 0 and settles no call.
  function receive({ id = 0, sessionId, method, params, result, error }: Incoming): void {
    const line = lines.get(sessionId);
    if (method) return void line?.events.emit(method, params);
    const call = line?.waiting.get(id);
    line?.waiting.delete(id);
    if (error) call?.reject(codedError('DEVTOOLS', error.message));
    else call?.resolve(result);
  }

  // A chunk may end inside a message. If "A, zero byte, B" arrives and then "C, zero byte", the
  // first yields A and keeps B, and the second yields BC.
  let unfinished = '';
  fromBrowser.setEncoding('utf8').on('data', (chunk: string) => {
    const texts = chunk.split('\0');
    texts[0] = unfinished + texts[0];
    unfinished = texts.pop() ?? '';
    for (const text of texts) receive(JSON.parse(text));
  });
  fromBrowser.on('close', () => [...lines.keys()].forEach(end));
  // A broken pipe means that the browser has ended, which its process reports.
  for (const pipe of [toBrowser, fromBrowser]) pipe.on('error', () => {});

  const browser = open();
  browser.on('Target.detachedFromTarget', ({ sessionId }) => end(sessionId));
  return { browser, session: open };
}
