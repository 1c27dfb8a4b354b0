// Typing, leaving, replies, failures and a colleague's saves in random order, through the real commands.
// Whatever happens, each word and photo ends in a file of its own SOP, unless the user was asked and gave it up.

import { expect, test, vi } from 'vitest';
import { capabilitiesOf } from '../../../../test/support/capabilities.ts';
import { fakeClock } from '../../../../test/support/fake-clock.ts';
import { type Mishap, modelLibrary } from '../../../../test/support/pages/model-library.ts';
import { fakeSop } from '../../../../test/support/pages/sample-library.ts';
import { seeded } from '../../../../test/support/seeded.ts';
import { createAppBridge } from '../../../shared/bridge-objects.ts';
import type { DocumentView } from '../../../shared/sop-view.ts';
import { beginEdit, cancelEditing, doneEditing, watchOpenSop } from '../../commands/edit.ts';
import { leavePlace, quitWithUnsaved, readerBack } from '../../commands/leave.ts';
import { openSop, selectSop } from '../../commands/open.ts';
import type { Answer } from '../../ui/question.ts';
import { createApp } from '../../windows/main/create-app.ts';
import { newPhotoPatch } from './steps.ts';

/**
 * Seeds tried for each of the two test cases; the loop ends sooner once five seeds have failed.
 */
const RUNS = 10_000;
const MOVES = 70;
const BIG_PICTURE = 'x'.repeat(2_000_000);
const MISHAPS: Mishap[] = ['refused', 'not sealed', 'request lost', 'reply lost'];

// Thousands of requests fail on purpose, and each would be logged.
vi.stubGlobal('console', { ...console, error() {} });

/**
 * Lists everything in a record that must not get lost: the words of each instruction, and each
 * picture as one piece. The big picture is left out because it begins with "x" and would look like
 * text from another SOP.
 */
function wordsOf(doc: DocumentView | null): string[] {
  const pieces = doc?.steps.flatMap((step) => [...step.instruction.split(' '), step.image_data ?? '']) ?? [];
  return pieces.filter((piece) => piece !== '' && piece !== BIG_PICTURE);
}

/**
 * Builds one page with its own model library and returns the function that plays the run. Random
 * choices here draw on the one generator made from `seed`, so a failure can be traced by its seed.
 */
function createWorld(seed: number, withColleague: boolean) {
  const random = seeded(seed);
  const pick = <T>(choices: T[]) => choices[Math.floor(random() * choices.length)];
  const sop = (id: string, image_data: string | null) =>
    fakeSop(id, id, { lineage_id: id, steps: [{ instruction: '' }, { image_data }] }).doc;
  const main = modelLibrary([sop('A', null), sop('B', BIG_PICTURE)]);
  const clock = fakeClock();
  const app = createApp(createAppBridge(main.kit), clock);
  const { openSop: open, dialogs, library } = app.stores;
  library.setCapabilities(capabilitiesOf('editor'));
  const failureRate = pick([0, 0.1, 0.5]) ?? 0;

  /** What must be in a file in the end. A word begins with the name of its SOP. */
  const mine = new Map<string, { openNo: number }>();
  // Words written by the colleague. Unlike `mine`, nothing the user confirms or undoes takes a
  // word out of here.
  const theirs = new Set<string>();
  const faults: string[] = [];
  let words = 0;
  let reportedUnsaved = false;

  const written = () => new Set([...main.files.values()].flatMap(wordsOf));
  // `there` defaults to a fresh look at all files on each call, so a word counts as kept in
  // whichever file it stands, a copy included.
  const missing = (wanted: Iterable<string>, there = written()) => [...wanted].filter((word) => !there.has(word));
  const giveUp = (given: string[]) => given.map((word) => mine.delete(word));
  const edit = () => app.editor.operations(open.get().openNo);

  // The counter is shared with the colleague, so no word occurs twice: A1, B2, A3. A word is
  // expected in a file only if the editor accepted it; a refused edit just uses up its number.
  function add(put: (word: string, doc: DocumentView) => boolean) {
    const { activeDoc, openNo } = open.get();
    const word = `${activeDoc?.lineage_id}${++words}`;
    if (activeDoc && put(word, activeDoc)) mine.set(word, { openNo });
  }

  main.onTold((channel, value) => {
    if (channel === 'unsaved-state') reportedUnsaved = value === true;
    if (value === 'discard' && missing(mine.keys()).length > 0) faults.push('the window closed on unsaved words');
  });
  watchOpenSop(app);

  // Confirming a question whose title starts with "Cancel" gives up all words of this opening,
  // even saved ones; any other confirmation gives up only those not in a file yet. This happens
  // before the answer is passed on, because the answer may close the window and the check for
  // "discard" must not count them.
  function answer(given: Answer) {
    const [question] = dialogs.get().questions;
    const thisEdit = [...mine].filter(([, { openNo }]) => openNo === open.get().openNo).map(([word]) => word);
    if (question && given === 'confirm')
      giveUp(question.request.title.startsWith('Cancel') ? thisEdit : missing(thisEdit));
    question?.answer(given);
  }

  function colleagueSaves() {
    const file = pick([...main.files.values()]);
    const first = file?.steps[0];
    if (!file || !first) return;
    const word = `${file.lineage_id}${++words}`;
    theirs.add(word);
    // Sometimes as a new version, which gives the same file another id.
    const id = random() < 0.1 ? `version-${words}` : file.id;
    // The old id goes first, so that a new version replaces the file instead of standing beside
    // it.
    main.files.delete(file.id ?? '');
    main.write({ ...file, id, steps: file.steps.with(0, { ...first, instruction: `${first.instruction} ${word}` }) });
  }

  // Here the words are looked up in the record after the undo, not in the files: what the undo
  // took out of the record is no longer expected anywhere.
  function undo() {
    const before = wordsOf(open.get().activeDoc);
    if (edit().undo()) giveUp(missing(before, new Set(wordsOf(open.get().activeDoc))));
  }

  const type = () =>
    add((word) => edit().patchStep('step-1', (step) => ({ instruction: `${step.instruction} ${word}` }), true));
  // The photo's data is the word itself, so `wordsOf` finds it like typed text. The last step is
  // read anew after the insertion, since `doc` is still the record from before it.
  const addPhoto = () =>
    add(
      (word, doc) =>
        edit().insertHere(doc.steps.length - 1, 'image') &&
        edit().patchStep(open.get().activeDoc?.steps.at(-1)?.id ?? '', newPhotoPatch(word)),
    );
  const anyId = () => pick([...main.files.keys()]) ?? '';
  const leaves = [readerBack, doneEditing, cancelEditing, leavePlace, quitWithUnsaved];

  const weighted: [number, () => unknown][] = [
    [14, type],
    [2, addPhoto],
    [2, undo],
    [22, () => main.runNext(random() < failureRate ? (pick(MISHAPS) ?? 'none') : 'none')],
    [22, () => main.deliver(random())],
    [12, () => clock.advance(pick([200, 700, 700, 4000]) ?? 0)],
    [3, () => void pick(leaves)?.(app)],
    [1, () => void openSop(app, anyId())],
    [5, () => void (open.get().activeId ? null : selectSop(app, anyId()).then(() => beginEdit(app)))],
    [5, () => answer(pick<Answer>(['confirm', 'cancel', 'extra']) ?? 'cancel')],
    [withColleague ? 4 : 0, colleagueSaves],
  ];
  // Each move is repeated as often as its weight, so a plain pick follows the weights: typing has
  // 14 of 88 chances when alone. A weight of 0 leaves the colleague out.
  const moves = weighted.flatMap(([weight, move]) => Array<() => unknown>(weight).fill(move));
  // `setImmediate` fires only after the waiting promise callbacks have run, so the page has
  // reacted before anything is checked.
  const settle = () => new Promise((resolve) => setImmediate(resolve));

  /** The folder behaves again, and the user tries once more whenever asked. */
  async function calmDown() {
    do {
      // A copy that a colleague replaces before it was ever opened leaves nothing to save into.
      answer(main.knows(open.get().activeId ?? '') ? 'extra' : 'confirm');
      main.runNext('none');
      main.deliver(0);
      await settle();
    } while (main.isBusy() || dialogs.get().questions.length > 0);
  }

  return async function run(): Promise<string[]> {
    // Not awaited: the opening needs replies that only the loop in `calmDown` brings, so waiting
    // here would block the run.
    void openSop(app, anyId());
    await calmDown();
    for (let count = 0; count < MOVES; count++) {
      await pick(moves)?.();
      await settle();
      // Between moves a word may be missing from the files, but only while the page's last report
      // says that there is unsaved work.
      if (!reportedUnsaved && missing(mine.keys()).length > 0) faults.push('the window could close on unsaved words');
    }
    await calmDown();
    // `calmDown` does not advance the clock, so leaving itself has to bring words that still wait
    // for a timer into a file.
    void leavePlace(app);
    await calmDown();

    if (open.get().activeId !== null) faults.push('the editor could not be left');
    faults.push(...missing(mine.keys()).map((word) => `lost my ${word}`));
    faults.push(...missing(theirs).map((word) => `lost the colleague’s ${word}`));
    for (const file of main.files.values()) {
      // Comparing one letter is enough because the lineage ids are "A" and "B", and a colleague's
      // new version keeps its lineage: "A12" may stand only in files of lineage "A".
      if (wordsOf(file).some((word) => word[0] !== file.lineage_id)) faults.push(`another SOP’s text is in ${file.id}`);
    }
    // After a lost reply nobody knows whose file it is, and a needless copy is the safe guess.
    if (!withColleague && !main.lostAReply() && main.files.size > 2)
      faults.push('a copy was made although nobody else wrote');
    return faults;
  };
}

test.for([
  { name: 'alone', withColleague: false },
  { name: 'while a colleague writes to the same files', withColleague: true },
])('nothing is lost in any order of events, $name', async ({ withColleague }) => {
  const failed: string[] = [];
  for (let seed = 1; seed <= RUNS && failed.length < 5; seed++) {
    const faults = await createWorld(seed, withColleague)();
    // The same fault can be noted after every move, so repeats are dropped from the message.
    if (faults.length > 0) failed.push(`seed ${seed}: ${[...new Set(faults)].join('; ')}`);
  }
  expect(failed).toEqual([]);
});
