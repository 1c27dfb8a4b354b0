// The main process's side of the grabbing process: one command at a time, each with a time limit. A process that
// dies or is late is forgotten with whatever it may still say, and the next command starts another.

import path from 'node:path';
import type { Helper, Helpers } from '../../../desktop/desktop.ts';
import type { Clock } from '../../../shared/clock.ts';
import { fieldsOf, textOr } from '../../../shared/plain.ts';
import { createQueue } from '../../../shared/queue.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { helperError } from '../../kit/log-words.ts';
import type { Commands } from './commands.ts';
import type { Scene } from './screen-source.ts';

const SCRIPT = path.join(import.meta.dirname, 'grabber-process.ts');
/** For a process that hangs. On a busy computer the quickest question may take seconds, and is still worth its answer. */
const LIMITS_MS = Object.freeze({ start: 20_000, command: 15_000, select: 65_000 });

type Name = keyof Commands;
type ArgsOf<Command extends Name> = Parameters<Commands[Command]> extends [Scene, ...infer Rest] ? Rest : never;

export interface GrabberDeps {
  helpers: Helpers;
  scene(): Scene;
  clock: Clock;
  log: LogLine;
}

export type Grabber = ReturnType<typeof createGrabber>;

export function createGrabber({ helpers, scene, clock, log }: GrabberDeps) {
  const inTurn = createQueue();
  let current: Helper | null = null;

  function forget(): void {
    current?.kill();
    current = null;
  }

  function nextAnswer(helper: Helper, name: Name | 'start'): Promise<unknown> {
    const { promise, resolve, reject } = Promise.withResolvers<unknown>();
    const limitMs = LIMITS_MS[name === 'start' || name === 'select' ? name : 'command'];
    const lose = (reason: string) => {
      forget();
      log(`[grabber] ${reason}`);
      reject(new Error(reason));
    };
    const stops = [
      helper.on('message', (message) => {
        const { answer, error } = fieldsOf(message);
        if (error === undefined) resolve(answer);
        else reject(new Error(textOr(error)));
      }),
      helper.on('ended', (code) => lose(`exited during '${name}' (code ${code})`)),
      clock.after(limitMs, () => lose(`'${name}' timed out`)),
    ];
    return promise.finally(() => {
      for (const stop of stops) stop();
    });
  }

  async function running(): Promise<Helper> {
    if (current) return current;
    const helper = helpers.start(SCRIPT, { name: 'Ostrel screenshots' });
    current = helper;
    helper.on('ended', () => current === helper && forget());
    await nextAnswer(helper, 'start');
    return helper;
  }

  /** Both ends are built from `Commands`, so the answer's type is taken on trust. */
  function ask<Command extends Name>(name: Command, ...args: ArgsOf<Command>): ReturnType<Commands[Command]>;
  function ask(name: Name, ...args: unknown[]): Promise<unknown> {
    return inTurn(async () => {
      const helper = await running();
      const answer = nextAnswer(helper, name);
      helper.post({ name, args: [scene(), ...args] });
      return answer;
    });
  }

  return {
    ask,
    /** So that the first screenshot does not wait for a process to start. */
    warm: (): void => void inTurn(running).catch((error) => log(`[grabber] no warm start: ${helperError(error)}`)),
    /** Gives its memory back, after what has been asked so far. */
    rest: (): void => void inTurn(async () => forget()),
  };
}
