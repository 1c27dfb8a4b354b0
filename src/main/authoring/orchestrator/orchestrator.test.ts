/*
 * Runs processDocument from source text to finished SOP, with a scripted model that answers by a
 * function of the request, or with no model, where the form of the lines decides. The write helper
 * supplies the same settings and details each time, and textsOf reduces an SOP to one string per
 * step, section headings included. Scripted replies refer to the source by piece numbers, counted
 * from 1 over headings and sentences alike. The tests go from short texts answered in one request
 * to long ones that are written in portions, with a separate request for the title and other
 * details.
 */
import { expect, test } from 'vitest';
import { startAiClient } from '../../../../test/support/ai-client.ts';
import { type ModelReply, says, startScriptedModel, stepsFor } from '../../../../test/support/scripted-model.ts';
import { stepsOf } from '../../../shared/manifest.ts';
import { WRITTEN_BY_RULE } from '../../../shared/prompt-kinds.ts';
import { estimateStepCount, type Orchestration, processDocument } from './orchestrator.ts';

/**
 * With these settings the system prompt has to hold both "German" and "CHANGE HISTORY", which a
 * test below looks for.
 */
const STYLE = { language: 'de', generateHints: false, detectChangelog: true, print() {} };
/**
 * A fixed creation time makes the date in the changelog, 2026-03-05, predictable.
 */
const DETAILS = { author: 'Ada', department: 'Plant', createdAt: '2026-03-05T10:00:00.000Z' };

/**
 * Without a model setting the SOP is written by rule. What is passed in `more` is spread last and
 * so wins over the defaults.
 */
async function write(text: string, model?: Parameters<typeof startAiClient>[0], more: Partial<Orchestration> = {}) {
  const { client } = await startAiClient(model);
  return processDocument(text, { ...STYLE, ...DETAILS, client, ...more });
}

/**
 * The trim takes away the blank that an empty note would leave, so a step without notes equals its
 * bare instruction.
 */
const textsOf = (sop: object) => stepsOf(sop).map(({ instruction, notes }) => `${instruction} ${notes}`.trim());
const linesFor = (count: number) => Array.from({ length: count }, (_, at) => `Turn knob${at} until gauge${at} rests.`);
const numbered = (count: number) =>
  Array.from({ length: count }, (_, at) => `${at + 1}. Turn knob${at} left`).join('\n');

// A list number can follow "Step", stand before a bracket or stand alone before its text, but 2024
// is not taken for one. The 7 with no text on its line adds nothing, and a text of nothing but
// line breaks still gives 1.
test.each([
  ['Step 1: a\n\n  2) b\n3 c\n2024 d', 3],
  ['7\n8. a', 1],
  ['\n'.repeat(200_000), 1],
])('the estimate of steps: %#', (text, count) => {
  expect(estimateStepCount(text)).toBe(count);
});

test('by rule, the form of the lines decides', async () => {
  const sop = await write(
    `[Author note: hurry]\n--- pump.docx ---\n## Pump care\nWarning: The pipe is hot.\nGet gloves. Get a key.
1. Close valve 2. Then wait.\n\n[SCREENSHOT 1]\n\n\n[SCREENSHOT 2]\n\n2. Repeat step 3. Slowly.\n- Rinse. Dry.`,
  );
  expect(sop).toMatchObject({ title: 'Pump care', author: 'Ada', warnings: [WRITTEN_BY_RULE, 'The pipe is hot.'] });
  // The "2." inside a line starts no step. The warning stands in the list of warnings and also in
  // the notes of the step that follows it. The second picture, set apart by blank lines, becomes a
  // step with a standard instruction.
  expect(textsOf(sop)).toEqual([
    'Close valve 2. Then wait. Warning: The pipe is hot.\nGet gloves. Get a key.\n[SCREENSHOT 1]',
    'Do what this picture shows. [SCREENSHOT 2]',
    'Repeat step 3. Slowly. - Rinse. Dry.',
  ]);
  // An SOP needs at least one step, so a text that is only a heading, or a heading with a fact,
  // becomes the instruction itself. The overview stays empty then, or the fact would be told
  // twice.
  expect(textsOf(await write('--- a.md ---\n# Only a heading'))).toEqual(['Only a heading']);
  expect(await write('# Parts\nValve | 2')).toMatchObject({
    overview: '',
    steps: [{ instruction: 'Parts\nValve | 2' }],
  });
  // A heading without a number is a row over the steps, while the numbered one below it is itself
  // a step and takes the plain line as its note.
  const parent = await write('Pump\nOwner: Ines\n## Draining\n### 1. Open it\nSlowly.');
  expect(textsOf(parent)).toEqual(['Draining', 'Open it Slowly.']);
});

test('a step that the text means by its number is quoted, wherever that is said', async () => {
  // Both sections have a step 1, so the number alone is ambiguous. The piece in braces decides:
  // "Open V-1." is 3, "Pump." is 5, and "Rinse." and "Wait." are 6 and 7.
  const source = ['Gloves until step 2 is done!', '## Vat', '1. Open V-1.', '## Wash', '1. Pump.', '2. Rinse. Wait.'];
  const steps = [
    { instruction: 'Pump, then go back to [STEP 1 {3}].', from: [5] },
    { instruction: 'Rinse the vat.', notes: 'Repeat [STEP 1 {5}] if need be, not [STEP 9 {99}].', from: [6, 7] },
  ];
  const answer = { title: 'From [STEP 1 {5}] on', overview: 'Ends with [STEP 2 {6}].', elsewhere: [1], steps };
  const model = await startScriptedModel(() => says({ ...answer, warnings: ['Gloves until [STEP 2 {6}]!'] }));
  const sop = await write(source.join('\n'), model.setting);
  // The quoted step contains a mark of its own. Inside a quotation that mark shrinks to its bare
  // number, so quotations do not nest.
  expect(sop.title).toBe('From “Pump, then go back to 1” on');
  expect(sop).toMatchObject({ overview: 'Ends with “Rinse the vat”.', warnings: ['Gloves until “Rinse the vat”!'] });
  // No model step names piece 3, so the source line is quoted for it. Piece 99 does not exist, and
  // the plain 9 remains.
  expect(textsOf(sop).slice(-2)).toEqual([
    'Pump, then go back to “Open V-1”.',
    'Rinse the vat. Repeat “Pump, then go back to 1” if need be, not 9.',
  ]);
});

test('by rule, only steps whose numbers come once are quoted', async () => {
  const source = '## Wash it\n1. Pump.\n2. Rinse.\n3. Repeat steps 1 to 2 with acid, and see step 9.';
  const quoted = 'Repeat steps 1 to 2 (“Pump” – “Rinse”) with acid, and see step 9.';
  expect(textsOf(await write(source)).at(-1)).toBe(quoted);
  // The added section brings a second step 1. The range 1 to 2 is no longer clear, so the whole
  // quotation is dropped and the sentence stays as written.
  expect(textsOf(await write(`${source}\n## Dry it\n1. Blow.`))).toContain(quoted.replace(/ \(.*\)/, ''));
  const labelled = 'Step 1: Pump.\nStep 2: Rinse.\nStep 3: Repeat step 1.';
  expect(textsOf(await write(labelled)).at(-1)).toBe('Repeat step 1 (“Pump”).');
  // Step 3 is the line with index 2, hence knob2. It has to be found although almost 400 steps lie
  // between it and the sentence that names it.
  const long = [...linesFor(400).map((line, at) => `${at + 1}. ${line}`), '401. Repeat step 3.'];
  expect(textsOf(await write(long.join('\n'))).at(-1)).toBe('Repeat step 3 (“Turn knob2 until gauge2 rests”).');
});

test('a command from a file has lost the blank by which it was told from a heading', async () => {
  // The blank before "#" is what keeps these lines from being read as headings. Pieces 3 and 4 are
  // named by the step and piece 5 is put back from the source, yet the expected notes have no
  // leading blank in either case.
  const steps = [{ instruction: 'Mount it.', notes: '# mount -a\n # sync', from: [2, 3, 4] }];
  const model = await startScriptedModel(() => says({ steps }));
  const sop = await write('## Disks\nMount it.\n # mount -a\n # sync\n # sleep 1', model.setting);
  expect(stepsOf(sop).at(-1)).toMatchObject({ notes: '# mount -a\n# sync\n# sleep 1' });
});

test('only the fields that were asked for are taken from the model', async () => {
  // The bare 5 is no step and falls away. Step number, path, author, dates and version are offered
  // by the reply but must not reach the SOP; the whole object is compared, so an extra field would
  // fail the test.
  const steps = [5, { step_number: 9, instruction: 'Open', frame_path: '/etc/passwd', from: [1] }];
  const dates = { created_at: '2099-01-01', version: '7.3', changelog: [{ version: '7.3', change: 'All' }] };
  const answer = { id: 'SOP-001', title: 'T', author: 'Eve', steps, history: [2], ...dates };
  const model = await startScriptedModel(() => says(answer));
  expect(await write('Open\n0.9', model.setting)).toEqual({
    title: 'T',
    overview: '',
    author: 'Ada',
    department: 'Plant',
    warnings: [],
    created_at: DETAILS.createdAt,
    version: '1.0',
    changelog: [{ version: '1.0', date: '2026-03-05', change: 'Initial document created.' }],
    steps: [{ step_number: 1, instruction: 'Open', notes: '', image_caption: '' }],
    source_changelog_raw: '0.9',
  });
  expect(model.requests.map(({ system }) => /German.*CHANGE HISTORY/s.test(system))).toEqual([true]);
});

// The reasons are told apart: a reply stopped at its token limit was cut off, one without usable
// steps or with a refusal did not turn the text into steps, and plain prose could not. The refusal
// fails even though it carries a step.
test.each<[ModelReply, string]>([
  [says('{"tags": ["a"], "steps": [{"instruction": "Op', 'max_tokens'), 'was cut off'],
  [says([{ words: 'Open the valve' }]), 'did not turn this into steps'],
  [says({ title: 'T', steps: [] }), 'did not turn this into steps'],
  [says({ steps: [{ instruction: 'No' }] }, 'refusal'), 'did not turn this into steps'],
  [says('I would rather not.'), 'could not turn this into steps'],
])('a reply that is no SOP fails: %#', async (reply, sentence) => {
  const model = await startScriptedModel(() => reply);
  await expect(write('Open the valve', model.setting)).rejects.toThrow(sentence);
});

test('a heading is written in the language of its steps, and what explains keeps its place', async () => {
  // Piece 1 gets new words for its heading, while the bare 3 gives none, so "Info" stays as the
  // source has it.
  const headings = [{ number: 1, text: 'Check' }, 3];
  const model = await startScriptedModel((request) => {
    if (request.text.includes('THE WRITTEN STEPS')) return says({ title: 'T', elsewhere: [4] });
    return says({ headings, explains: [4], steps: stepsFor(request).filter(({ from }) => from[0] !== 4) });
  });
  const sop = await write(
    ['## Prüfen', 'Open it.', '## Info', 'Er ist alt.', ...linesFor(500)].join('\n'),
    model.setting,
  );
  // Piece 4 explains and stands before the first step of its section, so it becomes that step's
  // note. It stays there although the details reply lists it as told elsewhere.
  expect(textsOf(sop).slice(0, 4)).toEqual(['Check', 'Open it.', 'Info', `${linesFor(1)} Er ist alt.`]);
});

test('the model’s words for a heading cost no figure, sentence or picture, and what explains stays in its place', async () => {
  const source = [
    '## Vat',
    'Open it.',
    '2. Kalt 5 °C',
    '3. Erst warten! Dann gehen',
    '4. Warm 90 °C',
    '[SCREENSHOT 1]',
  ];
  const words = ['Cold at 5 °C', 'Wait first!', 'Then go', 'Warm', 'A picture'];
  // The words belong to pieces 3 to 7 in order; 4 and 5 are the two sentences of one line.
  const headings = words.map((text, at) => ({ number: at + 3, text }));
  const steps = [{ instruction: 'Open it.', from: [2] }];
  const model = await startScriptedModel(() =>
    says({ title: 'Vat', elsewhere: [1, 8], explains: [8], headings, steps }),
  );
  const sop = await write([...source, 'Lid | steel'].join('\n'), model.setting);
  // "Cold at 5 °C" keeps its figure and is accepted. "Warm" has lost the 90, so the source line
  // returns with its number, and the picture's marker is not replaced by words. Piece 8 explains,
  // so it stays as a note although it is also listed as told elsewhere.
  expect(textsOf(sop)).toEqual([
    'Open it.',
    'Cold at 5 °C',
    'Wait first! Then go',
    '4. Warm 90 °C',
    'Do what this picture shows. [SCREENSHOT 1]\nLid | steel',
  ]);
});

test('the owner whom a document names is told also when the SOP has another author', async () => {
  // The reply counts piece 1 as told elsewhere, but the name is only in its author field. That
  // field gives way to Ada, so the fact has to go to the overview or the owner would be lost.
  const answer = { author: 'Ines', elsewhere: [1], steps: [{ instruction: 'Open it.', from: [2] }] };
  const model = await startScriptedModel(() => says(answer));
  const sop = await write('Owner | Ines\n1. Open', model.setting);
  expect(sop).toMatchObject({ author: 'Ada', overview: 'Owner: Ines' });
});

const TANK = 'Couper le courant\nVider le réservoir\nFermer la vanne\nSalut, Inès';

test('the pieces that no step names are asked for, and their steps go to their places', async () => {
  const steps = [
    { instruction: 'Cut the power.', from: [1] },
    { instruction: 'Close the valve.', from: [3] },
  ];
  // The second reply also brings a step for piece 1, which was not asked for, and it must not
  // appear. Nobody names piece 4 even now, so the greeting is put back as a note in the source's
  // words.
  const recovered = [
    { instruction: 'Drain the tank.', from: [2] },
    { instruction: 'Cut the power first.', from: [1] },
  ];
  const model = await startScriptedModel((_, at) => says(at === 0 ? { steps } : { steps: recovered }));
  expect(textsOf(await write(TANK, model.setting))).toEqual([
    'Cut the power.',
    'Drain the tank.',
    'Close the valve. Salut, Inès',
  ]);
  expect(model.requests[1]?.text).toContain('THE MISSING PIECES: 2, 4');
});

test('an answer without numbers is asked for them once, and fails when it has none even then', async () => {
  const steps = ['Cut the power.', 'Drain the tank.', 'Close the valve, and greet Inès.', 'Be glad.'];
  // The second reply holds just the numbers, matched to the steps by position. "Be glad." comes
  // from no piece and is dropped.
  const numbers = [{ from: [1] }, { from: [2] }, { from: [3, 4] }, { from: [] }];
  const model = await startScriptedModel((_, at) => says({ steps: at === 0 ? steps : numbers }));
  expect(textsOf(await write(TANK, model.setting))).toEqual(steps.slice(0, 3));
  expect(model.requests).toHaveLength(2);
  // This model repeats its answer without numbers. Exactly two requests show that the question is
  // not put a third time.
  const other = await startScriptedModel(() => says({ steps }));
  await expect(write(TANK, other.setting)).rejects.toThrow('from which lines');
  expect(other.requests).toHaveLength(2);
});

test('a large text is numbered and versioned here, whatever the model says', async () => {
  // Requests for portions begin with START_NUMBER and are refused here, so the 41 steps come from
  // the lines by rule. Only the request for the details gets an answer, and of that the title is
  // taken but not the version.
  const model = await startScriptedModel(({ text }) =>
    text.startsWith('START_NUMBER') ? says('I would rather not.') : says({ title: 'T', version: '7', steps: [{}] }),
  );
  const sop = await write(numbered(41), model.setting);
  expect(sop).toMatchObject({ title: 'T', version: '1.0', changelog: [{ date: '2026-03-05' }] });
  expect(stepsOf(sop).at(-1)).toMatchObject({ step_number: 41, instruction: 'Turn knob40 left' });
});

test('without its details a large text fails', async () => {
  // This model answers the request for the details with a list of steps as well. A title is not
  // made up in its place; the whole run fails.
  const model = await startScriptedModel((request) => says(stepsFor(request)));
  await expect(write('word '.repeat(3001), model.setting)).rejects.toThrow('did not return the document details');
});

test('a text whose answer is cut off is written portion by portion, and these in halves', async () => {
  const lines = Array.from({ length: 30 }, (_, at) =>
    `・バルブ${at}を開けて、圧力計を確認してください。`.padEnd(90, '注'),
  );
  const asked: number[] = [];
  const model = await startScriptedModel((request) => {
    const steps = stepsFor(request);
    asked.push(steps.length);
    if (request.text.includes('THE WRITTEN STEPS')) return says({ title: '手順' });
    return steps.length > 20 ? says([], 'max_tokens') : says(steps);
  });
  const sop = await write(lines.join('\n'), model.setting);
  expect(stepsOf(sop).map(({ instruction }) => instruction)).toEqual(lines);
  // The whole text is tried first with its 30 lines, then once more as a single portion. Both are
  // cut off, since this model stops above 20 steps, and after halving the answers fit.
  expect(asked.slice(0, 2)).toEqual([30, 30]);
});

test('half a portion is told of the heading that it goes on under, not of the one before it all', async () => {
  const under: (string | undefined)[] = [];
  const model = await startScriptedModel((request) => {
    if (request.text.includes('THE WRITTEN STEPS')) return says({ title: 'T' });
    const steps = stepsFor(request);
    // Requests that are cut off return before the push, so the list holds just the halves that
    // were written.
    if (steps.length > 90) return says([], 'max_tokens');
    under.push(/(?<=^IT STANDS UNDER: ).+/m.exec(request.text)?.[0]);
    return says(steps);
  });
  await write(['## Left', ...linesFor(10), '## Right', ...linesFor(140)].join('\n'), model.setting);
  // "## Left" is piece 1 and its ten lines are 2 to 11, so "## Right" is piece 12. The cut falls
  // among its 140 lines, and the second half has to be told of piece 12 rather than piece 1.
  expect(under).toEqual([undefined, '{12} ## Right']);
});

test('a long file does not go on under the last heading of the file before it', async () => {
  // Plain lines under a numbered heading would become notes of its step. The mark of the second
  // file ends that section, so its 500 lines have to be steps of their own.
  const lines = linesFor(500);
  const sop = await write(['--- a.md ---', '## 1. Oil it', 'One drop.', '', '--- b.txt ---', ...lines].join('\n'));
  expect(textsOf(sop).slice(-500)).toEqual(lines);
});

test('a step that goes on in the next portion is one, and a step that comes again is another', async () => {
  // The numbered heading is the one step and its 500 lines are notes, joined again across the
  // portions. Below, the heading has no number, so each of the 1400 equal lines is a step, and
  // equal wording must not merge them.
  const long = await write(['## 1. Set the knobs', ...linesFor(500)].join('\n'));
  expect(stepsOf(long)).toMatchObject([{ instruction: 'Set the knobs', notes: linesFor(500).join('\n') }]);
  const again = await write(`## Install\n${'Click Next.\n'.repeat(1400)}`);
  expect(stepsOf(again)).toHaveLength(1400);
});
