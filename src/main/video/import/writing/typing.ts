// One typing action that the recording caught in pieces becomes one step again. Two fields stay two steps.

import { type DraftStep, notesOf } from './steps.ts';

const TYPED =
  /(?<!\b(?:press|hit|tap|presses|hits) )\b(?:type|types|typing|enter|enters)\s+(?:the\s+(?:text|value|name)\s+)?(?:["“]([^"“”]+)["”]|["“']?(.+?)["”']?(?=\s+(?:in|into|and|then|as|for|on|under|to)\b|[,;]|\.?$))/di;
const TYPED_INTO =
  /^["”']?(?:,?\s+such as\s+["“][^"“”]*["”],?)?\s+(?:in|into|as|for|under)\s+(?:the\s+)?([^,;]+?)(?=\s+(?:in|on|of|at|under|and|then|to)\b|[,;]|\.?$)/i;
const FOCUS_ONLY =
  /^(?:click|select|tap)\s+(?:(?:in|into|on)\s+)?(?:the\s+)?([^,;]*?)\b(?:field|text box|textbox|box|input)(?:\s+(?:in|on|of|at|under)\s[^,;]*)?\.?$/i;
const NO_FIELD = /\b(?:check|tick|dialog|dialogue|message)[\s-]?$/i;
const FIELD_WORD = /\s*\b(?:field|text box|textbox|box|input)$/i;
const PRESS_ENTER = /^press\s+(?:enter|return)\b/i;
const MOST_PIECES = 3;

interface Typing {
  value: string;
  /** Where the value stands in the instruction. */
  at: number;
  /** Empty when the step does not say. */
  field: string;
}

const fieldName = (text = '') =>
  text
    .replace(/["“”']/g, '')
    .trim()
    .replace(FIELD_WORD, '')
    .toLowerCase();
const mayBeOneField = (a: string, b: string) => !a || !b || a === b;

function typingIn(instruction: string): Typing | null {
  const [, quoted, bare] = TYPED.exec(instruction)?.indices ?? [];
  const [from, to] = quoted ?? bare ?? [0, 0];
  const value = instruction.slice(from, to).trim();
  if (!value) return null;
  return { value, at: instruction.indexOf(value, from), field: fieldName(TYPED_INTO.exec(instruction.slice(to))?.[1]) };
}

const continues = (early: Typing, late: Typing) =>
  late.value.toLowerCase().startsWith(early.value.toLowerCase()) && mayBeOneField(early.field, late.field);

/** The field that an instruction puts the focus into, when it does nothing else. */
function focusedField(instruction: string): string | null {
  const name = FOCUS_ONLY.exec(instruction.trim())?.[1];
  return name === undefined || NO_FIELD.test(name) || /\b(?:and|then)\b/i.test(instruction) ? null : fieldName(name);
}

/** The later step's screen comes first: it shows the finished value. */
function asOneStep(a: DraftStep, b: DraftStep): DraftStep | null {
  const early = typingIn(a.instruction);
  const late = typingIn(b.instruction);
  if (!late) return null;
  const frames: DraftStep['frames'] = [...b.frames, ...a.frames];
  const notes = notesOf([a, b]);
  if (!early) {
    const field = focusedField(a.instruction);
    return field !== null && mayBeOneField(field, late.field) ? { ...b, frames, notes } : null;
  }
  if (early.value.length < 2 || late.value.length <= early.value.length || !continues(early, late)) return null;
  const whole = a.instruction.slice(0, early.at) + late.value + a.instruction.slice(early.at + early.value.length);
  const instruction = whole.replace(/\b(?:start|begin)\s+typing\b/i, (_, at) => (at === 0 ? 'Type' : 'type'));
  return { frames, instruction, notes };
}

export function foldOneActionSplits(steps: DraftStep[]): DraftStep[] {
  const folded: DraftStep[] = [];
  for (const step of steps) {
    const last = folded.at(-1);
    const joined = last && asOneStep(last, step);
    if (joined) folded.splice(-1, 1, joined);
    else folded.push(step);
  }
  return folded;
}

/** Whether the model may merge these. Steps before the first typing, such as a click or a shortcut, are not tested. */
export function isOneTypingAction(sources: DraftStep[]): boolean {
  const typings = sources.map(({ instruction }) => typingIn(instruction));
  const endsWithEnter = !typings.at(-1) && PRESS_ENTER.test(sources.at(-1)?.instruction.trim() ?? '');
  const pieces = typings.slice(typings.findIndex(Boolean), endsWithEnter ? -1 : undefined);
  const last = pieces.at(-1);
  return sources.length <= MOST_PIECES && !!last && pieces.every((piece) => piece && continues(piece, last));
}
