// What the import sees and hears while it works: the picture being read, the speech, and the screens sent.

import { ChevronLeft, ChevronRight } from 'lucide-react';
import { type ReactNode, type UIEvent, useLayoutEffect, useRef } from 'react';
import { type ImportJob, minuteClock } from '../../../shared/video-import.ts';
import { useApp } from '../../commands/context.ts';
import { countNoun, dotted } from '../../rules/video/clocks.ts';
import { useStore } from '../../state/store.ts';
import { IconButton } from '../../ui/Button.tsx';
import { classes } from '../../ui/classes.ts';
import './LiveViews.css';

/**
 * Shows an import's progress from the video store: the frame being read on a canvas, the lines
 * heard, and the screens saved. Frames bypass React and are painted straight from the `preview`
 * subscription, while lines and screens are read with `useStore` and redraw their panels. Both
 * lists share `useFollowing`, which keeps the newest end in view. These are its tolerances in
 * pixels: a list this close to its end still counts as being there.
 */
const NEAR_END = Object.freeze({ down: 12, across: 24 });

interface LiveScreenProps {
  scan: boolean;
  /** A picture to show in place of what was read last. */
  instead?: string;
  children: ReactNode;
}

export function LiveScreenCanvas({ scan, instead, children }: LiveScreenProps) {
  const { preview } = useApp().stores.video;
  const canvas = useRef<HTMLCanvasElement>(null);
  useLayoutEffect(() => {
    // Does nothing before the first frame. The canvas keeps its starting size until then.
    function paint() {
      const { frame } = preview.get();
      if (!frame || !canvas.current) return;
      const { w, h, rgba } = frame;
      // Setting a canvas's width or height clears it, even to the same value, so that is done only
      // when the frame's size differs.
      if (canvas.current.width !== w || canvas.current.height !== h)
        Object.assign(canvas.current, { width: w, height: h });
      // `ImageData` needs four bytes for each pixel and throws if the length doesn't fit: a frame
      // of 480 by 270 takes 518,400 bytes.
      canvas.current.getContext('2d')?.putImageData(new ImageData(new Uint8ClampedArray(rgba), w, h), 0, 0);
    }
    // Paints the frame that is already there, without waiting for the next change.
    paint();
    return preview.subscribe(paint);
  }, [preview]);

  // The canvas is hidden, not removed, while another picture stands in for it. It goes on being
  // painted, so the latest frame is there as soon as it is shown again.
  return (
    <div className={classes('video-live', scan && 'video-live-scanning')}>
      <canvas
        ref={canvas}
        width={480}
        height={270}
        role="img"
        aria-label="The recording, read on this computer"
        hidden={instead !== undefined}
      />
      {instead && <img src={instead} alt="The last screen sent" draggable={false} />}
      <div className="video-captions">{children}</div>
    </div>
  );
}

/** Keeps a list at its end as it grows, until the user scrolls away from there, by wheel or by key. */
function useFollowing(items: unknown[], way: keyof typeof NEAR_END) {
  const ref = useRef<HTMLOListElement>(null);
  // A ref, not state, because scrolling should not cause a drawing.
  const follows = useRef(true);
  useLayoutEffect(() => {
    const list = ref.current;
    // Runs before the browser paints, so the list isn't seen short of its end. Both directions are
    // given at once; the browser limits each to what can be scrolled.
    if (list && follows.current && items.length > 0) list.scrollTo(list.scrollWidth, list.scrollHeight);
  }, [items]);

  function onScroll({ currentTarget: list }: UIEvent) {
    // The distance still to go to the end. A list 1000 high with 300 in view has 10 left at a
    // scroll position of 690 and goes on following; at 680 it has 20 left, more than 12, and
    // stops. Scrolling back to the end takes up the following again.
    const left =
      way === 'down'
        ? list.scrollHeight - list.scrollTop - list.clientHeight
        : list.scrollWidth - list.scrollLeft - list.clientWidth;
    follows.current = left <= NEAR_END[way];
  }
  // The list can be reached by keyboard for scrolling, but only once it has items.
  return { ref, onScroll, tabIndex: items.length > 0 ? 0 : undefined };
}

function nothingHeard({ state, stage, hearing }: ImportJob): string {
  // Comes first, so that a job at work on the speech says so whatever `hearing` holds.
  if (state === 'running' && stage === 'transcribing') return 'Listening…';
  // A window that was opened later has missed the lines.
  if (hearing?.at !== undefined) return '';
  // Without `hearing` in a running job, the speech hasn't had its turn yet. In the cases left
  // over, the empty list is the result.
  return state === 'running' && !hearing ? 'Listening starts once the video is read.' : 'Nothing was heard.';
}

/**
 * The list element is there even when empty, so the ref that following relies on is set before the
 * first line arrives.
 */
export function HeardPanel({ job }: { job: ImportJob }) {
  const heard = useStore(useApp().stores.video, (video) => video.heard);
  const following = useFollowing(heard, 'down');
  return (
    <section className="video-heard">
      <h2>{dotted('What we heard', heard.length > 0 && countNoun(heard.length, 'line'))}</h2>
      {heard.length === 0 && <p className="faint">{nothingHeard(job)}</p>}
      <ol aria-label="What was said, as it is transcribed" {...following}>
        {heard.map(({ t, text }) => (
          <li key={`${t}:${text}`}>
            <time className="figure faint">{minuteClock(t)}</time>
            <p>{text}</p>
          </li>
        ))}
      </ol>
    </section>
  );
}

export function SavedScreensStrip({ job: { steps, state } }: { job: ImportJob }) {
  const shots = useStore(useApp().stores.video, (video) => video.shots);
  const following = useFollowing(shots, 'across');
  // Stands after the hooks, which have to run at each drawing. The first screen brings both the
  // list and new `items`, so the effect then finds the list.
  if (shots.length === 0) return <p className="video-shots-none faint">The screens saved for the steps appear here.</p>;

  // Moves by a part of the visible width, so some screens stay in view for orientation: a strip
  // 500 wide moves by 400. A negative `by` goes back.
  function turn(by: number) {
    const list = following.ref.current;
    list?.scrollBy({ left: by * list.clientWidth, behavior: 'smooth' });
  }
  // `toSorted` copies, so the store's array keeps its own order, and its last element is what gets
  // the newest mark. If 0:40 is stored first and 0:10 after it, the strip shows 0:10 before 0:40
  // and marks 0:10.
  return (
    <div className="video-shots">
      <p className="muted">
        <b>{steps > 0 ? countNoun(steps, 'step') : 'Steps'}</b>
        {state === 'running' && ' so far'} · {countNoun(shots.length, 'screen')} saved
      </p>
      <IconButton icon={ChevronLeft} label="Earlier screens" onClick={() => turn(-0.8)} />
      <ol aria-label="Screens saved for the steps" {...following}>
        {shots
          .toSorted((a, b) => a.t - b.t)
          .map((shot) => (
            <li key={shot.t} className={classes(shot === shots.at(-1) && 'video-shot-newest')}>
              <img src={shot.src} alt={`Saved at ${minuteClock(shot.t)}`} draggable={false} />
              <time className="figure faint">{minuteClock(shot.t)}</time>
            </li>
          ))}
      </ol>
      <IconButton icon={ChevronRight} label="Later screens" onClick={() => turn(0.8)} />
    </div>
  );
}
