// What a route is given and what it answers. Routes know nothing of HTTP beyond a status.

import type { PlainRecord } from '../shared/plain.ts';
import type { ModelSetting } from './ai/model.ts';
import type { Board } from './board.ts';
import type { Codes } from './codes.ts';
import type { Database } from './database.ts';
import type { Limits } from './limits.ts';
import type { PasswordHasher } from './password-hash.ts';
import type { Session, Sessions } from './sessions.ts';
import type { Libraries } from './teams/libraries.ts';
import type { Orgs } from './teams/orgs.ts';
import type { Settings } from './teams/settings.ts';
import type { User, Users } from './users.ts';

export interface Records {
  users: Users;
  sessions: Sessions;
  codes: Codes;
  orgs: Orgs;
  libraries: Libraries;
  settings: Settings;
  board: Board;
  limits: Limits;
  hasher: PasswordHasher;
  /** Without one the service writes by rule. */
  model?: ModelSetting;
  forOnePerson: boolean;
  atomically: Database['atomically'];
  now(): number;
}

export interface Call {
  body: PlainRecord;
  /** What stood for `{id}` in the route's path; empty for a route without one. */
  id: string;
  /** The network address that the call came from. */
  sender: string;
  header(name: string): string | null;
  /** Aborts when nobody waits for the answer any more. */
  hungUp: AbortSignal;
}

export interface UserCall extends Call {
  user: User;
  session: Session;
}

/** From anybody, who is named when signed in. */
export interface VisitorCall extends Call {
  user: User | null;
}

export interface Answer {
  status: number;
  /** A record is sent as JSON, a text as a web page. */
  body: object | string;
  headers?: Record<string, string>;
}

export const done = (fields: object = {}): Answer => ({ status: 200, body: { ok: true, ...fields } });

/** The program shows `error` word for word, except for the few code words that it compares. */
export const refusal = (status: number, error: string): Answer => ({ status, body: { error } });

/** About a library: the program tells these cases apart by their `code`. */
export const conflict = (code: string, fields: object = {}): Answer => ({ status: 409, body: { code, ...fields } });

export function tooOften(what: string, waitMs: number): Answer {
  const minutes = Math.ceil(waitMs / 60_000);
  return {
    ...refusal(429, `Too many ${what}. Try again in ${minutes === 1 ? 'a minute' : `${minutes} minutes`}.`),
    headers: { 'retry-after': String(Math.ceil(waitMs / 1000)) },
  };
}

/** Answers name a moment in seconds since 1970. */
export const inSeconds = (ms: number): number => Math.floor(ms / 1000);
