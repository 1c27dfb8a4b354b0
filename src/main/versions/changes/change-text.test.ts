/*
 * Checks the wording of changes without any files: step lists go through the diff and come out as
 * the plain sentence, or as a prompt to a fake model whose reply is then taken or refused. The
 * fake client records the prompts it gets, so the tests can also tell when it was not asked. The
 * remaining tests cover the rules for log entries, namely the origin of a restored version, the
 * lookup by id or label, and the mention of an imported history.
 */
import { expect, test } from 'vitest';
import type { MessageRequest } from '../../shell/ai/ai-messages.ts';
import { finalizationChangeText, summarizeReplacement } from './ai-sentence.ts';
import { finalizedEntryText, updateChangelogText } from './change-log.ts';
import { generateStructuralChangelog } from './change-text.ts';
import { applyImportedChangeHistory, IMPORT_NOTE } from './imported-history.ts';
import { hasDivergedFromParent } from './step-diff.ts';

/** "a b:new": the step a saying "a", and the step b saying "new". */
const steps = (spelled: string) =>
  spelled
    .split(' ')
    .filter(Boolean)
    .map((one) => ({ id: one.split(':')[0], instruction: one.split(':').at(-1) }));

// Steps are numbered by their place in the new list: x replaces c, which was third, but stands
// fourth behind d. A change of case alone, or a new id on the same text, is no change. Up to four
// edits are named by number, five are only counted.
test.each([
  ['', '', 'Updated the document.'],
  ['a:Go', 'a:gO', 'Updated the document.'],
  ['a b', 'a x:b', 'Updated the document.'],
  ['a b', 'b a', 'Reordered the steps.'],
  ['a b c d e f', 'a b d x e f', 'Replaced step 4.'],
  ['a b c d e f', 'a b d e x f', 'Added a step (step 5); removed 1 step.'],
  ['a b c d', 'a b c x', 'Replaced the last step.'],
  ['a b c', 'x y c', 'Replaced 2 steps.'],
  ['a b c d e', 'a:1 b:2 c d e:5 x y', 'Edited step 1, 2 and 5; added 2 steps.'],
  ['a b c d e', 'a:1 b:2 c:3 d:4 e:5', 'Edited 5 steps.'],
  ['a:1 a:2', 'a:1 x:2', 'Updated the document.'],
])('"%s" to "%s" reads "%s"', (before, after, sentence) => {
  expect(generateStructuralChangelog(steps(before), steps(after)).change).toBe(sentence);
});

// Null counts as an empty list, and the 7, which is no step record, still counts as one step.
test('a new title or overview is told, an emptied or merely padded one is not', () => {
  const told = (headings: object) => generateStructuralChangelog(null, [7], headings).change;
  expect(told({ newTitle: 'B', newOverview: 'b' })).toBe(
    'Renamed the document; added a step (step 1); updated the overview.',
  );
  // The padded title equals the old one once trimmed, and the emptied overview is left out, so
  // only the added step remains.
  expect(told({ oldTitle: 'A', newTitle: ' A ', oldOverview: 'a', newOverview: '' })).toBe('Added a step (step 1).');
  // A lone step with a blank instruction does not count as a departure from the parent.
  expect(hasDivergedFromParent(steps('a'), [{ instruction: ' ' }])).toBe(false);
});

/**
 * A client in the shape the asker expects. It keeps each prompt and gives the same reply every
 * time.
 */
function modelSaying(text: string, stop_reason: string | null = null) {
  const prompts: string[] = [];
  async function create({ messages }: MessageRequest) {
    prompts.push(String(messages[0]?.content));
    return { content: [{ type: 'text', text }], stop_reason, usage: {} };
  }
  return { prompts, client: { messages: { create } } };
}

test('the model is shown only what changed, and what is no answer gives way to the plain sentence', async () => {
  const revision = {
    oldSteps: steps('a:same b:old'),
    newSteps: steps('a:same b:new'),
    title: 'Vat',
    oldTitle: 'Vat',
    aiChangelog: true,
  };
  const { client, prompts } = modelSaying('{"text": "Changed the rinse."}');
  expect(await finalizationChangeText({ ...revision, client })).toBe('Changed the rinse.');
  // Blank lines part the prompt into instructions, title and changes, so the slice drops the
  // instructions. Step a is the same on both sides and must not show up.
  expect(prompts[0]?.split('\n\n').slice(1, 3)).toEqual([
    'DOCUMENT: Vat',
    'CHANGES:\nEDITED step 2:\n  OLD: old\n  NEW: new',
  ]);
  // A blank reply and an apology are both refused, which makes the request fail and brings up the
  // plain sentence.
  for (const none of [modelSaying(' '), modelSaying('I’m sorry, I can’t help with that.')]) {
    expect(await finalizationChangeText({ ...revision, ...none })).toBe('Edited step 2.');
  }
});

// In the third row a run was blurred already, but a second one joins it, so the old text holds a
// new secret. In the last row the blurred run stays as it was and only the open text differs.
test.each([
  ['a:hunter2', 'a:███', false],
  ['a:hunter2', 'x:[redacted]', false],
  ['a:███,hunter2', 'a:███,███', false],
  ['a:███,old', 'a:███,new', true],
])('from "%s" to "%s" the model is asked: %s', async (before, after, asked) => {
  const { client, prompts } = modelSaying('{"text": "Said by the model."}');
  await summarizeReplacement({ client, oldSteps: steps(before), newSteps: steps(after) });
  // The sentence is ignored on purpose: what counts is whether the old text was sent to the model.
  expect(prompts.length > 0).toBe(asked);
});

test('a restored version goes on saying where it came from, once', () => {
  const said = finalizedEntryText({ change: 'Restored from v1.2' }, 'Edited step 2.');
  // The second call gets the result of the first as its current text, finds the generated sentence
  // in it and adds nothing.
  expect([said, finalizedEntryText({ change: said }, 'Edited step 2.')]).toEqual(
    Array(2).fill('Restored from v1.2 — Edited step 2.'),
  );
});

test('an entry without an id is found by its label, one with another id is not', () => {
  // Both entries bear the label 1.0, but the second belongs to another version by its id, and an
  // id outweighs the label.
  const changelog = [{ version: '1.0' }, { version: '1.0', version_id: 'other' }];
  expect(updateChangelogText({ tipManifest: { changelog }, versionId: 'mine', version: '1.0', change: 'New' })).toEqual(
    {
      changelog: [{ version: '1.0', change: 'New' }, changelog[1]],
    },
  );
});

test('an imported history is kept for the record and mentioned once', () => {
  const document = { changelog: [{ version: '1.0', change: 'First.' }], source_changelog_raw: ' Rev A ' };
  const options = { stashProvenance: true, now: '2026-01-01T00:00:00.000Z' };
  // The raw text is put back, as if the same document were imported a second time; the note must
  // not be appended twice.
  const again = { ...applyImportedChangeHistory(document, options), source_changelog_raw: 'Rev A' };
  expect(applyImportedChangeHistory(again, options)).toEqual({
    changelog: [{ version: '1.0', change: `First. ${IMPORT_NOTE}` }],
    provenance: { source_changelog_raw: 'Rev A', imported_at: options.now },
  });
  // With no entry to carry the note and no wish to keep the raw text, there is nothing to store.
  expect(applyImportedChangeHistory({ source_changelog_raw: 'Rev A' }, { stashProvenance: false })).toEqual({});
});
