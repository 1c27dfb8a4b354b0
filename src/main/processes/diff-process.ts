// The lines that a process's history shows for one edit, written for people.

import { isUnsupportedStep, type Process, type ProcessStep } from '../../shared/process.ts';

/**
 * Changes to anything else, such as the author or the times, never show up in the lines.
 */
type Compared = Pick<Process, 'title' | 'department' | 'intro' | 'steps'>;

interface Keyed {
  key: string;
  /** From 1. */
  position: number;
  /** In quotation marks. */
  label: string;
  /** Null for all but notes. */
  text: string | null;
}

/**
 * The base decides which steps count as the same. An SOP goes by its lineage, so a new title
 * snapshot alone gives no line, and all SOPs without a lineage share one base. A note goes by its
 * trimmed title, an unsupported step by its type. The prefixes keep the kinds from matching each
 * other.
 */
function describe(step: ProcessStep): { base: string; name: string; text: string | null } {
  if (isUnsupportedStep(step)) return { base: `u:${step.type}`, name: step.title?.trim() || 'step', text: null };
  if (step.type === 'sop') {
    return { base: `s:${step.ref_lineage_id ?? 'x'}`, name: step.title_snapshot.trim() || 'SOP', text: null };
  }
  const title = step.text_title.trim();
  return { base: `t:${title}`, name: title || 'note', text: step.text_body };
}

/**
 * Steps with the same base are told apart by counting. Two uses of SOP A become “s:A#0” and
 * “s:A#1”, so dropping one of them removes the second key, whichever of the two was taken out.
 */
function keyed(steps: ProcessStep[]): Map<string, Keyed> {
  const seen = new Map<string, number>();
  return new Map(
    steps.map((step, index) => {
      const { base, name, text } = describe(step);
      const earlier = seen.get(base) ?? 0;
      seen.set(base, earlier + 1);
      const key = `${base}#${earlier}`;
      return [key, { key, position: index + 1, label: `“${name}”`, text }];
    }),
  );
}

/** The indexes of one longest rising run among different numbers. Of equally long ones, the earliest. */
export function lisIndices(values: readonly number[]): Set<number> {
  interface Run {
    index: number;
    value: number;
    before?: Run;
  }
  // For each length, the runs of that length in the order of their ends. Their last values fall.
  const ofLength: Run[][] = [];
  for (const [index, value] of values.entries()) {
    // The last run of each length has the smallest end, so looking at that one tells whether the
    // value can extend any run of the length. If it extends none, the index is -1 and the value
    // starts a run of its own.
    const longest = ofLength.findLastIndex((runs) => (runs.at(-1)?.value ?? value) < value);
    // Takes the first run that fits, not the one with the smallest end. For 2 1 3, the 3 follows
    // the 2, and the indexes 0 and 2 are kept.
    const before = ofLength[longest]?.find((run) => run.value < value);
    const longer = ofLength[longest + 1] ?? [];
    longer.push({ index, value, before });
    ofLength[longest + 1] = longer;
  }
  const kept = new Set<number>();
  // The first of the longest runs is the one that ended earliest. It is followed back to its
  // start; for no values at all the set stays empty.
  for (let run = ofLength.at(-1)?.[0]; run; run = run.before) kept.add(run.index);
  return kept;
}

/** Takes the pairs out of both sets. */
function takeRenamedNotes(removed: Set<Keyed>, added: Set<Keyed>): [was: Keyed, now: Keyed][] {
  // Compared without outer blanks, and in the order of the new steps.
  const addedByText = Map.groupBy(added, ({ text }) => text?.trim());
  return [...removed].flatMap((was): [Keyed, Keyed][] => {
    const text = was.text?.trim();
    // A note without text, or a step that is no note, never pairs up. Taking the match off its
    // list keeps two removed notes with the same text from claiming one added note.
    const now = text ? addedByText.get(text)?.shift() : undefined;
    if (!now) return [];
    removed.delete(was);
    added.delete(now);
    return [[was, now]];
  });
}

function diffSteps(priorSteps: ProcessStep[], nextSteps: ProcessStep[]): string[] {
  const [prior, next] = [keyed(priorSteps), keyed(nextSteps)];
  const removed = new Set(prior.values().filter(({ key }) => !next.has(key)));
  const added = new Set(next.values().filter(({ key }) => !prior.has(key)));
  const matched = [...prior.values()].flatMap((was) => {
    const now = next.get(was.key);
    return now ? [{ was, now }] : [];
  });
  // The matches are in the old order, so steps whose new positions rise have kept their order.
  // From “A B C D” to “B C D A” the new positions are 4 1 2 3: B, C and D stay, and only A is told
  // as moved.
  const stayed = lisIndices(matched.map(({ now }) => now.position));
  // Sorts in place, so it must be given a filtered copy. The indexes in stayed refer to the order
  // of matched itself.
  const inNewOrder = (pairs: typeof matched) => pairs.sort((a, b) => a.now.position - b.now.position);
  const moved = inNewOrder(matched.filter((_, index) => !stayed.has(index)));
  const edited = inNewOrder(matched.filter(({ was, now }) => was.text !== now.text));
  // Has to run before the lines are built, since it takes the renamed notes out of removed and
  // added. Otherwise they would be listed a second time.
  const renamed = takeRenamedNotes(removed, added);

  return [
    ...renamed.map(([was, now]) => `Renamed note ${was.label} → ${now.label}`),
    ...added.values().map(({ label, position }) => `Added ${label} at step ${position}`),
    ...moved.map(({ was, now }) => `Moved ${now.label} from step ${was.position} to ${now.position}`),
    ...removed.values().map(({ label, position }) => `Removed ${label} (was step ${position})`),
    ...edited.map(({ now }) => `Edited note ${now.label}`),
  ];
}

/**
 * An empty text counts as no value: from empty it is “Set”, to empty “Cleared”, and between two
 * others the wording passed in as changed.
 */
function diffField(field: string, changed: string, was: string, now: string): string[] {
  if (was === now) return [];
  if (now === '') return [`Cleared the ${field}`];
  return [`${was === '' ? `Set the ${field}` : changed} to “${now}”`];
}

/**
 * Heading and body are joined by a line break, so text that moves from one to the other still
 * counts as an edit.
 */
function diffIntro(was: Process['intro'], now: Process['intro']): string[] {
  // An intro that is there only for its unknown fields says nothing, like no intro.
  const [before, after] = [was, now].map((intro) =>
    intro?.heading || intro?.body ? `${intro.heading}\n${intro.body}` : '',
  );
  if (before === after) return [];
  if (!before) return ['Added an intro'];
  return [after ? 'Edited the intro' : 'Removed the intro'];
}

/**
 * Two equal inputs give an empty list.
 */
export function diffProcess(prior: Compared, next: Compared): string[] {
  return [
    ...diffField('title', 'Renamed', prior.title, next.title),
    ...diffField('department', 'Changed the department', prior.department, next.department),
    ...diffIntro(prior.intro, next.intro),
    ...diffSteps(prior.steps, next.steps),
  ];
}
