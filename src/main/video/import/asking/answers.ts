// What the model has answered to one import. A further try asks the same again up to where the last one failed, so it
// has all of that from here, and pays only for what is missing.

import { createHash } from 'node:crypto';
import type { VideoAiRequest } from './request.ts';

export type Answers = ReturnType<typeof createAnswers>;

function keyOf({ repeats, ...request }: VideoAiRequest): string {
  if (repeats) return keyOf(repeats);
  const hash = createHash('sha256').update(`${request.kind}\n${request.system}`);
  for (const block of request.content) hash.update(block.type === 'text' ? `\n${block.text}` : block.source.data);
  return hash.digest('hex');
}

export function createAnswers() {
  /** By question, in the order of asking: a vote asks the same several times. */
  const given = new Map<string, (string | undefined)[]>();
  const asked = new Map<string, number>();

  return {
    /** A new try begins. */
    rewind: () => asked.clear(),

    async recallOr(request: VideoAiRequest, ask: () => Promise<string>): Promise<string> {
      const key = keyOf(request);
      const at = asked.get(key) ?? 0;
      asked.set(key, at + 1);
      const answers = given.get(key) ?? [];
      given.set(key, answers);
      answers[at] ??= await ask();
      return answers[at];
    },

    /** Its answers were of no use, and are to be asked for anew. */
    forget: (request: VideoAiRequest) => void given.delete(keyOf(request)),
  };
}
