// Asks the AI model why two SOPs look alike. This is the only place where their text leaves the computer.

import { type StoredManifest, stepsOf } from '../../shared/manifest.ts';
import { listOf, textOr } from '../../shared/plain.ts';
import { PAIR_MARKS } from '../../shared/prompt-kinds.ts';
import { hurrySignal } from '../gate/running-writes.ts';
import { HAIKU_MODEL } from '../shell/ai/ai-messages.ts';
import { type Asker, askForText } from '../shell/ai/ask-model.ts';

/**
 * `steps` counts entries, `field` and `title` count characters, and `tokens` bounds the reply. The
 * instructions and notes of one SOP thus come to at most 40 × 2 × 600 = 48,000 characters.
 */
const LIMITS = Object.freeze({ steps: 40, field: 600, title: 300, tokens: 200 });

/**
 * A similarity of 0.9397 reads "about 94% similar"; null leaves the figure out, so the model is
 * not given a made-up one.
 */
const task = (similarity: number | null) =>
  [
    `Two IT standard-operating-procedure documents were flagged as possible duplicates by a local similarity check${similarity === null ? '' : ` (about ${Math.round(similarity * 100)}% similar)`}.`,
    'In one or two short plain sentences, explain to the author why they look like the same procedure, naming the shared sequence or subject.',
    'If they only look alike on the surface (the same product but a different task or platform), say plainly that they are likely not duplicates, and why.',
    'Be factual and specific, and invent no details. Use no markdown and no preamble.',
  ].join(' ');

/**
 * Cut first and trimmed afterwards, so the cut leaves no space at the end.
 */
const field = (value: unknown) => textOr(value).slice(0, LIMITS.field).trim();

/**
 * Numbers the steps afresh instead of using their stored numbers. Headers take none: a header
 * followed by two steps gives "-- …", "1. …" and "2. …". Headers do count towards the limit of 40.
 */
function stepLines(doc: StoredManifest): string[] {
  let number = 0;
  const lines = stepsOf({ steps: listOf(doc.steps).slice(0, LIMITS.steps) }).map((step) => {
    const [instruction, notes] = [field(step.instruction), field(step.notes)];
    return step.is_section_header ? `-- ${instruction}` : `${++number}. ${instruction}${notes && ` (note: ${notes})`}`;
  });
  return lines.length > 0 ? lines : ['(no steps)'];
}

/**
 * An empty overview leaves its line out altogether, while a missing title or missing steps are
 * stated, so that the model does not take the gap for content.
 */
function documentBlock(heading: string, doc: StoredManifest): string {
  const title = textOr(doc.title).slice(0, LIMITS.title) || '(untitled)';
  const overview = field(doc.overview);
  return [`${heading} — "${title}"`, ...(overview ? [`Overview: ${overview}`] : []), 'Steps:', ...stepLines(doc)].join(
    '\n',
  );
}

/** Fails when the model does, or says nothing. The page is told of neither a rate limit nor an ended session. */
export function explainDuplicate(
  client: Asker,
  docA: StoredManifest,
  docB: StoredManifest,
  similarity: number | null,
): Promise<string> {
  const content = [task(similarity), documentBlock(PAIR_MARKS.a, docA), documentBlock(PAIR_MARKS.b, docB)].join('\n\n');
  return askForText(client, {
    kind: 'duplicate',
    model: HAIKU_MODEL,
    maxTokens: LIMITS.tokens,
    content,
    suppressAuthEvents: true,
    signal: hurrySignal(),
    sentences: { EAIREPLY: 'Empty duplicate explanation from model' },
  });
}
