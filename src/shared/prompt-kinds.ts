// What the program and its service agree on about requests to the AI model. A service without a model answers by
// rule, and for that it must know what a request is for, and where in the prompt its material stands.

export const PROMPT_HEADER = 'X-Ostrel-Prompt';

/** Each has its rule in service/ai/rule-table.ts. */
export type PromptKind =
  | 'screenshots'
  | 'overview'
  | 'document'
  | 'portion'
  | 'details'
  /** From which numbered pieces were these steps written? */
  | 'pieces'
  | 'reprocess'
  | 'translation'
  | 'duplicate'
  | VideoPromptKind;

/** "Screenshot 2 — captured in Mail - Inbox (mouse at 820, 450) — the user's remark: Sign it" */
export const LABEL_MARKS = Object.freeze({
  start: 'Screenshot ',
  app: ' — captured in ',
  title: ' - ',
  pointer: ' (mouse at ',
  /** Of a picture that has its step already. */
  described: ' — its step so far: ',
  note: " — the user's remark: ",
});

/** The headings of the two SOPs that are compared. */
export const PAIR_MARKS = Object.freeze({
  a: 'DOCUMENT A (the SOP being reviewed)',
  b: 'DOCUMENT B (the possible duplicate)',
});

export const COMPARED_BY_RULE = 'Compared by rule, without an AI model.';

export const WRITTEN_BY_RULE = 'Written by rule, without an AI model. Check every step.';

/** The step of a picture of which nothing else is known, written by rule. */
export const PICTURE_ALONE = 'Do what this picture shows.';

/** So does "In Mail, do what this picture shows." */
export const saysOnlyPicture = (instruction: string): boolean =>
  instruction.toLowerCase().endsWith(PICTURE_ALONE.toLowerCase());

/** The step of a screen about which nothing was said, written by rule. */
export const NOTHING_SAID = 'See the picture.';

export type VideoPromptKind =
  | 'video-region'
  | 'video-regions'
  | 'video-gap'
  | 'video-split'
  | 'video-hint'
  | 'video-frames'
  | 'video-clarity'
  | 'video-cleanup'
  | 'video-tasks'
  | 'video-head';

/** Where the material stands in the requests of a video import. */
export const VIDEO_MARKS = Object.freeze({
  /** "This excerpt (12-95 s) is where…" */
  region: 'This excerpt (',
  /** "=== Excerpt 2 (12-95 s)." */
  excerpt: '=== Excerpt ',
  /** "Stretch 12-95 s" */
  stretch: 'Stretch ',
  request: 'The request: ',
  said: '   said: ',
  lastSteps: 'Last steps written so far (do not repeat these):',
  /** "Frame 3 at 01:15. Narration around this moment: "…"" */
  frame: 'Frame ',
  narration: '. Narration around this moment: ',
  stepNote: ' (note: ',
  stepNarration: ' — narration: ',
});
