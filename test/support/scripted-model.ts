// A server in the AI model's place, for a service that is started with `model: scripted.setting`.

import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders } from 'node:http';
import { json } from 'node:stream/consumers';
import { onTestFinished } from 'vitest';
import { type Prompt, readPrompt } from '../../src/service/ai/prompt.ts';
import { readNumbered } from '../../src/shared/numbered-source.ts';
import { fieldsOf, listOf, type PlainRecord, textOr } from '../../src/shared/plain.ts';
import { numbersOf, wordsOfLine } from '../../src/shared/source-lines.ts';

export interface ModelRequest extends Prompt {
  headers: IncomingHttpHeaders;
  body: PlainRecord;
  pictures: Buffer[];
  /** Resolves when the request is over, answered or given up. */
  closed: Promise<unknown>;
}

export interface ModelReply {
  status?: number;
  headers?: Record<string, string>;
  body: unknown;
}

/** A message whose text is `value`, or its JSON. */
export function says(value: unknown, stop_reason = 'end_turn'): ModelReply {
  const text = typeof value === 'string' ? value : JSON.stringify(value);
  return { body: { type: 'message', content: [{ type: 'text', text }], stop_reason, usage: {} } };
}

/** A step for each line of the source that a request shows, naming its numbers as it is asked to. */
export const stepsFor = ({ text }: Pick<ModelRequest, 'text'>) =>
  readNumbered(text, { beginning: false })
    .filter(({ kind }) => ['step', 'item', 'text'].includes(kind))
    .map((line) => ({ instruction: wordsOfLine(line), notes: '', from: numbersOf(line) }));

function picturesIn({ messages }: PlainRecord): Buffer[] {
  const blocks = listOf(messages).flatMap((message) =>
    listOf(fieldsOf(message).content).map((block) => fieldsOf(block)),
  );
  return blocks
    .filter(({ type }) => type === 'image')
    .map(({ source }) => Buffer.from(textOr(fieldsOf(source).data), 'base64'));
}

/** It ends with the running test. A script that never answers is a model that hangs. */
export async function startScriptedModel(
  script: (request: ModelRequest, at: number) => ModelReply | Promise<ModelReply>,
) {
  const requests: ModelRequest[] = [];
  const server = createServer(async (incoming, response) => {
    const closed = once(response, 'close');
    const body = fieldsOf(await json(incoming));
    const request = { ...readPrompt(body), headers: incoming.headers, body, pictures: picturesIn(body), closed };
    const reply = await script(request, requests.push(request) - 1);
    response.writeHead(reply.status ?? 200, { 'content-type': 'application/json', ...reply.headers });
    response.end(JSON.stringify(reply.body));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => server.close().closeAllConnections());
  return { requests, setting: { key: 'the-secret-key', url: `http://127.0.0.1:${fieldsOf(server.address()).port}` } };
}
