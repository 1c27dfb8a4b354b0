// The page around the film: its words, its controls, and the two ways on.

import { ChevronLeft, ChevronRight, Pause, Play } from 'lucide-react';
import { useEffect, useState } from 'react';
import { type StoryAction, storyEvent } from '../../rules/intro.ts';
import { useStore } from '../../state/store.ts';
import { Button, IconButton } from '../../ui/Button.tsx';
import { Film } from './film/Film.tsx';
import { progress } from './film/motion.tsx';
import type { Player } from './player.ts';
import { CHAPTERS, chapterIndexAt, chapterOf, DURATION, phaseCaption } from './script.ts';
import './Story.css';

/**
 * In seconds of the film: the moment at which the last drawings of `Sharing` have fully faded in.
 * Move the two together.
 */
const CHOICES_FROM = 34.2;
const TOAST_MS = 4200;

/**
 * Which chapter is marked, how far each bar is filled and which arrow is off all follow from the
 * player's time. Past chapters show full bars and later ones empty bars, since `progress` stops at
 * 0 and 1.
 */
function Controls({ player }: { player: Player }) {
  const { time, playing } = useStore(player);
  const current = chapterIndexAt(time);
  return (
    <footer className="story-controls">
      <div className="story-chapters">
        {CHAPTERS.map(({ label, start, end }, at) => (
          <button
            key={label}
            type="button"
            aria-label={`Play ${label} chapter`}
            aria-current={at === current || undefined}
            onClick={() => player.demo.goTo(at)}
          >
            <span>
              <i style={{ scale: `${progress(time, start, end).toFixed(4)} 1` }} />
            </span>
            {label}
          </button>
        ))}
      </div>
      <IconButton
        icon={ChevronLeft}
        label="Previous chapter"
        disabled={current === 0}
        onClick={() => player.turn(-1)}
      />
      <IconButton
        kind="soft"
        icon={playing ? Pause : Play}
        label={playing ? 'Pause animation' : 'Play animation'}
        onClick={player.pressPlay}
      />
      <IconButton
        icon={ChevronRight}
        label="Next chapter"
        disabled={current === CHAPTERS.length - 1}
        onClick={() => player.turn(1)}
      />
      <span className="story-time figure faint">
        00:{String(Math.floor(time)).padStart(2, '0')} / 00:{DURATION}
      </span>
    </footer>
  );
}

/**
 * Draws the words, the caption, the film and the choices from one number, the player's time; only
 * the toast has state of its own. The controls listen to the player themselves, as they also need
 * to know whether it is playing.
 */
export function Story({ player }: { player: Player }) {
  const time = useStore(player, (state) => state.time);
  // The title and the caption also serve as keys below, so a change of either mounts a new element
  // instead of altering the old one.
  const { eyebrow, title, line } = chapterOf(chapterIndexAt(time));
  const caption = phaseCaption(time);
  // Seen only when no host takes the page away.
  const [toast, setToast] = useState<{ text: string } | null>(null);
  // Each choice sets a new object, so even a repeated text runs this again: the cleanup drops the
  // old timer and the toast gets its full time anew.
  useEffect(() => {
    const timer = toast && setTimeout(() => setToast(null), TOAST_MS);
    return () => clearTimeout(timer ?? undefined);
  }, [toast]);

  function choose(action: StoryAction) {
    player.demo.seek(action === 'skip' ? DURATION : time);
    // Read after the seek, so that the event tells where the seek has left the film and not where
    // it was before.
    const { chapter, time: reached } = player.demo.getState();
    setToast({ text: `Demo: ${action === 'capture' ? 'capture' : 'explore'} selected.` });
    // Chapters count from 0 and the event's scenes from 1. `completed` needs the exact end of the
    // film; a choice made shortly before it does not count.
    window.dispatchEvent(
      new CustomEvent(storyEvent(action), { detail: { scene: chapter + 1, completed: reached === DURATION } }),
    );
  }

  return (
    <section className="story" aria-label="Ostrel animated introduction">
      <header>
        <span className="story-wordmark">
          Ostrel<span>.</span>
        </span>
        <span className="story-label figure faint">THE WORK BECOMES THE GUIDE</span>
        <span className="grow" />
        <Button kind="quiet" onClick={player.demo.replay}>
          Replay ↺
        </Button>
        <Button onClick={() => choose('skip')}>Skip →</Button>
      </header>
      <div aria-live="polite">
        <div className="story-copy" key={title}>
          <p className="figure">{eyebrow}</p>
          <h1>{title}</h1>
          <p className="muted">{line}</p>
        </div>
      </div>
      <Film t={time} />
      <p className="story-caption" key={caption} aria-hidden>
        {caption}
      </p>
      <div className="story-choices" hidden={time < CHOICES_FROM}>
        <Button kind="ink" size="large" onClick={() => choose('capture')}>
          Capture your first SOP ↗
        </Button>
        <Button size="large" onClick={() => choose('explore')}>
          Explore on my own
        </Button>
      </div>
      <Controls player={player} />
      <p className="story-toast" role="status">
        {toast?.text}
      </p>
    </section>
  );
}
