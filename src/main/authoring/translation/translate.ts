// Has the texts of one SOP translated for an export. An unusable reply is asked for once more.

import { errorMessage } from '../../../shared/errors.ts';
import { languageName } from '../../../shared/languages.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { createLog, type LogLine } from '../../kit/log-file.ts';
import type { AiClient } from '../../shell/ai/ai-client.ts';
import { DEFAULT_MODEL, type MessageRequest, responseText, thinkingOffFor } from '../../shell/ai/ai-messages.ts';
import { extractTranslatable, type TranslationPayload } from './payload.ts';
import { buildRetryInstruction, buildSystemPrompt } from './prompts.ts';
import { describeFailure, parseAndValidate } from './reply.ts';

export interface TranslationJob {
  doc: StoredManifest;
  /** Absent counts as English. */
  sourceLang?: string;
  targetLang: string;
  client: Pick<AiClient, 'messages'>;
  signal?: AbortSignal;
  log?: LogLine;
}

const MAX_TOKENS = 16_384;
const TRUNCATED =
  'Translation failed: the response was truncated (document too long to translate in one request). Try splitting the document into smaller SOPs.';

const translateLog: LogLine = (line) => void createLog('translate', { prefix: '[translate] ' }).write(line);

async function ask(job: TranslationJob, messages: MessageRequest['messages']): Promise<string> {
  const request: MessageRequest = {
    model: DEFAULT_MODEL,
    max_tokens: MAX_TOKENS,
    thinking: thinkingOffFor(DEFAULT_MODEL),
    system: buildSystemPrompt(languageName(job.sourceLang), languageName(job.targetLang)),
    messages,
  };
  const options = { kind: 'translation', signal: job.signal } as const;
  const reply = await job.client.messages.create(request, options).catch((error: unknown) => {
    throw new Error(`Translation request failed: ${errorMessage(error)}`, { cause: error });
  });
  if (reply.stop_reason === 'max_tokens') throw new Error(TRUNCATED);
  const text = responseText(reply);
  if (text === '') throw new Error('Translation failed: empty response from model');
  return text;
}

/** Lay the result over the document with `applyTranslationToDocument`. Fails with a sentence. */
export async function translateDocument(job: TranslationJob): Promise<TranslationPayload> {
  const { doc, targetLang, log = translateLog } = job;
  if (!targetLang) throw new Error('translateDocument: no target language');
  const sent = extractTranslatable(doc);
  let messages: MessageRequest['messages'] = [{ role: 'user', content: JSON.stringify(sent) }];
  let problem = '';
  for (const stage of ['initial', 'retry']) {
    const text = await ask(job, messages);
    try {
      return parseAndValidate(text, sent);
    } catch (error) {
      problem = errorMessage(error);
    }
    log(`parse failure [${stage}]: ${describeFailure(text, problem)}`);
    messages = [
      ...messages,
      { role: 'assistant', content: text },
      { role: 'user', content: buildRetryInstruction(problem) },
    ];
  }
  throw new Error(`Translation failed: model did not return valid JSON after one retry (${problem})`);
}
