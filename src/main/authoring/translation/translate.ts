// Has the texts of one SOP translated for an export. An unusable reply is asked for once more.

import { errorMessage } from '../../../shared/errors.ts';
import { languageName } from '../../../shared/languages.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { createLog, type LogLine } from '../../kit/log-file.ts';
import { DEFAULT_MODEL, type MessageRequest } from '../../shell/ai/ai-messages.ts';
import { type Asker, askModel, isNoAnswer } from '../../shell/ai/ask-model.ts';
import { extractTranslatable, type TranslationPayload } from './payload.ts';
import { buildRetryInstruction, buildSystemPrompt } from './prompts.ts';
import { describeFailure, parseAndValidate } from './reply.ts';

export interface TranslationJob {
  doc: StoredManifest;
  /** Absent counts as English. */
  sourceLang?: string;
  targetLang: string;
  client: Asker;
  signal?: AbortSignal;
  log?: LogLine;
}

const MAX_TOKENS = 16_384;
/**
 * Handed to `askModel` by error code. The one for a truncated response also tells the user what to
 * do, since the same document would not fit a second time either.
 */
const SENTENCES = Object.freeze({
  EAIREFUSAL: 'Translation failed: the AI declined to translate this document.',
  EAIOVERFLOW:
    'Translation failed: the response was truncated (document too long to translate in one request). Try splitting the document into smaller SOPs.',
  EAIREPLY: 'Translation failed: empty response from model',
});

/**
 * The log is created when a line is written, not when the module is loaded, so importing this has
 * no effect on the disk by itself.
 */
const translateLog: LogLine = (line) => void createLog('translate', { prefix: '[translate] ' }).write(line);

/**
 * `talk` holds only the finished exchanges, and the question now asked goes separately in
 * `content`. Adding it to `talk` beforehand would send it twice.
 */
function ask(job: TranslationJob, talk: MessageRequest['messages'], content: string): Promise<string> {
  const system = buildSystemPrompt(languageName(job.sourceLang), languageName(job.targetLang));
  return askModel(job.client, {
    kind: 'translation',
    model: DEFAULT_MODEL,
    maxTokens: MAX_TOKENS,
    sentences: SENTENCES,
    system,
    talk,
    content,
    signal: job.signal,
  }).catch((error: unknown) => {
    // This error passes unchanged. Others get a prefix, as in `Translation request failed: No
    // network`, and keep the original as their cause.
    if (isNoAnswer(error)) throw error;
    throw new Error(`Translation request failed: ${errorMessage(error)}`, { cause: error });
  });
}

/** Lay the result over the document with `applyTranslationToDocument`. Fails with a sentence. */
export async function translateDocument(job: TranslationJob): Promise<TranslationPayload> {
  const { doc, targetLang, log = translateLog } = job;
  if (!targetLang) throw new Error('translateDocument: no target language');
  const sent = extractTranslatable(doc);
  const talk: MessageRequest['messages'] = [];
  let content = JSON.stringify(sent);
  let problem = '';
  for (const stage of ['initial', 'retry']) {
    // Outside the `try` on purpose of control flow: a request that fails leaves the function at
    // once, and only a reply that `parseAndValidate` refuses leads to the second round.
    const text = await ask(job, talk, content);
    try {
      return parseAndValidate(text, sent);
    } catch (error) {
      problem = errorMessage(error);
    }
    log(`parse failure [${stage}]: ${describeFailure(text, problem)}`);
    // Must come before `content` is replaced, because it records the question that this reply
    // answered.
    talk.push({ role: 'user', content }, { role: 'assistant', content: text });
    content = buildRetryInstruction(problem);
  }
  throw new Error(`Translation failed: model did not return valid JSON after one retry (${problem})`);
}
