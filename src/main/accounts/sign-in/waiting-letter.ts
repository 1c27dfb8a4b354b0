// The service sends no e-mail. Where `npm start` runs it for this computer's own user, they may read the letter here.

import { readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import { fieldsOf, textOr } from '../../../shared/plain.ts';
import { failure } from '../../../shared/reply.ts';
import type { LetterKind } from '../../../shared/requests/accounts.ts';
import type { GuardedHandle } from '../../gate/handle.ts';

async function letterTo(email: string, kind: LetterKind, outboxDir: string): Promise<string | null> {
  const names = (await readdir(outboxDir)).filter((name) => name.startsWith(`${kind}-`) && name.endsWith('.txt'));
  const letters = await Promise.all(names.map((name) => readFile(path.join(outboxDir, name), 'utf8')));
  return letters.find((letter) => letter.startsWith(`To: ${email}\n`)) ?? null;
}

/** `outboxDir` is left out when the service is somebody else's, or on another computer. */
export function registerWaitingLetter(guardedHandle: GuardedHandle, outboxDir: string | undefined): void {
  guardedHandle('auth-waiting-letter', async (_, payload) => {
    if (!outboxDir) return failure('The letter waits with whoever runs your Ostrel service.');
    const { email, kind } = fieldsOf(payload);
    const wanted = kind === 'reset' ? 'reset' : 'verify';
    const letter = await letterTo(textOr(email).trim().toLowerCase(), wanted, outboxDir).catch(() => null);
    return { ok: true, letter };
  });
}
