// The AI model as one import asks it: through the pacer, and in the name of the run under way.

import type { LogLine } from '../../../kit/log-file.ts';
import { type Asker, askModel, isNoAnswer } from '../../../shell/ai/ask-model.ts';
import type { RunLink } from '../contract.ts';
import { createAnswers } from './answers.ts';
import type { Pacer } from './pacer.ts';
import type { VideoAiRequest } from './request.ts';
import { estimateTokens } from './tokens.ts';

interface ModelDeps {
  ai: Asker;
  pacer: Pacer;
  log: LogLine;
}

export type Model = ReturnType<typeof createModel>;

export function createModel({ ai, pacer, log }: ModelDeps, link: () => RunLink) {
  const session = pacer.session();
  const answers = createAnswers();

  async function send(request: VideoAiRequest): Promise<string> {
    const { signal, onProgress } = link();
    const { kind, prompt, system, content, maxTokens, outputConfig } = request;
    const estTokens = estimateTokens(request);
    const onWait = (ms: number) => onProgress({ stage: 'ai-wait', ms });
    const create: Asker['messages']['create'] = (...call) =>
      session.run({ kind, estTokens, signal, onWait }, () => ai.messages.create(...call));
    const answer = await askModel(
      { messages: { create } },
      {
        kind: prompt,
        system,
        content,
        maxTokens,
        outputConfig,
        signal,
        // The pacer alone tries again, and the import itself says what went wrong.
        patience: 0,
        suppressAuthEvents: true,
      },
    ).catch((error: unknown) => {
      // Like any reply that can't be read, it is asked for again, or done without.
      if (isNoAnswer(error)) return '';
      throw error;
    });
    onProgress({ stage: 'ai-answer' });
    return answer;
  }

  return {
    call: (request: VideoAiRequest) => answers.recallOr(request, () => send(request)),
    answers,
    onReject: (kind: string, reason: string) => log(`[video] reply rejected: ${kind} — ${reason}`),
    spent: session.spent,
  };
}
