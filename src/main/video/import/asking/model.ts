// The AI model as one import asks it: through the pacer, and in the name of the run under way.

import type { LogLine } from '../../../kit/log-file.ts';
import type { AiClient } from '../../../shell/ai/ai-client.ts';
import { type MessageRequest, responseText, SOP_MODEL, thinkingOffFor } from '../../../shell/ai/ai-messages.ts';
import type { RunLink } from '../contract.ts';
import { createAnswers } from './answers.ts';
import type { Pacer } from './pacer.ts';
import type { VideoAiRequest } from './request.ts';
import { estimateTokens } from './tokens.ts';

interface ModelDeps {
  ai: Pick<AiClient, 'messages'>;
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
    const message: MessageRequest = {
      model: SOP_MODEL,
      max_tokens: maxTokens,
      system,
      messages: [{ role: 'user', content }],
      thinking: thinkingOffFor(SOP_MODEL),
      output_config: outputConfig,
    };
    const reply = await session.run(
      { kind, estTokens: estimateTokens(request), signal, onWait: ({ ms }) => onProgress({ stage: 'ai-wait', ms }) },
      // The pacer alone tries again, and the import itself says what went wrong.
      () => ai.messages.create(message, { kind: prompt, maxRetries: 0, suppressAuthEvents: true, signal }),
    );
    onProgress({ stage: 'ai-answer' });
    return responseText(reply);
  }

  return {
    call: (request: VideoAiRequest) => answers.recallOr(request, () => send(request)),
    answers,
    onReject: (kind: string, reason: string) => log(`[video] reply rejected: ${kind} — ${reason}`),
    stats: session.stats,
  };
}
