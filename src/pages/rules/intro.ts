// What the walkthrough's page and its host say to each other: three window events, and the page's control object.

export const STORY_ACTIONS = Object.freeze(['skip', 'capture', 'explore'] as const);

export type StoryAction = (typeof STORY_ACTIONS)[number];

export const storyEvent = (action: StoryAction): string => `ostrel:story-${action}`;

export interface StoryDemo {
  /** Chapters count from 0. */
  goTo(chapter: number): void;
  replay(): void;
  pause(): void;
  play(): void;
  seek(seconds: number): void;
  getState(): { time: number; chapter: number; playing: boolean };
  destroy(): void;
}

declare global {
  interface Window {
    OstrelStoryDemo?: StoryDemo;
  }
}
