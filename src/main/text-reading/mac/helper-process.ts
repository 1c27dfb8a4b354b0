// One running `ostrel-ocr`: a picture's path goes in on a line, and a line of JSON comes out, in order.

import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import type { Clock } from '../../../shared/clock.ts';
import { isRecord, type PlainRecord, parseJson } from '../../../shared/plain.ts';

const KILL_AFTER_CLOSE_MS = 2000;

export type HelperProcess = ReturnType<typeof startHelper>;

export function startHelper(bin: string, args: string[], clock: Clock) {
  const child = spawn(bin, args, { stdio: ['pipe', 'pipe', 'ignore'], windowsHide: true });
  // Oldest first. Requests carry no number, so a line of output belongs to whichever entry is at
  // the front.
  const waiting: { name: string; answer(reply: PlainRecord): void }[] = [];
  let death: string | null = null;

  function kill(reason = 'the text reader stopped'): void {
    // The first reason stays: after a timeout the `close` event calls this again, and `death` is
    // unchanged.
    death ??= reason;
    // `splice(0)` empties the list before the first answer goes out, so no request is answered
    // twice.
    for (const { answer } of waiting.splice(0)) answer({ error: death });
    child.kill('SIGKILL');
  }

  createInterface({ input: child.stdout }).on('line', (line) => {
    const request = waiting.shift();
    const reply = parseJson(line);
    if (!request) return;
    if (!isRecord(reply)) return request.answer({ error: 'unreadable reply' });
    // A reply that names no file is matched by its order alone.
    if (reply.file === undefined || reply.file === request.name) return request.answer(reply);
    request.answer({ error: 'reply for another image' });
    kill('the text reader fell out of step');
  });
  child.on('close', () => kill());
  child.on('error', (error) => kill(error.message));
  // Writing to a process that has gone raises an error here, which would be thrown if nothing
  // listened.
  child.stdin.on('error', () => {});

  /** Never fails: the reply has an `error` instead. */
  function read(file: string, limitMs: number): Promise<PlainRecord> {
    if (death) return Promise.resolve({ error: death });
    // A line break inside the path would make two requests out of one and shift the replies after
    // it.
    const name = file.replace(/[\r\n]/g, '');
    const reply = Promise.withResolvers<PlainRecord>();
    const stopTimer = clock.after(limitMs, () => {
      // Settled before `kill`, whose own answer to this request then has no effect; the others
      // waiting get the reason below.
      reply.resolve({ error: 'timed out' });
      kill('the text reader stopped answering');
    });
    waiting.push({ name, answer: reply.resolve });
    child.stdin.write(`${name}\n`);
    return reply.promise.finally(stopTimer);
  }

  function close(): void {
    child.stdin.end();
    clock.after(KILL_AFTER_CLOSE_MS, kill);
  }

  return { read, kill, close, isDead: () => death !== null };
}
