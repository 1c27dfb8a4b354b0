/*
 * Runs a translation from document to request to reply and back, with a scripted client in place
 * of the model. One small document with gaps in it and one German reply that fits it serve nearly
 * all the tests, which spoil the reply in one respect at a time. Replies that cannot be used must
 * lead to exactly one more request, while a failed request or an answer that is empty or cut off
 * must end the job at once.
 */
import { expect, test } from 'vitest';
import type { MessageReply, MessageRequest } from '../../shell/ai/ai-messages.ts';
import { applyTranslationToDocument, extractTranslatable } from './payload.ts';
import { translateDocument } from './translate.ts';

/**
 * The gaps matter: a blank overview, an empty warning between two full ones and a step without any
 * text. They show whether places are kept when something is left out.
 */
const doc = {
  id: 'a',
  title: 'Valve',
  overview: ' ',
  tags: ['valve'],
  warnings: ['Hot', '', 'Wet'],
  changelog: [{ version: '1.0', change: 'Made' }],
  steps: [{ instruction: 'Close', notes: '', frame_path: 'frames/a.png' }, {}, { heading: 'End', notes: 'Wait' }],
};
/**
 * The warnings go from 0 to 2 because the empty one at 1 has nothing to translate. The last step
 * has its keys in another order than the document, which must make no difference.
 */
const german = {
  steps: [{ i: 0, instruction: 'Schließen' }, { i: 1 }, { i: 2, notes: 'Warten', heading: 'Ende' }],
  title: 'Ventil',
  warnings: [
    { i: 0, text: 'Heiß' },
    { i: 2, text: 'Nass' },
  ],
  changelog: [{ i: 0, change: 'Erstellt' }],
};

function translateWith(...replies: (string | Partial<MessageReply> | Error)[]) {
  const requests: MessageRequest[] = [];
  const lines: string[] = [];
  async function create(request: MessageRequest): Promise<MessageReply> {
    // `push` returns the new length, so the first request takes reply 0 and the second reply 1. A
    // request beyond the list finds undefined and is answered with empty content.
    const reply = replies[requests.push(request) - 1];
    if (reply instanceof Error) throw reply;
    return { content: '', stop_reason: null, usage: {}, ...(typeof reply === 'string' ? { content: reply } : reply) };
  }
  const log = (line: string) => void lines.push(line);
  return { requests, lines, done: translateDocument({ doc, targetLang: 'de', client: { messages: { create } }, log }) };
}

test('only texts leave, and each comes back to its place in a copy', async () => {
  // The prose before the fence keeps the fence from being stripped as an opening one, so this
  // reply is readable only through the cut from brace to brace.
  const { requests, done } = translateWith(`Here it is:\n\`\`\`json\n${JSON.stringify(german)}\n\`\`\``);
  const translated = applyTranslationToDocument(doc, await done);

  // The job names no source language, which counts as English.
  expect(requests[0]?.system).toContain('from English into German');
  expect(requests[0]?.messages[0]?.content).toBe(JSON.stringify(extractTranslatable(doc)));
  expect(requests[0]?.messages[0]?.content).not.toMatch(/frames|tags|overview/);
  expect(translated).toEqual({
    ...doc,
    title: 'Ventil',
    warnings: ['Heiß', '', 'Nass'],
    changelog: [{ version: '1.0', change: 'Erstellt' }],
    steps: [{ ...doc.steps[0], instruction: 'Schließen' }, {}, { heading: 'Ende', notes: 'Warten' }],
  });
  // The translated title must not have been written into the document that was passed in.
  expect(doc.title).toBe('Valve');
});

// Each entry aims at a gap: the empty notes of step 0, a step 9 that does not exist and the empty
// warning at 1. The document must come out equal to what it was.
test('a translation fills nothing that was empty and reaches nothing that is not there', () => {
  const steps = [
    { i: 0, notes: 'Erfunden' },
    { i: 9, instruction: 'Nirgends' },
  ];
  expect(applyTranslationToDocument(doc, { steps, warnings: [{ i: 1, text: 'Erfunden' }] })).toEqual(doc);
});

// `JSON.stringify` drops the undefined title, so that case tests a missing key, unlike the null
// one. Empty steps have a valid shape and fail only when compared with what was sent.
test.each([
  [{ ...german, tags: [] }, 'unexpected top-level key "tags"'],
  [['Ventil'], 'translation is not a JSON object'],
  [{ ...german, title: null }, '"title" is present but not a string'],
  [{ ...german, steps: [{ instruction: 'x' }] }, 'a steps entry has a non-numeric "i"'],
  [{ ...german, steps: [{ i: 0, frame_path: 'x' }] }, 'a steps entry has an unexpected key "frame_path"'],
  [{ ...german, steps: [] }, '"instruction" of the steps entry 0 is missing or empty'],
  [{ ...german, warnings: [{ i: 0, text: ' ' }] }, '"text" of the warnings entry 0 is missing or empty'],
  [{ ...german, title: undefined }, '"title" is missing or empty'],
])('a reply of the wrong shape is asked for once more, then refused: %#', async (reply, problem) => {
  const mended = translateWith(JSON.stringify(reply), JSON.stringify(german));
  expect(await mended.done).toEqual(german);
  // The second request repeats the first question and the bad reply before the new instruction, so
  // the model sees what it is asked to mend.
  expect(mended.requests[1]?.messages.map(({ role }) => role)).toEqual(['user', 'assistant', 'user']);
  expect(mended.requests[1]?.messages[2]?.content).toContain(problem);

  const stubborn = translateWith(JSON.stringify(reply), JSON.stringify(reply));
  await expect(stubborn.done).rejects.toThrow(`after one retry (${problem})`);
});

test('the log describes an unusable reply without quoting it', async () => {
  // A comma is missing after the title. The first 18 characters run to the closing quote of
  // `Geheim`, a space is at 18, and the parser stops at the quote at 19.
  const { lines, done } = translateWith('{"title": "Geheim" "steps": []}', JSON.stringify(german));
  await done;
  expect(lines).toEqual([
    'parse failure [initial]: not JSON at character 19 length=31 starts={ ends=} fenced=false braces=1/1 brackets=1/1',
  ]);
});

test.each([
  [new Error('No network'), 'Translation request failed: No network'],
  [{ content: '{', stop_reason: 'max_tokens' }, 'the response was truncated'],
  ['', 'empty response from model'],
])('what a second try would not mend fails at once: %#', async (reply, sentence) => {
  const { requests, done } = translateWith(reply);
  await expect(done).rejects.toThrow(sentence);
  // A single request proves that these failures bypass the retry.
  expect(requests).toHaveLength(1);
});
