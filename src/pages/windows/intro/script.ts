// What the walkthrough says, and when. Times are seconds from its start.

export const DURATION = 36;

/**
 * A stretch of the film with its words. The player enters it at start, or at still when motion is
 * reduced.
 */
export interface Chapter {
  start: number;
  /**
   * Equals the start of the next chapter, so there is no gap between two chapters; the last one
   * ends at DURATION.
   */
  end: number;
  /** The one moment that stands for the chapter when the system asks for reduced motion. */
  still: number;
  label: string;
  eyebrow: string;
  title: string;
  line: string;
}

/**
 * Stands by itself so that chapterOf has a chapter to fall back on when its lookup finds nothing,
 * as for index -1.
 */
const FIRST: Chapter = {
  start: 0,
  end: 7,
  still: 5.5,
  label: 'Capture',
  eyebrow: 'WELCOME TO OSTREL',
  title: 'Hover. Capture. Then click.',
  line: 'Capture the screen before each action. Ostrel takes it from there.',
};

/**
 * Must stay in rising order of start, because chapterIndexAt searches from the back. Each still
 * has to lie before its chapter's end, except the last: turn works out the current chapter from
 * the time, so a still of 15 in the second chapter would count as the third, and the next step
 * would skip one.
 */
export const CHAPTERS: readonly Chapter[] = [
  FIRST,
  {
    start: 7,
    end: 15,
    still: 14.7,
    label: 'Repeat',
    eyebrow: '01 / CAPTURE AS YOU GO',
    title: 'Next action. Same rhythm.',
    line: 'Hover → Ctrl + D or Ctrl + L → click. Repeat for each step.',
  },
  {
    start: 15,
    end: 26,
    still: 25.5,
    label: 'Process',
    eyebrow: '02 / SUBMIT WHEN YOU’RE DONE',
    title: 'Your captures become instructions.',
    line: 'Submit once. Get ordered steps, generated instructions and auto-cropped screenshots.',
  },
  {
    start: 26,
    end: 31,
    still: 30.5,
    label: 'Keep',
    eyebrow: '03 / YOURS TO KEEP',
    title: 'Knowledge you can build on.',
    line: 'Organized, versioned and kept in storage you own.',
  },
  {
    start: 31,
    end: DURATION,
    still: DURATION,
    label: 'Share',
    eyebrow: '04 / SHARE IT',
    title: 'Hand off the know-how.',
    line: 'Export to PDF, Word or a web page. Ready for the next person.',
  },
];

/** Each lasts until the time beside it. */
const CAPTIONS: [until: number, text: string][] = [
  [2.5, 'Hover over the action you’re about to take.'],
  [4.35, 'Capture the screen before you click.'],
  [7, 'Now click, and move to your next action.'],
  [8.6, 'Hover over the next action.'],
  [10.4, 'Capture again. The second screenshot joins the first.'],
  [11.9, 'Then click. Keep doing your work.'],
  [14.2, 'One more capture, before the next click.'],
  [15, 'Three actions. Three screenshots, in order.'],
  [17.4, 'Finished? Submit your captures for processing.'],
  [19, 'Ostrel processes the whole sequence.'],
  [21, 'Screenshots crop to the parts that matter.'],
  [24.5, 'Generated instructions join each numbered screenshot.'],
  [26, 'Your guide waits in Review. Approve it to add it to your library.'],
  [29, 'Improve it over time. Earlier versions stay kept.'],
  [31, 'Your knowledge. Your storage. Your control.'],
];

/** The three things that the film's user does. `leaves` is when the mark of the click fades. */
export const ACTIONS = [
  {
    from: 0,
    hover: 1.45,
    capture: 3,
    click: 4.55,
    leaves: [6.8, 7.05],
    key: 'D',
    motif: 'folder',
    step: 'Open the project folder.',
  },
  {
    from: 7,
    hover: 8,
    capture: 9,
    click: 10.55,
    leaves: [11.35, 11.65],
    key: 'L',
    motif: 'switch',
    step: 'Enable the setting.',
  },
  {
    from: 11.5,
    hover: 12.1,
    capture: 12.8,
    click: 14.25,
    leaves: [15, 15.3],
    key: 'D',
    motif: 'arrow',
    step: 'Continue to the next step.',
  },
] as const;

/**
 * The union of the three literal entries, which `as const` keeps exact: key is 'D' or 'L', not
 * just a string.
 */
export type Action = (typeof ACTIONS)[number];

/**
 * A boundary belongs to the chapter that begins there: 6.9 gives 0 and 7 gives 1. The end of the
 * film, 36, still gives 4, and a time below 0 gives -1.
 */
export const chapterIndexAt = (t: number): number => CHAPTERS.findLastIndex(({ start }) => start <= t);

/** An index outside the film gives its first or last chapter. */
export const chapterOf = (index: number): Chapter => CHAPTERS[Math.min(index, CHAPTERS.length - 1)] ?? FIRST;

/**
 * The latest action to have begun wins, so at 11.5 the third takes over although the mark of the
 * second fades until 11.65. A time before 0 gives the first.
 */
export const actionAt = (t: number): Action => ACTIONS.findLast(({ from }) => from <= t) ?? ACTIONS[0];

/**
 * Takes the first caption whose until lies after t, so the list must stay in rising order. At 2.5
 * the second caption already shows. From 31 on none is left, and the fallback serves the whole
 * last chapter.
 */
export const phaseCaption = (t: number): string =>
  CAPTIONS.find(([until]) => t < until)?.[1] ?? 'PDF, Word or web. Ready for the next person.';
