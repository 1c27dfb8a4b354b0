// A recording's procedures and steps without a model: every stretch is one procedure, and what was said is the step.
// A request that is asked again has a note before or after its text, so all material is found by its marks.

import { NOTHING_SAID, VIDEO_MARKS, WRITTEN_BY_RULE } from '../../../shared/prompt-kinds.ts';
import { sentencesOf } from '../../../shared/source-lines.ts';
import { asJson, firstWords, lineAfter, type Rule } from '../prompt.ts';

const FILLER = new Set(
  `a about all also an and any are as at be bit but by can did do does for from get here how i in into is it just me my
  need now of on only or our part please procedure recording section show so step steps that the their them then there
  they this to untitled up us video want was we what when where which with you your`.split(/\s+/),
);

const SPAN = '(\\d+)-(\\d+) s';
const HEARD_LINE = /^\[([\d.]+)-([\d.]+)\] (.*)$/gm;
const STEP_LINE = /^(\d+)\. (?:\[\d+:\d\d\] )?(.*)$/gm;
const FRAME_LABEL = new RegExp(
  `^${VIDEO_MARKS.frame}(\\d+) at [\\d:]+${RegExp.escape(VIDEO_MARKS.narration)}(?:"(.*)"$)?`,
  's',
);

function spanAfter(mark: string, text: string) {
  const [, start = 0, end = 0] = new RegExp(`^${mark}${SPAN}`, 'm').exec(text) ?? [];
  return { start: Number(start), end: Number(end) };
}

/** The transcript also holds some speech from around the stretch. */
function wholeStretch(mark: string, text: string) {
  const { start, end } = spanAfter(mark, text);
  const inside = [...text.matchAll(HEARD_LINE)].filter(([, from, to]) => Number(to) > start && Number(from) < end);
  return { title: firstWords(inside.map((line) => line[3]).join(' ')), start, end };
}

const oneProcedure = (mark: string, text: string) => ({ procedures: [wholeStretch(mark, text)], detours: [] });

const region: Rule = ({ text }) => asJson({ ...oneProcedure(RegExp.escape(VIDEO_MARKS.region), text), notes: '' });

const regions: Rule = ({ text }) => {
  const excerpts = text.split(`\n${VIDEO_MARKS.excerpt}`).slice(1);
  const entries = excerpts.map((excerpt, at) => [`excerpt_${at + 1}`, oneProcedure('\\d+ \\(', excerpt)]);
  return asJson({ ...Object.fromEntries(entries), notes: '' });
};

function tellingWords(text: string): Set<string> {
  return new Set(text.toLowerCase().match(/\p{L}[\p{L}\p{N}]*/gu)).difference(FILLER);
}

const hint: Rule = ({ text }) => {
  const wanted = tellingWords(lineAfter(VIDEO_MARKS.request, text));
  const procedures = text.replaceAll(`\n${VIDEO_MARKS.said}`, ' ').matchAll(STEP_LINE);
  const matching = [...procedures].filter(([, , about = '']) => !tellingWords(about).isDisjointFrom(wanted));
  return asJson({ match: matching.map(([, number]) => Number(number)), why: 'Matched by shared words.' });
};

function heardIn(label: string): string[] {
  const sentences = sentencesOf(FRAME_LABEL.exec(label)?.[2] ?? '');
  return sentences.map((sentence) => sentence.trim()).filter(Boolean);
}

/**
 * Neighbouring screens hear the same speech, and each sentence is told once: as a step, or as a note to it when the next
 * screen does not hear it any more.
 */
const frames: Rule = ({ blocks: [instruction = '', ...labels] }) => {
  const used = new Set(Array.from(instruction.matchAll(/^- (.*)$/gm), ([, step = '']) => step));
  // Where a recogniser sets no full stop, what the last screen heard runs on into what this one hears.
  const untold = (sentence: string) => {
    const told = [...used].find((earlier) => `${sentence} `.startsWith(`${earlier} `)) ?? '';
    return sentence.slice(told.length).trim();
  };
  const steps = labels.flatMap((label, at) => {
    const frame = FRAME_LABEL.exec(label)?.[1];
    if (frame === undefined) return [];
    const [instruction = NOTHING_SAID, ...others] = heardIn(label).map(untold).filter(Boolean);
    const next = heardIn(labels[at + 1] ?? '');
    const notes = others.filter((sentence) => !next.includes(sentence));
    for (const sentence of [instruction, ...notes]) used.add(sentence);
    return { frame: Number(frame), skip: false, instruction, notes: notes.join(' ') };
  });
  return asJson({ steps });
};

function unchangedSteps(text: string) {
  return Array.from(text.matchAll(STEP_LINE), ([, number, line = '']) => {
    const [instruction = ''] = line.split(VIDEO_MARKS.stepNarration)[0]?.split(VIDEO_MARKS.stepNote) ?? [];
    return { from: [Number(number)], instruction, notes: '' };
  });
}

const clarity: Rule = ({ text }) => asJson({ procedures: [{ steps: unchangedSteps(text) }] });
const cleanup: Rule = ({ text }) => asJson({ steps: unchangedSteps(text) });
const tasks: Rule = ({ text }) => asJson({ procedures: [{ first: 1, last: unchangedSteps(text).length }] });

const head: Rule = ({ text }) => {
  const telling = unchangedSteps(text).find(({ instruction }) => instruction !== NOTHING_SAID);
  const title = firstWords(telling?.instruction) || 'Steps from a recording';
  return asJson({ title, purpose: '', overview: WRITTEN_BY_RULE, tags: [] });
};

const gap: Rule = () => asJson({ procedures: [], detours: [], notes: '' });
const split: Rule = ({ text }) => asJson({ tasks: [wholeStretch(VIDEO_MARKS.stretch, text)] });

export const VIDEO_RULES = Object.freeze({
  'video-region': region,
  'video-regions': regions,
  'video-gap': gap,
  'video-split': split,
  'video-hint': hint,
  'video-frames': frames,
  'video-clarity': clarity,
  'video-cleanup': cleanup,
  'video-tasks': tasks,
  'video-head': head,
});
